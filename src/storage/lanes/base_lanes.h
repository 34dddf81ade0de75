// Writes the base lanes of a segment from its index in memory. Each function builds one lane, in
// the order of its keys; the same segment always gives the same bytes.
//
// The builders of single entries also serve merges, which know their documents and terms one by
// one.
//
// Threads: functions without state; the longer lanes are built on the fork-join pool.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "algebra/posting_list.h"
#include "index/index_segment.h"
#include "storage/format/lane_entry.h"
#include "storage/format/segment_statistics.h"
#include "storage/format/storage_error.h"
#include "storage/lanes/field_bitmaps.h"

namespace korvel::storage {

LaneEntries document_lane(const index::IndexSegment& segment);

struct PostingsLanes {
  LaneEntries postings;   // t_post
  LaneEntries positions;  // t_pos
};
PostingsLanes postings_lanes(const index::IndexSegment& segment);

LaneEntries statistics_lane(const index::IndexSegment& segment);
LaneEntries structure_lane(const index::IndexSegment& segment);
Result<LaneEntries> field_bitmap_lane(const FieldBitmaps& bitmaps);

// Each adds one entry to its lane.
void add_document_entry(LaneEntries& lane, uint32_t docno, const index::StoredDocument& document);
void add_dictionary_entry(LaneEntries& lane, std::string_view term, uint32_t term_id);
void add_summary_entry(LaneEntries& lane, const SegmentSummary& summary);
void add_document_frequency_entry(LaneEntries& lane, uint32_t term_id, uint64_t posting_count);
void add_structure_entry(LaneEntries& lane, uint32_t docno,
                         std::span<const index::StructureSpan> spans);

// The term's frames in t_post and their positions in t_pos.
void add_term_frames(LaneEntries& postings_lane, LaneEntries& positions_lane, uint32_t term_id,
                     const algebra::PostingList& postings);

}  // namespace korvel::storage
