/*
 * Walks the entries of one lane in a slot and feeds each to a root hasher as the scan leaves it.
 * The entry at hand is therefore not yet in the count, the hash or the byte total. finish() takes
 * in what is left, then asks for the iterator's status, since a failed read also makes it invalid.
 */
#include "storage/validate/lane_scan.h"

#include "base/result.h"
#include "storage/database/range_scan.h"

namespace korvel::storage::validate {
namespace {

peladb::DbIterator scan_lane(const StoredSlot& slot, BaseLane lane) {
  return scan_range(slot.db, slot.db.data_cf(to_string(lane)), keys::segment_range(slot.segment),
                    peladb::CacheUse::Bypass);
}

}  // namespace

LaneScan::LaneScan(const StoredSlot& slot, BaseLane lane, uint64_t predicted_entries)
    : slot_(slot),
      lane_(lane),
      prefix_bytes_(keys::segment_prefix(slot.segment).size()),
      scan_(scan_lane(slot, lane)),
      root_(lane, predicted_entries) {}

void LaneScan::next() {
  const auto [key_suffix, value] = entry();
  root_.push(key_suffix, value);
  value_bytes_ += value.size();
  scan_.next();
}

Result<LaneTotals> LaneScan::finish() {
  while (valid()) next();
  KORVEL_TRY_VOID(check_scan_complete(scan_.status()));
  const uint64_t entries = root_.entry_count();
  if (const auto root = root_.finish()) return LaneTotals{*root, entries, value_bytes_};

  LaneRootHasher recounted(lane_, entries);
  // Moves the iterator directly, not through next(), which would add the value bytes a second
  // time. `entries` is now exact, so a forecast of 4 for 3 entries is put right here.
  for (scan_.seek_to_first(); valid(); scan_.next()) {
    recounted.push(entry().key_suffix, entry().value);
  }
  KORVEL_TRY_VOID(check_scan_complete(scan_.status()));
  KORVEL_TRY(root, recounted.finish());
  return LaneTotals{root, entries, value_bytes_};
}

Status check_readable(const StoredSlot& slot, BaseLane lane) {
  peladb::DbIterator scan = scan_lane(slot, lane);
  while (scan.valid()) scan.next();
  return check_scan_complete(scan.status());
}

}  // namespace korvel::storage::validate
