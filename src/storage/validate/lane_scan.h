// One pass over a base lane of the slot under validation, which counts and hashes the entries that
// its caller checks:
//
//   for (LaneScan scan(slot, lane, predicted); scan.valid(); scan.next()) check(scan.entry());
//   KORVEL_TRY(totals, scan.finish());   // before any conclusion from what was missing
//
// Threads: one at a time.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/digest.h"
#include "peladb/db.h"
#include "storage/database/storage_db.h"
#include "storage/format/base_descriptor.h"
#include "storage/format/lane_entry.h"
#include "storage/format/lane_root.h"

namespace korvel::storage::validate {

struct StoredSlot {
  const StorageDb& db;
  const SegmentRef& segment;

  // `invariant` is a literal.
  std::unexpected<StorageError> broken(BaseLane lane, std::string_view invariant) const {
    return corrupt_segment(segment, to_string(lane), invariant);
  }
};

struct LaneTotals {
  base::ContentDigest root;
  uint64_t entries = 0;
  uint64_t value_bytes = 0;
};

class LaneScan {
 public:
  // A root begins with the number of entries. A wrong prediction costs finish() a second pass.
  LaneScan(const StoredSlot& slot, BaseLane lane, uint64_t predicted_entries);

  bool valid() const { return scan_.valid(); }
  LaneEntry entry() const { return {scan_.key().substr(prefix_bytes_), scan_.value()}; }
  // Of the present entry, from 0.
  uint64_t ordinal() const { return root_.entry_count(); }
  void next();

  // Passes over the entries that are left. Fails when the lane could not be read to its end.
  Result<LaneTotals> finish();

 private:
  const StoredSlot slot_;
  const BaseLane lane_;
  const size_t prefix_bytes_;
  peladb::DbIterator scan_;
  LaneRootHasher root_;
  uint64_t value_bytes_ = 0;
};

// Fails when the lane can't be read to its end.
Status check_readable(const StoredSlot& slot, BaseLane lane);

}  // namespace korvel::storage::validate
