// Reads the vectors of a segment, or of one generation of its vector channel, from v_vec. They must
// be complete, without gaps and finite: anything else is a damaged segment.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/digest.h"
#include "peladb/db.h"
#include "storage/database/storage_db.h"
#include "storage/format/segment_keys.h"
#include "storage/format/segment_ref.h"
#include "storage/format/storage_error.h"
#include "storage/format/vector_values.h"
#include "vector/space/flat_index.h"
#include "vector/space/vector_record.h"

namespace korvel::storage {

// The vectors in `range`, in the order of their slots. `segment` is for messages. When `raw_values`
// is given, the stored values are appended to it, for callers that hash them; all have one length.
Result<vector::VectorSet> scan_vector_records(peladb::Txn& txn, const StorageDb& db,
                                              const SegmentRef& segment, const keys::Range& range,
                                              const VectorSummary& summary,
                                              std::string* raw_values = nullptr);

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
