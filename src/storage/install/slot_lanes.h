// The base lanes of one slot as the store holds them, whether or not a descriptor says that they
// are complete. Writers of segments look here what an earlier attempt has left behind.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>

#include "base/digest.h"
#include "storage/database/storage_db.h"
#include "storage/format/base_descriptor.h"
#include "storage/format/lane_entry.h"
#include "storage/format/segment_ref.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

struct StoredLane {
  base::ContentDigest read_back_digest;  // see LaneReadBack
  uint64_t entry_count = 0;
  uint64_t value_bytes = 0;
};
Result<StoredLane> read_back_lane(const StorageDb& db, const SegmentRef& segment, BaseLane lane);

// How the stored entries of a lane relate to those that should be there.
struct LaneComparison {
  uint64_t entry_count = 0;  // stored
  uint64_t value_bytes = 0;
  bool contained = true;  // every stored entry is one of them
  bool complete = true;   // and none is missing
};
// Stops at the first entry that does not belong; the numbers are then those up to there.
Result<LaneComparison> compare_lane(const StorageDb& db, const SegmentRef& segment, BaseLane lane,
                                    const LaneEntries& expected);

// Deletes the slot's keys in all data families, durably and all or none, and then its marker of
// elided texts. For a slot without a descriptor. The second form fails with Busy while the slot has
// a reader.
Status purge_slot_lanes(StorageDb& db, const ReaderExclusion& slot);
Status purge_slot_lanes(StorageDb& db, const SlotLock& slot);

// Without a commit when there is none.
Status remove_old_text_marker(StorageDb& db, const SegmentRef& segment);

}  // namespace korvel::storage
