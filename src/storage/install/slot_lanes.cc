#include "storage/install/slot_lanes.h"

#include <cstdio>
#include <string_view>

#include <fmt/format.h>

#include "base/function_ref.h"
#include "base/result.h"
#include "storage/database/range_scan.h"
#include "storage/format/lane_root.h"
#include "storage/format/segment_keys.h"

namespace korvel::storage {
namespace {

// A slot can hold millions of keys, and a transaction keeps what it writes in memory.
constexpr size_t KEYS_PER_PURGE = 16'384;

peladb::DbIterator scan_slot(const StorageDb& db, const SegmentRef& segment, BaseLane lane) {
  return scan_range(db, db.data_cf(to_string(lane)), keys::segment_range(segment));
}

// Calls `visit` with every entry until it returns false.
Status visit_lane(const StorageDb& db, const SegmentRef& segment, BaseLane lane,
                  base::FunctionRef<bool(const LaneEntry&)> visit) {
  const size_t prefix_bytes = keys::segment_prefix(segment).size();
  peladb::DbIterator scan = scan_slot(db, segment, lane);
  for (; scan.valid(); scan.next()) {
    if (!visit({.key_suffix = scan.key().substr(prefix_bytes), .value = scan.value()})) return {};
  }
  if (!scan.status()) return {};
  fmt::print(stderr, "lane read-back for {} ({}) failed: {}\n", segment.to_path_string(),
             to_string(lane), scan.status()->to_string());
  return corrupt_segment(
      segment, to_string(lane),
      "the lane could not be read back completely (reader error, not a data mismatch)");
}

Status purge_lane(StorageDb& db, const SegmentRef& segment, BaseLane lane) {
  const peladb::ColumnFamilyRef family = db.data_cf(to_string(lane));
  peladb::DbIterator scan = scan_slot(db, segment, lane);
  while (scan.valid()) {
    peladb::Txn deletion = db.engine().begin_txn(peladb::IsolationLevel::Snapshot);
    for (size_t i = 0; i < KEYS_PER_PURGE && scan.valid(); ++i, scan.next()) {
      deletion.stage_write(family, scan.key(), {}, /*expiry=*/0, /*tombstone=*/true);
    }
    KORVEL_TRY_VOID(deletion.commit());
  }
  return check_scan_complete(scan.status());
}

}  // namespace

Result<StoredLane> read_back_lane(const StorageDb& db, const SegmentRef& segment, BaseLane lane) {
  LaneReadBack read_back;
  KORVEL_TRY_VOID(visit_lane(db, segment, lane, [&](const LaneEntry& entry) {
    read_back.push(entry.key_suffix, entry.value);
    return true;
  }));
  return StoredLane{.read_back_digest = read_back.finish(lane),
                    .entry_count = read_back.entry_count(),
                    .value_bytes = read_back.value_bytes()};
}

Result<LaneComparison> compare_lane(const StorageDb& db, const SegmentRef& segment, BaseLane lane,
                                    const LaneEntries& expected) {
  LaneComparison result;
  size_t next = 0;  // in `expected`, which is sorted like the stored entries
  KORVEL_TRY_VOID(visit_lane(db, segment, lane, [&](const LaneEntry& stored) {
    ++result.entry_count;
    result.value_bytes += stored.value.size();
    while (next < expected.size() && expected[next].key_suffix < stored.key_suffix) {
      result.complete = false;
      ++next;
    }
    result.contained = next < expected.size() && expected[next].key_suffix == stored.key_suffix &&
                       expected[next].value == stored.value;
    ++next;
    return result.contained;
  }));
  result.complete &= result.contained && next == expected.size();
  return result;
}

Status purge_slot_lanes(StorageDb& db, const SegmentRef& segment) {
  using enum BaseLane;
  // The summary goes first: without it readers find no segment, instead of one that lacks terms.
  for (const BaseLane lane :
       {Statistics, Documents, Postings, Positions, Structures, FieldBitmaps}) {
    KORVEL_TRY_VOID(purge_lane(db, segment, lane));
  }
  return {};
}

}  // namespace korvel::storage
