// Merges stored segments in identity order straight into the store, without ever holding the
// output. A segment's slot follows from its content, so the inputs are read twice: once to hash the
// merged lanes, once to write them. The result has the bytes that memory_merge.h and a seal would
// give.
//
// Threads: any number; the work is shared with the fork-join pool. The lock of the output's slot is
// held while it is written.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string_view>

#include "storage/database/storage_db.h"
#include "storage/format/segment_record.h"
#include "storage/format/storage_error.h"
#include "storage/read/segment_reader.h"

namespace korvel::storage::merge_stream {

struct StreamedMergeOutcome {
  SegmentRecord record;  // with impacts, without vectors
  uint64_t doc_count = 0;
  uint64_t term_count = 0;
  // An estimate of the most memory held at once, and the part of it that grows with the number of
  // documents and terms.
  uint64_t peak_bytes = 0;
  uint64_t peak_fixed_bytes = 0;
  bool reused = false;  // the slot held this very segment, and no lane was written
};

// Asks of its inputs what merge::merge_segments() does, and reads at most `chunk_docs` documents at
// a time. On success the segment is durable and any thread can read it; it is not validated yet.
// After a failure or a crash the slot has all its lanes or none, and the merge can be repeated.
// `on_slot` is told where the segment goes before anything is written there.
Result<StreamedMergeOutcome> merge_segments_streaming(
    StorageDb& db, std::string_view namespace_name, uint64_t cluster_key,
    std::span<const std::unique_ptr<SegmentReader>> inputs, uint64_t chunk_docs,
    const std::function<void(const SegmentRef&)>& on_slot = {});

}  // namespace korvel::storage::merge_stream
