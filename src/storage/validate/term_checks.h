// The rules of the lanes that are ordered by term: t_stat, t_post and t_pos. Each function reads
// its lanes once and returns the first rule that they break.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <vector>

#include "storage/format/segment_record.h"
#include "storage/format/segment_statistics.h"
#include "storage/validate/lane_scan.h"
#include "storage/validate/token_ranges.h"

namespace korvel::storage::validate {

struct CheckedStatistics {
  SegmentSummary summary;
  std::vector<uint64_t> document_frequencies;  // by term id
  LaneTotals totals;
};
Result<CheckedStatistics> check_statistics(const StoredSlot& slot, const SegmentRecord& record);

struct CheckedPostings {
  LaneTotals postings;
  LaneTotals positions;
};
Result<CheckedPostings> check_postings(const StoredSlot& slot, const CheckedStatistics& statistics,
                                       TokenRanges& tokens);

}  // namespace korvel::storage::validate
