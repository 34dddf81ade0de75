// Removes this node's copy of a segment: for garbage collection, for eviction, and to install a
// damaged copy anew. It asks no manifest whether the segment is still wanted.
//
// A process that ends in the middle leaves all lanes and channels or none, and no descriptor; both
// are states that an installation starts from. The disk is freed when compaction gets there.
//
// Threads: any; works on the fork-join pool.
#pragma once

#include "storage/database/storage_db.h"

namespace korvel::storage::gc {

// Changes nothing and fails with the engine's Busy (see is_busy()) while the slot has a reader, the
// caller's own included. Meanwhile readers get SegmentNotFound. An empty slot is no error.
Status purge_segment(StorageDb& db, const SegmentRef& segment);
// For a caller that holds the slot's lock already.
Status purge_segment(StorageDb& db, const SlotLock& slot);

// The first half of a purge, after which the segment no longer counts as here. purge_slot_lanes()
// is the second.
Status delete_segment_records(StorageDb& db, const ReaderExclusion& slot);

}  // namespace korvel::storage::gc
