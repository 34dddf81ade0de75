// Turns an index in memory into a stored segment with its impacts and vectors, for seals and
// merges. Everything gets to the disk in one write and is read once, by the validation; only a
// segment that has passed it is handed out.
//
// A copy that fails is purged, unless a manifest lists it: the same documents would land in the
// same slot again and find it there.
//
// Threads: any number at once; works on the fork-join pool.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>

#include "index/index_segment.h"
#include "storage/database/storage_db.h"
#include "storage/format/segment_record.h"
#include "vector/space/vector_metric.h"
#include "vector/space/vector_record.h"

namespace korvel::storage {

struct SegmentVectors {
  vector::VectorSet records{0};  // in any order; without any the segment has no vector channel
  vector::VectorMetric metric = vector::VectorMetric::Cosine;
  uint64_t ivf_min_vectors = 0;  // from this many on they get an index
};

struct SegmentChannels {
  bool impacts = true;  // derived from the term frequencies
  SegmentVectors vectors{};
};

// StorageError::Vector when the vectors can't be indexed, in both functions. `on_slot` is told
// where the segment goes before anything is written there.
Result<SegmentRecord> store_segment(StorageDb& db, std::string_view namespace_name,
                                    uint64_t cluster_key, const index::IndexSegment& segment,
                                    SegmentChannels channels = {},
                                    const std::function<void(const SegmentRef&)>& on_slot = {});

// For a segment whose base and impacts a streaming merge has stored: adds the vectors, validates
// the whole and returns the record with their generation.
Result<SegmentRecord> finish_stored_segment(StorageDb& db, SegmentRecord record,
                                            SegmentVectors vectors = {});

}  // namespace korvel::storage
