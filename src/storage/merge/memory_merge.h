// Merges stored segments into one index in memory, which the caller then stores like that of a
// seal. It holds all documents and postings at once, so it is for small merges and for those that
// reorder; streaming_merge.h takes the others.
//
// Threads: any number; the work is shared with the fork-join pool. Nothing is written.
#pragma once

#include <memory>
#include <span>

#include "index/index_segment.h"
#include "storage/format/storage_error.h"
#include "storage/merge/merge_order.h"
#include "storage/read/segment_reader.h"

namespace korvel::storage::merge {

// The inputs share one analyzer version, and those that are text-elided have a text source;
// otherwise the error is MergeRefused.
Result<index::IndexSegment> merge_segments(std::span<const std::unique_ptr<SegmentReader>> inputs,
                                           const MergeOrder& order);

}  // namespace korvel::storage::merge
