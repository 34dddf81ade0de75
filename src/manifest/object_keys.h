// The names of everything that the nodes of a deployment share in their bucket. Writers and readers
// build keys here and nowhere else, so that they agree byte for byte.
//
//   CLUSTER/INSTANCE/ns/NAMESPACE/manifest              the namespace's root pointer
//   CLUSTER/INSTANCE/ns/NAMESPACE/tree/DIGEST           a node of its manifest tree
//   CLUSTER/INSTANCE/ns/NAMESPACE/wal/EPOCH.SEQUENCE    one object of its log
//   CLUSTER/INSTANCE/ns/NAMESPACE/lease, /tombstone
//   CLUSTER/INSTANCE/schema/DIGEST, stats/DIGEST        snapshots, shared by equal namespaces
//   CLUSTER/INSTANCE/segments/v2/DIGEST, DIGEST.text    a segment's bundle and its text
//   CLUSTER/INSTANCE/parts/...                          partitions of the storage engine
//   CLUSTER/INSTANCE/jobs/KIND/ID, nodes/NODE, gc/quarantine/v1/...
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/digest.h"
#include "manifest/tree_error.h"

namespace korvel::manifest {

// The first two components of every key of a deployment.
struct BucketRoot {
  std::string cluster;
  std::string instance;

  std::string prefix() const { return cluster + "/" + instance + "/"; }
};

// Names become components of keys, so that only ASCII letters, digits, ".", "_" and "-" may be in
// them.
Result<void> check_key_safe(std::string_view name);

namespace object_keys {

// These refuse names that are not key-safe.
Result<std::string> wal_prefix(const BucketRoot& root, std::string_view namespace_name);
Result<std::string> wal_object_key(const BucketRoot& root, std::string_view namespace_name,
                                   uint64_t epoch, uint64_t sequence);
Result<std::string> tombstone_key(const BucketRoot& root, std::string_view namespace_name);
Result<std::string> root_key(const BucketRoot& root, std::string_view namespace_name);
Result<std::string> tree_node_key(const BucketRoot& root, std::string_view namespace_name,
                                  const base::ContentDigest& digest);
Result<std::string> lease_key(const BucketRoot& root, std::string_view namespace_name);
Result<std::string> schema_key(const BucketRoot& root, std::string_view namespace_name,
                               const base::ContentDigest& digest);
Result<std::string> stats_key(const BucketRoot& root, std::string_view namespace_name,
                              const base::ContentDigest& digest);
Result<std::string> job_key(const BucketRoot& root, std::string_view kind,
                            std::string_view identifier);
Result<std::string> node_key(const BucketRoot& root, std::string_view node);

// `name` is the bundle's: its digest in hexadecimal.
std::string segment_key(const BucketRoot& root, std::string_view name);
std::string segment_text_key(const BucketRoot& root, std::string_view name);

std::string namespaces_prefix(const BucketRoot& root);
std::string quarantine_prefix(const BucketRoot& root);
// Where the bucket's garbage collector looks for objects that nothing refers to.
std::vector<std::string> collectible_prefixes(const BucketRoot& root);

}  // namespace object_keys
}  // namespace korvel::manifest
