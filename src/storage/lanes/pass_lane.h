// Writes the derived records of a segment, s_pass: what queries load once instead of walking the
// base lanes. They are no part of the segment's identity.
//
// Merges and installed bundles derive them from other sources with the builders below. Entries must
// be added in the order in which the builders stand here.
//
// Threads: functions without state; pass_lane works on the fork-join pool.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "index/index_segment.h"
#include "index/structure_index.h"
#include "storage/format/lane_entry.h"
#include "storage/format/pass_values.h"
#include "storage/format/primary_key_map.h"
#include "storage/format/storage_error.h"
#include "storage/format/term_filter.h"

namespace korvel::storage {

LaneEntries pass_lane(const index::IndexSegment& segment);

// Collects what the first three records hold, document by document.
struct DocumentPass {
  DocMetas metas;
  std::vector<uint32_t> min_regions;
  index::SectionStats region_totals;

  // Documents come in docno order.
  void append(const index::DocVersionId& identity, uint32_t length,
              const std::optional<index::HlcTimestamp>& hlc,
              std::span<const index::StructureSpan> spans);
};

void add_document_pass_entries(LaneEntries& lane, const DocumentPass& documents);
// In term order. A term without blocks gets no entry.
void add_bound_blocks_entry(LaneEntries& lane, uint32_t term_id,
                            std::span<const index::BoundBlock> blocks);
void add_term_filter_entry(LaneEntries& lane, const TermFilter& filter);
// The filter and the buckets that hold anything.
void add_primary_key_entries(LaneEntries& lane, const PrimaryKeyMap& map);

}  // namespace korvel::storage
