// The readers' side of the shared tier. It mounts the tables that a namespace's root lists for a
// time bucket, which makes its segments resident without a download, and unmounts tables before the
// bucket's collector takes them away. Whatever goes wrong is printed and left to hydration.
//
// Threads: any. It holds the turns of all segments of a time bucket at once, taken in their order.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/function_ref.h"
#include "peladb/part.h"
#include "server/bucket/resolved_root.h"
#include "server/residency/hydration_failures.h"
#include "server/residency/segment_turns.h"
#include "storage/database/shared_tier.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {
class StorageDb;
}

namespace korvel::server {

// What a namespace lists. All is borrowed for the length of a call.
struct NamespaceParts {
  std::string_view name;
  std::span<const SealedSegment> segments;
  const PartBuckets& buckets;
};

class PartMounts {
 public:
  PartMounts(storage::StorageDb& db, SegmentTurns& turns, HydrationFailures& failures,
             size_t parallel_requests)
      : db_(db), turns_(turns), failures_(failures), parallel_requests_(parallel_requests) {}

  // Mounts each time bucket of which this node holds nothing. Returns how many it mounted.
  uint64_t attach_part_buckets(const NamespaceParts& listed);

  // The partitions that must go: those with a table that none of `namespaces` names, and those in
  // which one of their segments can't be read. `namespaces` are all that the node knows.
  storage::Result<std::vector<storage::MountedPartition>> find_stale(
      std::span<const NamespaceParts> namespaces);

  // Removes all segments of a stale partition; they come back by mounting or from their bundles.
  // Does nothing while one is being read or fetched, or `is_being_written` holds. The caller has
  // the write gate of the partition's namespace, and has found it stale under that gate.
  storage::Status unmount(const storage::MountedPartition& partition,
                          std::span<const NamespaceParts> namespaces,
                          base::FunctionRef<bool()> is_being_written);

 private:
  using BucketKey = std::pair<std::string, uint64_t>;  // namespace and cluster key

  struct TimeBucket {
    std::string_view name;
    uint64_t cluster_key;
    std::span<const manifest::PartRecord> parts;
    std::span<const SealedSegment* const> segments;
  };

  // Both return whether all its segments are resident through this call.
  bool attach(const TimeBucket& bucket);
  storage::Result<bool> mount(const TimeBucket& bucket,
                              std::span<const peladb::PartManifest> parts);
  // Those that are there; an error if the tables of one can't be read.
  storage::Result<std::vector<const SealedSegment*>> load_mounted(const TimeBucket& bucket);
  storage::Status adopt(std::span<const SealedSegment* const> segments);

  bool is_intact(const storage::MountedPartition& partition,
                 const std::set<storage::SegmentRef>& listed);

  bool is_probed(const BucketKey& partition) const;
  void set_probed(const BucketKey& partition, bool probed);
  bool is_decided(const TimeBucket& bucket) const;
  void decide_against(const TimeBucket& bucket);
  void forget_decisions(std::string_view name, base::FunctionRef<bool(uint64_t)> of_cluster_key);

  storage::StorageDb& db_;
  SegmentTurns& turns_;
  HydrationFailures& failures_;
  const size_t parallel_requests_;

  mutable std::mutex mutex_;  // guards the two below
  // The time bucket is not mounted while it has this many segments.
  std::map<BucketKey, uint64_t> attach_decisions_;
  // The partitions whose tables this process has found in all lanes. That costs requests, so it is
  // done once; later searches only open their segments.
  std::set<BucketKey> probed_;
};

}  // namespace korvel::server
