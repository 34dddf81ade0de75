/*
 * Reads a namespace's published state out of the bucket. load_tree() takes the root pointer, then
 * the index that it names, then the leaves in parallel, and starts over if the tree vanishes under
 * it. resolve_root() flattens the leaves into segments, maxima and parts per cluster key, then
 * fetches the schema and the statistics. A lost schema or unusable statistics don't fail the
 * whole; a failed request does.
 */
#include "server/bucket/resolved_root.h"

#include <algorithm>
#include <cstdio>

#include <fmt/core.h>

#include "base/result.h"
#include "base/utf8.h"
#include "server/common/bucket_errors.h"
#include "storage/database/region_manifest.h"

namespace korvel::server {
namespace {

namespace object_keys = manifest::object_keys;
using manifest::ManifestNode;
using manifest::RootPointer;

// Of the roots that were written before they recorded one.
constexpr uint32_t UNRECORDED_ANALYZER_VERSION = 4;
// A root with this digest in a field names no object there, and no request is made for it.
constexpr base::ContentDigest NO_OBJECT{};
constexpr int TREE_READS_MAX = 5;

template <typename Kind>
manifest::Result<Kind> read_node(const manifest::ManifestTree& tree,
                                 const base::ContentDigest& digest, const char* if_other_kind) {
  KORVEL_TRY(node, tree.get_node(digest));
  auto* found = std::get_if<Kind>(&node.value);
  if (found == nullptr) return manifest::corrupt(if_other_kind);
  return std::move(*found);
}

Status add_segments(std::vector<BucketLeaf> leaves, ResolvedRoot& resolved) {
  for (BucketLeaf& bucket : leaves) {
    for (const manifest::LeafSegment& entry : bucket.leaf.segments) {
      // Taken before the check below: an entry that only keeps the floor adds no segment, yet
      // counts for the highest epoch and position. With publisher values 7 and 12, the second only
      // keeping the floor, next_position is 12 and there is one segment.
      resolved.writer_epoch = std::max(resolved.writer_epoch, entry.writer_epoch);
      resolved.next_position = std::max(resolved.next_position, entry.publisher_value);
      if (entry.only_keeps_floor()) continue;
      KORVEL_TRY(record, storage::region_manifest::decode_standalone_record(entry.record));
      resolved.segments.push_back({std::move(record), entry.bundle});
      // Inside the loop, so a leaf without real segments adds no key. From the second segment on
      // the key exists, and try_emplace() then neither moves from its argument nor touches the
      // stored parts.
      resolved.buckets.try_emplace(bucket.cluster_key, std::move(bucket.leaf.parts));
    }
  }
  return {};
}

Status add_schema(const Bucket& bucket, const std::string& name, const base::ContentDigest& digest,
                  ResolvedRoot& resolved) {
  if (digest == NO_OBJECT) return {};
  KORVEL_TRY(key, from_tree(object_keys::schema_key(bucket.root(), name, digest)));
  KORVEL_TRY_ASSIGN(resolved.schema, bucket.get_if_present(key, "fetching schema"));
  // The digest is recorded only once its object has been read, since a digest set here means that
  // the object need not be put again.
  if (resolved.schema) {
    resolved.version.schema = digest;
    return {};
  }
  resolved.schema_missing = true;
  fmt::print(stderr,
             "resolve: {} root names a schema digest with no object in the bucket; the schema is "
             "recoverable only from a node that has it locally\n",
             name);
  return {};
}

Status add_stats(const Bucket& bucket, const std::string& name, const base::ContentDigest& digest,
                 ResolvedRoot& resolved) {
  if (digest == NO_OBJECT) return {};
  KORVEL_TRY(key, from_tree(object_keys::stats_key(bucket.root(), name, digest)));
  KORVEL_TRY(bytes, bucket.get_if_present(key, "reading pinned statistics"));
  // Missing and unparsable statistics end alike: neither the snapshot nor its digest is set.
  if (bytes) resolved.stats = parse_stats_snapshot(*bytes);
  if (resolved.stats) resolved.version.stats = digest;
  return {};
}

}  // namespace

Result<std::optional<ResolvedRoot>> resolve_root(const Bucket& bucket, const std::string& name) {
  KORVEL_TRY(tree, load_tree(bucket, name));
  if (!tree) return std::nullopt;
  // Refers into the tree. The leaves moved out below are another member, so it stays valid.
  const RootPointer& root = tree->stored.root;
  ResolvedRoot resolved;
  resolved.version.token = tree->stored.version;
  resolved.incarnation = root.incarnation;
  resolved.ttl_ms = root.retention_ttl_ms;
  resolved.analyzer_version =
      root.analyzer_version == 0 ? UNRECORDED_ANALYZER_VERSION : root.analyzer_version;
  // A tag that stands for no mode reads as Memory.
  resolved.commit_mode = commit_mode_of_tag(root.commit_mode).value_or(CommitMode::Memory);
  KORVEL_TRY_VOID(add_segments(std::move(tree->leaves), resolved));
  KORVEL_TRY_VOID(add_schema(bucket, name, root.schema, resolved));
  KORVEL_TRY_VOID(add_stats(bucket, name, root.stats, resolved));
  return resolved;
}

Result<std::optional<manifest::ManifestTree::VersionedRoot>> load_root(const Bucket& bucket,
                                                                       const std::string& name) {
  KORVEL_TRY(tree, bucket.tree(name));
  return from_tree(tree.load_root());
}

manifest::Result<ManifestNode::Index> read_index(const manifest::ManifestTree& tree,
                                                 const base::ContentDigest& digest) {
  return read_node<ManifestNode::Index>(tree, digest,
                                        "segments_root is a leaf, expected a bucket index");
}

manifest::Result<std::vector<BucketLeaf>> read_leaves(const Bucket& bucket,
                                                      const manifest::ManifestTree& tree,
                                                      const ManifestNode::Index& index) {
  // Sized beforehand so that the parallel calls each fill a slot of their own: they need no lock,
  // and the leaves keep the order of the index.
  std::vector<BucketLeaf> leaves(index.children.size());
  KORVEL_TRY_VOID(bucket.in_parallel(leaves.size(), [&](size_t i) -> manifest::Result<void> {
    const auto& [cluster_key, digest] = index.children[i];
    KORVEL_TRY(leaf, read_node<ManifestNode::Leaf>(tree, digest,
                                                   "bucket subtree is an index, expected a leaf"));
    leaves[i] = {cluster_key, digest, std::move(leaf)};
    return {};
  }));
  return leaves;
}

Result<std::optional<PublishedTree>> load_tree(const Bucket& bucket, const std::string& name) {
  KORVEL_TRY(tree, bucket.tree(name));
  const auto leaves_of = [&](const RootPointer& root) -> manifest::Result<std::vector<BucketLeaf>> {
    KORVEL_TRY(index, read_index(tree, root.segments_root));
    return read_leaves(bucket, tree, index);
  };
  // Once another root has replaced it, the collector may remove a tree that is still being read.
  std::string tried;
  for (int reads = 1;; ++reads) {
    KORVEL_TRY(stored, from_tree(tree.load_root()));
    if (!stored) return std::nullopt;
    auto leaves = leaves_of(stored->root);
    if (leaves) return PublishedTree{*std::move(stored), *std::move(leaves)};
    // Another read helps only if the root has moved on. If v1 lacks a node and the next load gives
    // v1 again, the loss is real and the call fails; if it gives v2, that tree is tried, up to
    // five reads in all. Errors of other kinds fail at once.
    const bool may_be_replaced = leaves.error().is<manifest::TreeError::Missing>() &&
                                 stored->version != tried && reads < TREE_READS_MAX;
    if (!may_be_replaced)
      return internal_failure(
          fmt::format("manifest tree of {}: {}", name, leaves.error().message()));
    tried = std::move(stored->version);
  }
}

uint64_t highest_epoch_in(const RootPointer& root, const std::vector<BucketLeaf>& leaves) {
  // Starts from the root's own epoch, which is the answer for a tree without segments.
  uint64_t highest = root.incarnation;
  for (const BucketLeaf& bucket : leaves)
    for (const manifest::LeafSegment& entry : bucket.leaf.segments)
      highest = std::max(highest, entry.writer_epoch);
  return highest;
}

Result<std::optional<std::string>> read_ancestry(const Bucket& bucket, const std::string& name) {
  KORVEL_TRY(stored, load_root(bucket, name));
  if (!stored || stored->root.ancestry == NO_OBJECT) return std::nullopt;
  KORVEL_TRY(key,
             from_tree(object_keys::tree_node_key(bucket.root(), name, stored->root.ancestry)));
  KORVEL_TRY(text, bucket.get_if_present(key, "reading ancestry"));
  // The name is the first line; a text without a newline counts as no ancestry.
  if (!text || !text->contains('\n')) return std::nullopt;
  return base::to_valid_utf8(text->substr(0, text->find('\n')));
}

}  // namespace korvel::server
