// Makes every entry of a merged segment, in the order of each lane's keys and with the builders
// that a seal uses. It reads nothing but its arguments, so both passes of a streaming merge get the
// same entries, whatever the chunk size and the number of threads.
//
// It holds two batches at a time: while one goes to the sink, its lanes side by side, the next is
// made. A batch is a chunk of documents or a range of terms.
//
// Threads: a function without state; it works on the fork-join pool.
#pragma once

#include <cstdint>

#include "storage/format/storage_error.h"
#include "storage/merge/document_plan.h"
#include "storage/merge/lane_sink.h"
#include "storage/merge/prewalk.h"

namespace korvel::storage::merge_stream {

struct PeakEstimate {
  uint64_t peak_bytes = 0;
  uint64_t peak_fixed_bytes = 0;  // the part of it that grows with documents and terms
};

// A `chunk_docs` of 0 acts as 1.
Result<PeakEstimate> emit_lanes(MergeInputs inputs, const DocumentPlan& plan,
                                const Prewalk& prewalk, uint64_t chunk_docs, LaneSink& sink);

}  // namespace korvel::storage::merge_stream
