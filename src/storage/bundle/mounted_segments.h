// Segments that come and go with the tables of a partition on the shared tier. These tables hold
// their lanes only: the records in m_meta that say that a segment is here are kept in step here.
//
// Threads: any.
#pragma once

#include <list>
#include <set>

#include "base/digest.h"
#include "storage/database/storage_db.h"
#include "storage/format/segment_record.h"

namespace korvel::storage::cas {

// Makes a segment whose lanes were mounted count as installed from `bundle`. Checks none of them.
Status adopt_mounted_segment(StorageDb& db, const SegmentRecord& record,
                             const base::ContentDigest& bundle);

// Reads the segment's first entry in each lane, which fails if a table of it is gone or cut short.
Status probe_lanes(const StorageDb& db, const SegmentRef& segment);

// Takes a partition's tables on the shared tier out of the database, and its segments with them: a
// segment can lie partly there and partly here. It reads nothing from the tier, for the tables may
// be gone already. While it lives, it keeps the writers of these segments waiting.
class PartitionUnmount {
 public:
  // The segments are `listed` and all others of the partition that have a descriptor. Waits for
  // their locks.
  static Result<PartitionUnmount> prepare(StorageDb& db, const MountedPartition& partition,
                                          std::set<SegmentRef> listed);

  // Waits a moment for readers to leave and admits no new ones; if one stays, it changes nothing
  // and fails with Busy. A process that ends in the middle leaves slots without descriptor and
  // mapping, which may hold any share of their lanes.
  Status run();

 private:
  PartitionUnmount(StorageDb& db, const MountedPartition& partition)
      : db_(db), partition_(partition) {}

  StorageDb& db_;
  const MountedPartition& partition_;
  std::list<SlotLock> slots_;
};

}  // namespace korvel::storage::cas
