// Stores and deletes generations of a segment that is there already. A new segment brings its
// generations along instead (install/segment_install.h), so that all is written in one step.
//
// Threads: any; work on the fork-join pool, under the slot's lock.
#pragma once

#include <vector>

#include "storage/channel/encoded_generation.h"
#include "storage/database/range_replacement.h"
#include "storage/database/storage_db.h"

namespace korvel::storage::channels {

// Both take the slot's lock. On success the generation is durable and was read back and verified;
// one that verifies already is not written again.
Result<ChannelRef> write_impact_generation(StorageDb& db, const SegmentRef& segment,
                                           const EncodedImpactGeneration& generation);
Result<ChannelRef> write_vector_generation(StorageDb& db, const SegmentRef& segment,
                                           const EncodedVectorGeneration& generation);

// The generations of one installation; either may be nullptr.
struct Generations {
  const EncodedImpactGeneration* impact = nullptr;
  const EncodedVectorGeneration* vector = nullptr;
};

// For holders of the lock: takes the generations out of quarantine, and returns the ranges to write
// for those of them that do not verify.
Result<std::vector<RangeReplacement>> plan_generation_writes(StorageDb& db, const SlotLock& slot,
                                                             const Generations& generations);

// Deletes the generation, of either kind, whole or not at all.
Status delete_generation(StorageDb& db, const SlotLock& slot, const base::ContentDigest& digest);

}  // namespace korvel::storage::channels
