// The rules of the lanes that follow from the documents: d_doc, s_struct and f_bit. Each function
// reads its lane once and returns the first rule that it breaks.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <vector>

#include "index/stored_document.h"
#include "storage/format/segment_statistics.h"
#include "storage/lanes/field_bitmaps.h"
#include "storage/validate/lane_scan.h"
#include "storage/validate/token_ranges.h"

namespace korvel::storage::validate {

struct CheckedDocuments {
  std::vector<index::DocVersionId> identities;  // by docno, like the next
  std::vector<uint32_t> lengths;
  FieldBitmaps bitmaps;  // rebuilt from the stored fields
  LaneTotals totals;
};
Result<CheckedDocuments> check_documents(const StoredSlot& slot, const SegmentSummary& summary);

Result<LaneTotals> check_structures(const StoredSlot& slot, uint64_t doc_count,
                                    TokenRanges& tokens);

// `legacy`: the lane may be empty.
Result<LaneTotals> check_field_bitmaps(const StoredSlot& slot, const CheckedDocuments& documents,
                                       bool legacy);

}  // namespace korvel::storage::validate
