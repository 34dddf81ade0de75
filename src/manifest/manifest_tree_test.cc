/*
 * Tests the root pointer's bytes and the publishing of nodes and roots against a store in memory.
 * The root tests pin the layout, the older forms that still decode and the snapshots a root lists.
 * The tree tests go through put, get and swap in order, and write or remove objects directly in
 * the store to imitate damage and other writers.
 */
#include "manifest/manifest_tree.h"

#include <gtest/gtest.h>

#include "base/hash.h"
#include "objstore/mem_store.h"

namespace korvel::manifest {
namespace {

using Kind = RootPointer::ObjectRef::Kind;

// The schema stays unset, so that the tests cover a root with a missing snapshot.
RootPointer sample_root() {
  return {.incarnation = 1,
          .commit_mode = 2,
          .retention_ttl_ms = 3,
          .stats = base::blake3("stats"),
          .schema = {},
          .ancestry = base::blake3("ancestry"),
          .segments_root = base::blake3("segments"),
          .analyzer_version = 4};
}

TEST(RootPointer, KeepsItsFormat) {
  const RootPointer root = sample_root();
  const std::string bytes = root.encode();
  ASSERT_EQ(bytes.size(), 150);
  // The version byte, eight bytes of incarnation, one of commit mode and eight of retention time:
  // 1 + 8 + 1 + 8 = 18.
  EXPECT_EQ(bytes.substr(0, 18), std::string("\x03\x01\0\0\0\0\0\0\0\x02\x03\0\0\0\0\0\0\0", 18));
  // Three digests of 32 bytes fit between 18 and 114, so the unset schema takes up its room too.
  // The last four bytes, from 146 on, are the analyzer version.
  EXPECT_EQ(bytes.substr(114, 32), base::blake3("segments").view());
  EXPECT_EQ(RootPointer::decode(bytes).value(), root);
  EXPECT_EQ(root.digest(), base::blake3(bytes));

  // A root read from version 1 has the digest of its current encoding, not of the bytes that were
  // stored.
  std::string first_version = bytes;
  first_version[0] = 1;
  EXPECT_EQ(RootPointer::decode(first_version).value().digest(), root.digest());
  // A root may end before the analyzer version, which then reads as 0. A part of it isn't enough:
  // 148 bytes are refused below.
  EXPECT_EQ(RootPointer::decode(bytes.substr(0, 146)).value().analyzer_version, 0u);

  const std::string truncated = "corrupt manifest node: truncated manifest node";
  const std::pair<std::string, std::string> refused[] = {
      {"", truncated},
      {bytes.substr(0, 1), truncated},
      {bytes.substr(0, 145), truncated},
      {bytes.substr(0, 148), truncated},
      {bytes + "x", "corrupt manifest node: trailing manifest-root bytes"},
      {"\x04" + bytes.substr(1), "corrupt manifest node: unknown manifest-root version 4"},
  };
  for (const auto& [damaged, expected] : refused) {
    const auto read = RootPointer::decode(damaged);
    ASSERT_FALSE(read) << expected;
    EXPECT_EQ(read.error().message(), expected);
  }
}

TEST(RootPointer, NamesTheSnapshotsThatExist) {
  // The unset schema is left out, and the root of the segments isn't listed among these objects.
  EXPECT_EQ(sample_root().object_refs(),
            (std::vector<RootPointer::ObjectRef>{{Kind::Stats, base::blake3("stats")},
                                                 {Kind::Ancestry, base::blake3("ancestry")}}));
  EXPECT_EQ(RootPointer{}.object_refs(), std::vector<RootPointer::ObjectRef>{});
}

TEST(ManifestTree, PublishesNodesAndSwapsTheRoot) {
  const auto store = std::make_shared<objstore::MemStore>();
  const BucketRoot bucket{"default", "main"};
  const ManifestTree tree = ManifestTree::create(store, bucket, "docs").value();
  // A slash would add a level to the object keys, so the name is refused.
  EXPECT_FALSE(ManifestTree::create(store, bucket, "a/b"));

  const ManifestNode index{ManifestNode::Index{{{1, base::blake3("leaf")}}}};
  const base::ContentDigest digest = tree.put_node(index).value();
  EXPECT_EQ(tree.get_node(digest).value(), index);
  const auto missing = tree.get_node(base::blake3("other"));
  ASSERT_FALSE(missing);
  EXPECT_EQ(missing.error().message(),
            "manifest node " + base::blake3("other").to_hex() + " is missing");
  const std::string node_key = object_keys::tree_node_key(bucket, "docs", digest).value();
  // Overwrites the node under its own key. The key still names the old digest, so reading must
  // notice the difference.
  ASSERT_TRUE(store->put(node_key, "torn", objstore::PutCondition::None{}));
  const auto torn = tree.get_node(digest);
  ASSERT_FALSE(torn);
  EXPECT_TRUE(torn.error().is<TreeError::DigestMismatch>());

  EXPECT_EQ(tree.load_root().value(), std::nullopt);
  RootPointer root = sample_root();
  const std::string first = tree.swap_root(root, std::nullopt).value();
  root.incarnation = 2;
  const std::string second = tree.swap_root(root, first).value();
  // Both are out of date: no version, although a root exists by now, and the first version, which
  // the second has replaced.
  for (const std::optional<std::string>& stale : {std::optional<std::string>(), {first}}) {
    const auto lost = tree.swap_root(sample_root(), stale);
    ASSERT_FALSE(lost);
    EXPECT_EQ(lost.error().message(),
              "root pointer advanced concurrently: object-store precondition failed for key "
              "default/main/ns/docs/manifest");
  }
  // The lost swaps must have left no trace: the root is still the one with incarnation 2.
  const auto loaded = tree.load_root().value();
  ASSERT_TRUE(loaded);
  EXPECT_EQ(loaded->root, root);
  EXPECT_EQ(loaded->version, second);

  // The refusal has to name the key, so that the damaged object can be found.
  ASSERT_TRUE(store->put("default/main/ns/docs/manifest", "\x04", objstore::PutCondition::None{}));
  EXPECT_EQ(
      tree.load_root().error().message(),
      "corrupt manifest node: unknown manifest-root version 4 (default/main/ns/docs/manifest)");

  ASSERT_TRUE(store->remove("default/main/ns/docs/manifest"));
  // The version was current until the root vanished. This counts as an advanced root and not as a
  // failure of the store.
  const auto removed = tree.swap_root(root, second);
  ASSERT_FALSE(removed);
  EXPECT_TRUE(removed.error().is<TreeError::RootAdvanced>());
}

TEST(ManifestTree, PublishesNoNodeThatReadersWouldRefuse) {
  const auto store = std::make_shared<objstore::MemStore>();
  const ManifestTree tree = ManifestTree::create(store, {"c", "i"}, "docs").value();
  ManifestNode::Leaf leaf;
  leaf.segments.push_back(
      {.bundle = {}, .record = std::string(LeafSegment::RECORD_BYTES_MAX + 1, 'r')});
  // The record is one byte over the bound. put_node() decodes its own bytes before it writes them
  // and fails there.
  EXPECT_FALSE(tree.put_node({leaf}));
  // The store stays empty because the refusal comes before the put.
  EXPECT_EQ(store->list("").value().size(), 0);
}

}  // namespace
}  // namespace korvel::manifest
