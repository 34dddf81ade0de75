// Reading what a namespace has published: its root, and everything that the root names.
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/digest.h"
#include "manifest/manifest_node.h"
#include "server/bucket/bucket.h"
#include "server/bucket/statistics_snapshot.h"
#include "server/common/commit_mode.h"
#include "server/common/sealed_segment.h"

namespace korvel::server {

// One state of a root: what it takes to replace it. Keep it only with the view that shows this very
// root; beside any other it would let a stale list of segments overwrite a newer one.
struct RootVersion {
  std::string token;
  // The objects of these digests are in the bucket and need not be put again.
  base::ContentDigest stats{};
  base::ContentDigest schema{};

  bool operator==(const RootVersion&) const = default;
};

// The shared tier's parts of each cluster key.
using PartBuckets = std::map<uint64_t, std::vector<manifest::PartRecord>>;

struct ResolvedRoot {
  RootVersion version;
  uint64_t incarnation = 0;             // the epoch of its publisher
  std::vector<SealedSegment> segments;  // by cluster key, then by slot
  PartBuckets buckets;                  // has every cluster key of the segments
  // The documents below it are in the segments, or were until retention dropped them. 0 if nothing
  // was ever sealed.
  uint64_t next_position = 0;
  uint64_t writer_epoch = 0;  // the highest that a segment was published under
  uint64_t ttl_ms = 0;
  uint32_t analyzer_version = 0;  // never 0
  CommitMode commit_mode = CommitMode::Memory;
  std::optional<StatsSnapshot> stats;
  std::optional<std::string> schema;  // its stored descriptor
  bool schema_missing = false;        // the root names a schema that the bucket has lost
};

// None when the namespace has no root.
Result<std::optional<ResolvedRoot>> resolve_root(const Bucket& bucket, const std::string& name);

// The root pointer alone, in one request.
Result<std::optional<manifest::ManifestTree::VersionedRoot>> load_root(const Bucket& bucket,
                                                                       const std::string& name);

struct BucketLeaf {
  uint64_t cluster_key = 0;
  base::ContentDigest digest;
  manifest::ManifestNode::Leaf leaf;
};

// The two levels of a tree. They fail with the tree's own error, for callers with words of their
// own.
manifest::Result<manifest::ManifestNode::Index> read_index(const manifest::ManifestTree& tree,
                                                           const base::ContentDigest& digest);
manifest::Result<std::vector<BucketLeaf>> read_leaves(const Bucket& bucket,
                                                      const manifest::ManifestTree& tree,
                                                      const manifest::ManifestNode::Index& index);

struct PublishedTree {
  manifest::ManifestTree::VersionedRoot stored;
  std::vector<BucketLeaf> leaves;
};

// The root pointer with the tree below it. None when the namespace has no root.
Result<std::optional<PublishedTree>> load_tree(const Bucket& bucket, const std::string& name);

// The highest of the epochs under which the root and its segments were published.
uint64_t highest_epoch_in(const manifest::RootPointer& root, const std::vector<BucketLeaf>& leaves);

// The namespace that this one was branched from, until it publishes a state of its own.
Result<std::optional<std::string>> read_ancestry(const Bucket& bucket, const std::string& name);

}  // namespace korvel::server
