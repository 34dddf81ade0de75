// Reads a segment's stored impacts: a whole generation, proved to be the one that a reference
// names, or just the terms of a query.
//
// Functions without state; any thread may call them. Those that read a whole generation leave
// nothing in the block cache, and count as readers of the slot.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "index/impact.h"
#include "storage/database/storage_db.h"
#include "storage/format/channel_ref.h"
#include "storage/read/segment_reader.h"

namespace korvel::storage::channels {

struct VerifiedImpacts {
  std::vector<index::DocVersionId> identities;  // by docno
  uint64_t records = 0;                         // stored values, and their bytes
  uint64_t bytes = 0;
};

// Checks all that the loader does, and keeps no postings.
Result<VerifiedImpacts> verify_impact_generation(const StorageDb& db, const SegmentRef& segment,
                                                 const ChannelRef& ref);
Result<index::ImpactLane> load_impact_generation(const StorageDb& db, const SegmentRef& segment,
                                                 const ChannelRef& ref);

// For segments from before there were generations, whose impacts lie directly under their prefix.
// None when there are none.
Result<std::optional<VerifiedImpacts>> verify_segment_impacts(const StorageDb& db,
                                                              const SegmentRef& segment);

// The postings of these terms alone, for index::impact::score_sparse() with the identities of
// `segment.base().identities`. They are checked against the segment, not against the digest.
Result<index::ImpactPostings> load_impact_terms(const SegmentReader& segment, const ChannelRef& ref,
                                                std::span<const index::SparseTerm> terms);

}  // namespace korvel::storage::channels
