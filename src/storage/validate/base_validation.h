// The part of a segment's validation that concerns its six base lanes: their own rules, those that
// tie them together, their roots and the digest that names the segment.
//
// Threads: any; works on the fork-join pool. The caller has pinned the slot.
#pragma once

#include <cstdint>
#include <vector>

#include "index/stored_document.h"
#include "storage/database/storage_db.h"
#include "storage/format/segment_record.h"

namespace korvel::storage::validate {

struct ValidatedBase {
  std::vector<index::DocVersionId> identities;  // by docno
  uint64_t records = 0;                         // entries of the lanes, and their values' bytes
  uint64_t bytes = 0;
};

Result<ValidatedBase> validate_base_lanes(const StorageDb& db, const SegmentRecord& record,
                                          bool text_elided);

}  // namespace korvel::storage::validate
