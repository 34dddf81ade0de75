/*
 * Pins the exact text of keys and refusals, since a stored object is found again only under the
 * same bytes. The first test compares the builders' results with literals; the second sends bad
 * names through several of them. Both use text_of, so that an unexpected error shows its message
 * in the failed comparison.
 */
#include "manifest/object_keys.h"

#include <gtest/gtest.h>

namespace korvel::manifest {
namespace {

std::string text_of(const Result<std::string>& key) { return key ? *key : key.error().message(); }

TEST(ObjectKeys, NamesEveryObjectOfADeployment) {
  using namespace object_keys;
  const BucketRoot root{"pfx", "c1"};
  // A digest made without a value is all zero and prints as 64 digits, two for each of its 32
  // bytes.
  const base::ContentDigest digest;
  const std::string zeros(64, '0');
  // The segment and quarantine builders return plain strings, which convert to a Result here, so
  // one table holds both kinds.
  const std::pair<Result<std::string>, std::string> keys[] = {
      {wal_prefix(root, "docs"), "pfx/c1/ns/docs/wal/"},
      {wal_object_key(root, "docs", 1, 42),
       "pfx/c1/ns/docs/wal/00000000000000000001.00000000000000000042"},
      {wal_object_key(root, "docs", UINT64_MAX, UINT64_MAX),
       "pfx/c1/ns/docs/wal/18446744073709551615.18446744073709551615"},
      {tombstone_key(root, "docs"), "pfx/c1/ns/docs/tombstone"},
      {root_key(root, "docs"), "pfx/c1/ns/docs/manifest"},
      {tree_node_key(root, "docs", digest), "pfx/c1/ns/docs/tree/" + zeros},
      {lease_key(root, "docs"), "pfx/c1/ns/docs/lease"},
      {schema_key(root, "docs", digest), "pfx/c1/schema/" + zeros},
      {stats_key(root, "docs", digest), "pfx/c1/stats/" + zeros},
      {job_key(root, "merge", "id"), "pfx/c1/jobs/merge/id"},
      {node_key(root, "n-1"), "pfx/c1/nodes/n-1"},
      {segment_key(root, "abc"), "pfx/c1/segments/v2/abc"},
      {segment_text_key(root, "abc"), "pfx/c1/segments/v2/abc.text"},
      {quarantine_prefix(root), "pfx/c1/gc/quarantine/v1/"},
  };
  for (const auto& [key, expected] : keys) EXPECT_EQ(text_of(key), expected);
  EXPECT_EQ(collectible_prefixes(root),
            (std::vector<std::string>{"pfx/c1/ns/", "pfx/c1/stats/", "pfx/c1/schema/",
                                      "pfx/c1/segments/v2/", "pfx/c1/parts/"}));
}

TEST(ObjectKeys, RefusesNamesThatWouldChangeTheKey) {
  const BucketRoot root{"pfx", "c1"};
  EXPECT_TRUE(check_key_safe("Az-_09."));
  EXPECT_TRUE(check_key_safe(std::string(10'000, 'a')));
  // In UTF-8 "ä" is two bytes, neither of them ASCII, so the check by bytes refuses it.
  const std::pair<const char*, const char*> refused[] = {
      {"", R"("")"}, {"a/b", R"("a/b")"}, {"a b", R"("a b")"}, {"ä", R"("ä")"}, {"a\n", R"("a\n")"},
  };
  for (const auto& [name, shown] : refused) {
    // The first words come from TreeError's text for Corrupt. Job identifiers and node names get
    // the same sentence, as one function checks them all.
    const std::string expected = "corrupt manifest node: namespace " + std::string(shown) +
                                 " is not object-key safe: allowed characters are [A-Za-z0-9._-] "
                                 "(QX-043)";
    EXPECT_EQ(text_of(object_keys::root_key(root, name)), expected);
    EXPECT_EQ(text_of(object_keys::schema_key(root, name, {})), expected);
    EXPECT_EQ(text_of(object_keys::job_key(root, "merge", name)), expected);
    EXPECT_EQ(text_of(object_keys::node_key(root, name)), expected);
  }
}

}  // namespace
}  // namespace korvel::manifest
