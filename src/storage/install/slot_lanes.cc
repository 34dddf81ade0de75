/*
 * Scans, compares and deletes what the store holds under one segment's key prefix in the data
 * families. Reading back and comparing share one scan, which hands over the entries in key order
 * and reports a reader error as a corrupt segment instead of as a shorter lane. Purging keeps a
 * fixed order: the ranges are deleted, the segment is evicted, and the text marker goes only after
 * the deletion has succeeded.
 */
#include "storage/install/slot_lanes.h"

#include <cstdio>
#include <string_view>
#include <vector>

#include <fmt/format.h>

#include "base/function_ref.h"
#include "base/result.h"
#include "storage/database/range_replacement.h"
#include "storage/database/range_scan.h"
#include "storage/database/segment_markers.h"
#include "storage/format/lane_root.h"
#include "storage/format/metadata_keys.h"
#include "storage/format/segment_keys.h"

namespace korvel::storage {
namespace {

// Calls `visit` with every entry until it returns false.
Status visit_lane(const StorageDb& db, const SegmentRef& segment, BaseLane lane,
                  base::FunctionRef<bool(const LaneEntry&)> visit) {
  const size_t prefix_bytes = keys::segment_prefix(segment).size();
  peladb::DbIterator scan = scan_range(db, db.data_cf(to_string(lane)),
                                       keys::segment_range(segment), peladb::CacheUse::Bypass);
  for (; scan.valid(); scan.next()) {
    if (!visit({.key_suffix = scan.key().substr(prefix_bytes), .value = scan.value()})) return {};
  }
  // The loop also ends when the reader fails, so an invalid iterator does not prove that the lane
  // is at its end. Without this check a truncated lane would pass as a whole one.
  if (!scan.status()) return {};
  fmt::print(stderr, "lane read-back for {} ({}) failed: {}\n", segment.to_path_string(),
             to_string(lane), scan.status()->to_string());
  return corrupt_segment(
      segment, to_string(lane),
      "the lane could not be read back completely (reader error, not a data mismatch)");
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
    // Both sides are sorted, so expected suffixes below the stored one can no longer turn up. With
    // a and c expected and only c stored, a is passed over and complete becomes false, while c
    // still matches and contained stays true.
    while (next < expected.size() && expected[next].key_suffix < stored.key_suffix) {
      result.complete = false;
      ++next;
    }
    result.contained = next < expected.size() && expected[next].key_suffix == stored.key_suffix &&
                       expected[next].value == stored.value;
    ++next;
    return result.contained;
  }));
  // Entries missing behind the last stored one are noticed only here. An empty lane keeps
  // contained true and is complete just when nothing was expected.
  result.complete &= result.contained && next == expected.size();
  return result;
}

Status purge_slot_lanes(StorageDb& db, const ReaderExclusion& slot) {
  const std::string prefix = keys::segment_prefix(slot.segment());
  std::vector<RangeReplacement> lanes;
  for (const std::string_view name : DATA_CFS) lanes.push_back({db.data_cf(name), prefix});
  const Status deleted = replace_ranges(db, lanes);
  // Also after a failure, which may have come when the deletions were readable already.
  db.evict_segment(slot.segment());
  KORVEL_TRY_VOID(deleted);
  // Last: documents without their texts must never be found without it.
  return remove_old_text_marker(db, slot.segment());
}

Status purge_slot_lanes(StorageDb& db, const SlotLock& slot) {
  // The exclusion lives until this function returns, so it covers the whole purge and not just the
  // check for readers.
  KORVEL_TRY(no_readers, ReaderExclusion::acquire(slot));
  return purge_slot_lanes(db, no_readers);
}

Status remove_old_text_marker(StorageDb& db, const SegmentRef& segment) {
  KORVEL_TRY(marker, db.read(db.cf().m_meta, keys::text_elided_key(segment)));
  return marker ? writer::remove_text_elided_marker(db, segment) : Status();
}

}  // namespace korvel::storage
