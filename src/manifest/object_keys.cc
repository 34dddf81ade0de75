/*
 * Builds the keys of a deployment's objects by joining the root's prefix, which ends in a slash,
 * with fixed parts and the caller's names. Keys below a namespace go through namespace_key and
 * snapshots through snapshot_key; both call check_key_safe first, so that a bad name returns an
 * error before a key is formatted. Segment keys and the bare prefixes can't be refused and come
 * back as plain strings. No state is kept: equal arguments give equal keys.
 */
#include "manifest/object_keys.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/result.h"
#include "base/text.h"
#include "base/unicode.h"

namespace korvel::manifest {
namespace {

// The slash is not among them because it separates components: with it, the name "a/b" would add a
// level and could meet the keys of namespace "a".
constexpr bool is_key_safe(char c) {
  return base::is_ascii_letter(c) || base::is_ascii_digit(c) || c == '.' || c == '_' || c == '-';
}

// `rest` goes in unchecked, so callers may pass only fixed text, formatted numbers and hexadecimal
// digests.
Result<std::string> namespace_key(const BucketRoot& root, std::string_view namespace_name,
                                  std::string_view rest) {
  KORVEL_TRY_VOID(check_key_safe(namespace_name));
  return fmt::format("{}ns/{}/{}", root.prefix(), namespace_name, rest);
}

// Equal snapshots of different namespaces share one object: the name is checked but not used.
Result<std::string> snapshot_key(const BucketRoot& root, std::string_view namespace_name,
                                 std::string_view kind, const base::ContentDigest& digest) {
  KORVEL_TRY_VOID(check_key_safe(namespace_name));
  return fmt::format("{}{}/{}", root.prefix(), kind, digest.to_hex());
}

}  // namespace

Result<void> check_key_safe(std::string_view name) {
  // all_of holds for an empty range, so the empty name needs its own test; it would leave two
  // slashes in a row.
  if (!name.empty() && std::ranges::all_of(name, is_key_safe)) return {};
  return corrupt(fmt::format(
      "namespace {} is not object-key safe: allowed characters are [A-Za-z0-9._-] (QX-043)",
      base::quoted(name)));
}

namespace object_keys {

Result<std::string> wal_prefix(const BucketRoot& root, std::string_view namespace_name) {
  return namespace_key(root, namespace_name, "wal/");
}

// The epoch stands first, so that in key order the objects of epoch 1 come before those of epoch
// 2, whatever their sequences.
Result<std::string> wal_object_key(const BucketRoot& root, std::string_view namespace_name,
                                   uint64_t epoch, uint64_t sequence) {
  // Twenty digits hold every number, so that the keys sort as the numbers do.
  return namespace_key(root, namespace_name, fmt::format("wal/{:020}.{:020}", epoch, sequence));
}

Result<std::string> tombstone_key(const BucketRoot& root, std::string_view namespace_name) {
  return namespace_key(root, namespace_name, "tombstone");
}

Result<std::string> root_key(const BucketRoot& root, std::string_view namespace_name) {
  return namespace_key(root, namespace_name, "manifest");
}

Result<std::string> tree_node_key(const BucketRoot& root, std::string_view namespace_name,
                                  const base::ContentDigest& digest) {
  return namespace_key(root, namespace_name, "tree/" + digest.to_hex());
}

Result<std::string> lease_key(const BucketRoot& root, std::string_view namespace_name) {
  return namespace_key(root, namespace_name, "lease");
}

Result<std::string> schema_key(const BucketRoot& root, std::string_view namespace_name,
                               const base::ContentDigest& digest) {
  return snapshot_key(root, namespace_name, "schema", digest);
}

Result<std::string> stats_key(const BucketRoot& root, std::string_view namespace_name,
                              const base::ContentDigest& digest) {
  return snapshot_key(root, namespace_name, "stats", digest);
}

Result<std::string> job_key(const BucketRoot& root, std::string_view kind,
                            std::string_view identifier) {
  KORVEL_TRY_VOID(check_key_safe(kind));
  KORVEL_TRY_VOID(check_key_safe(identifier));
  return fmt::format("{}jobs/{}/{}", root.prefix(), kind, identifier);
}

Result<std::string> node_key(const BucketRoot& root, std::string_view node) {
  KORVEL_TRY_VOID(check_key_safe(node));
  return fmt::format("{}nodes/{}", root.prefix(), node);
}

// Returns no Result, since a digest in hexadecimal has only key-safe characters; any other name
// must be checked by the caller.
std::string segment_key(const BucketRoot& root, std::string_view name) {
  return fmt::format("{}segments/v2/{}", root.prefix(), name);
}

std::string segment_text_key(const BucketRoot& root, std::string_view name) {
  return segment_key(root, name) + ".text";
}

std::string namespaces_prefix(const BucketRoot& root) { return root.prefix() + "ns/"; }

std::string quarantine_prefix(const BucketRoot& root) {
  return root.prefix() + "gc/quarantine/v1/";
}

// Jobs, nodes and quarantine are left out. These texts repeat those in the builders above: a new
// segment version must change here and in segment_key together.
std::vector<std::string> collectible_prefixes(const BucketRoot& root) {
  std::vector<std::string> prefixes;
  for (const char* below : {"ns/", "stats/", "schema/", "segments/v2/", "parts/"})
    prefixes.push_back(root.prefix() + below);
  return prefixes;
}

}  // namespace object_keys
}  // namespace korvel::manifest
