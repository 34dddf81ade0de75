// Reads the vectors of a segment, or of one generation of its vector channel, from v_vec. They must
// be complete, without gaps and finite: anything else is a damaged segment.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/digest.h"
#include "base/function_ref.h"
#include "peladb/db.h"
#include "storage/database/storage_db.h"
#include "storage/format/segment_keys.h"
#include "storage/format/segment_ref.h"
#include "storage/format/storage_error.h"
#include "storage/format/vector_values.h"
#include "vector/space/flat_index.h"
#include "vector/space/vector_record.h"

namespace korvel::storage {

// Checks the vectors that `scan` stands at the first of, and hands each to `visit` with its stored
// value, in the order of their slots. `segment` is for messages.
Status visit_vector_records(
    peladb::DbIterator scan, const SegmentRef& segment, const VectorSummary& summary,
    base::FunctionRef<void(std::string_view value, const vector::VectorRecord& record)> visit);

// With a generation's digest its vectors, else those directly under the segment. None: there are no
// vectors.
Result<std::optional<vector::FlatVectorIndex>> load_vector_segment(
    const StorageDb& db, const SegmentRef& segment,
    const std::optional<base::ContentDigest>& generation = std::nullopt);

// The one vector in `slot`, which an index points to.
Result<vector::VectorRecord> load_probed_record(
    const StorageDb& db, const SegmentRef& segment,
    const std::optional<base::ContentDigest>& generation, uint32_t slot, uint32_t dimension);

}  // namespace korvel::storage
