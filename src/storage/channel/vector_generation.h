// Reads a whole generation of a segment's vectors and proves it to be the one that a reference
// names. Searches read only parts of it: see stored_ivf.h, and load_vector_segment() for a
// generation without an index.
//
// Functions without state; any thread may call them. They leave no vectors in the block cache, and
// count as readers of the slot.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "storage/database/storage_db.h"
#include "storage/format/channel_ref.h"
#include "storage/format/vector_values.h"
#include "vector/ivf/ivf_index.h"
#include "vector/space/flat_index.h"

namespace korvel::storage::channels {

struct VerifiedVectors {
  std::vector<vector::VectorKey> keys;
  uint64_t records = 0;  // stored values, and their bytes
  uint64_t bytes = 0;
};

struct VectorGeneration {
  vector::FlatVectorIndex vectors;
  std::optional<vector::IvfIndex> index;
};

// All three make the same checks. The first keeps no vectors and the second, for merges, no index.
Result<VerifiedVectors> verify_vector_generation(const StorageDb& db, const SegmentRef& segment,
                                                 const ChannelRef& ref);
Result<vector::FlatVectorIndex> load_generation_vectors(const StorageDb& db,
                                                        const SegmentRef& segment,
                                                        const ChannelRef& ref);
Result<VectorGeneration> load_vector_generation(const StorageDb& db, const SegmentRef& segment,
                                                const ChannelRef& ref);

// For segments from before there were generations, whose vectors and index lie directly under
// their prefix. Without any the result is empty.
Result<VerifiedVectors> verify_segment_vectors(const StorageDb& db, const SegmentRef& segment);

// Reads nothing else.
Result<VectorSummary> load_vector_summary(const StorageDb& db, const SegmentRef& segment,
                                          const ChannelRef& ref);

}  // namespace korvel::storage::channels
