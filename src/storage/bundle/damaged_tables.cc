/*
 * Goes through the damaged tables that the engine reports for each data lane, works out the span
 * of segments in a table's key range, and drops the table together with the descriptors and bundle
 * mappings of those segments. The check for segments that can't be rebuilt runs twice per table:
 * first without exclusion, then again once the range of slots is held, since only the second
 * answer can't change before it is acted on. Records are deleted before the table, so an
 * interrupted run can leave lane data without a descriptor.
 */
#include "storage/bundle/damaged_tables.h"

#include <mutex>
#include <optional>
#include <unordered_set>
#include <utility>
#include <vector>

#include "base/log.h"
#include "base/result.h"
#include "storage/bundle/bundle_mapping.h"
#include "storage/database/range_scan.h"
#include "storage/database/segment_markers.h"
#include "storage/format/metadata_keys.h"
#include "storage/format/segment_keys.h"

namespace korvel::storage::cas {
namespace {

struct SlotRange {
  SegmentRef first;
  SegmentRef last;
};

Result<SlotRange> slots_of(const peladb::DamagedTable& table) {
  KORVEL_TRY(first, keys::decode_segment_prefix(table.smallest));
  KORVEL_TRY(last, keys::decode_segment_prefix(table.largest));
  return SlotRange{std::move(first.segment), std::move(last.segment)};
}

// The segments that count as here; none at all where one of them could not be rebuilt.
Result<std::optional<std::vector<SegmentRef>>> find_replaceable(const StorageDb& db,
                                                                const SlotRange& slots) {
  std::vector<SegmentRef> segments;
  std::unordered_set<SegmentRef> without_bundle;
  // The upper bound is the successor of the last segment's key, so the last segment itself is
  // scanned too.
  peladb::DbIterator scan =
      scan_range(db, db.cf().m_meta,
                 {keys::base_descriptor_key(slots.first),
                  keys::prefix_successor(keys::base_descriptor_key(slots.last))});
  for (; scan.valid(); scan.next()) {
    KORVEL_TRY(decoded,
               keys::decode_segment_prefix(scan.key().substr(keys::BASE_DESCRIPTOR_V2.size())));
    KORVEL_TRY(bundle, read_bundle_mapping(db, decoded.segment));
    // A missing bundle is no reason to refuse yet: it only matters if a manifest lists the
    // segment, which is tested below.
    if (!bundle) without_bundle.insert(decoded.segment);
    segments.push_back(std::move(decoded.segment));
  }
  // A scan that fails also stops being valid. Without this check a partial list would pass for the
  // full one, and segments would keep descriptors for data that is dropped.
  KORVEL_TRY_VOID(check_scan_complete(scan.status()));
  // Those of the first format have neither descriptor nor bundle: only manifests tell of them.
  KORVEL_TRY(
      lists_one_without, writer::any_listed(db, [&](const SegmentRecord& listed) {
        return without_bundle.contains(listed.segment) ||
               (is_legacy(listed) && slots.first <= listed.segment && listed.segment <= slots.last);
      }));
  if (lists_one_without) return std::nullopt;
  return segments;
}

Status delete_records(StorageDb& db, const std::vector<SegmentRef>& segments) {
  peladb::Txn txn = db.engine().begin_txn(peladb::IsolationLevel::ReadCommitted);
  for (const SegmentRef& segment : segments) {
    for (const std::string& key :
         {keys::base_descriptor_key(segment), keys::bundle_mapping_key(segment)}) {
      // Both keys of all the segments go into one transaction, so no mapping outlives its
      // descriptor. A segment that has no bundle gets a tombstone for its mapping as well.
      txn.stage_write(db.cf().m_meta, key, {}, /*expiry=*/0, /*tombstone=*/true);
    }
  }
  KORVEL_TRY_VOID(txn.commit());
  db.await_visible_commits();
  return {};
}

Status drop(StorageDb& db, const peladb::ColumnFamilyRef& family,
            const peladb::DamagedTable& table) {
  KORVEL_TRY(slots, slots_of(table));
  KORVEL_TRY(candidates, find_replaceable(db, slots));
  if (!candidates) return {};  // before anybody is disturbed
  KORVEL_TRY(alone, SlotRangeExclusion::acquire(db.slots(), slots.first, slots.last));
  KORVEL_TRY(segments, find_replaceable(db, slots));
  if (!segments) return {};
  // The records first: wherever the process ends, no segment counts as here that lacks a part.
  KORVEL_TRY_VOID(delete_records(db, *segments));
  KORVEL_TRY_VOID(db.engine().drop_table(family, table.id));
  // The early returns above skip this, so a table that stays is not counted.
  ++db.dropped_tables();
  for (const SegmentRef& segment : *segments) db.evict_segment(segment);
  base::log_warn("storage",
                 "a damaged table was dropped; {} segments from {} to {} have to come back from "
                 "their bundles",
                 segments->size(), slots.first.to_path_string(), slots.last.to_path_string());
  return {};
}

}  // namespace

Result<uint64_t> drop_damaged_tables(StorageDb& db) {
  // Keeps other callers of this function from raising the counter between the two reads whose
  // difference is returned.
  const std::lock_guard one_at_a_time(db.repair_mutex());
  const uint64_t before = db.dropped_tables();
  for (const std::string_view lane : DATA_CFS) {
    const peladb::ColumnFamilyRef family = db.data_cf(lane);
    for (const peladb::DamagedTable& table : db.engine().damaged_tables(family)) {
      // The first failure ends the whole pass and its count is not returned, though tables dropped
      // before it stay dropped.
      KORVEL_TRY_VOID(drop(db, family, table));
    }
  }
  return db.dropped_tables() - before;
}

}  // namespace korvel::storage::cas
