/*
 * Keeps the records in m_meta in step with tables that are mounted or unmounted. Adoption runs the
 * steps of an installation under the slot's lock without looking at the lanes. Unmounting has two
 * stages: prepare collects and locks the partition's segments, then run shuts out readers, deletes
 * records, detaches the tables and purges what is left in the slots.
 */
#include "storage/bundle/mounted_segments.h"

#include <chrono>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "base/result.h"
#include "storage/bundle/bundle_mapping.h"
#include "storage/database/range_scan.h"
#include "storage/database/segment_markers.h"
#include "storage/format/metadata_keys.h"
#include "storage/format/segment_keys.h"
#include "storage/gc/segment_purge.h"
#include "storage/install/segment_install.h"
#include "storage/install/slot_lanes.h"

namespace korvel::storage::cas {
namespace {

// Long enough for queries, of which a busy node always has one under way; not for a merge.
constexpr std::chrono::milliseconds READERS_WAIT{200};
constexpr std::chrono::milliseconds READERS_POLL{2};

Status add_described_slots(const StorageDb& db, const MountedPartition& partition,
                           std::set<SegmentRef>& slots) {
  std::string prefix =
      keys::base_descriptor_key({partition.namespace_name, partition.cluster_key, 0});
  // Cuts the segment number off the end of a key built with number 0, which leaves a prefix shared
  // by all descriptors of the partition.
  prefix.resize(prefix.size() - sizeof(SegmentRef::segment));
  KORVEL_TRY(records, writer::scan_meta_prefix(db, prefix));
  for (const writer::MetaRecord& record : records) {
    KORVEL_TRY(decoded, keys::decode_segment_prefix(
                            std::string_view(record.key).substr(keys::BASE_DESCRIPTOR_V2.size())));
    slots.insert(std::move(decoded.segment));
  }
  return {};
}

Result<ReaderExclusion> await_readers(const SlotLock& slot,
                                      std::chrono::steady_clock::time_point deadline) {
  for (;; std::this_thread::sleep_for(READERS_POLL)) {
    // Tries before looking at the clock, so even a slot reached after the deadline gets one
    // attempt.
    Result<ReaderExclusion> exclusion = ReaderExclusion::acquire(slot);
    if (exclusion || std::chrono::steady_clock::now() >= deadline) return exclusion;
  }
}

}  // namespace

Status adopt_mounted_segment(StorageDb& db, const SegmentRecord& record,
                             const base::ContentDigest& bundle) {
  const SlotLock slot(db.slots(), record.segment);
  KORVEL_TRY_VOID(begin_installation(db, slot, record.base_digest));
  // The mapping is written only after the descriptor, so a mapping never precedes a complete
  // installation.
  KORVEL_TRY_VOID(complete_installation(db, slot, descriptor_of(record)));
  KORVEL_TRY_VOID(write_bundle_mapping(db, record.segment, bundle));
  db.await_visible_commits();
  return {};
}

Status probe_lanes(const StorageDb& db, const SegmentRef& segment) {
  const keys::Range range = keys::segment_range(segment);
  // The scan's status is checked without advancing it. A lane with no entries for the segment
  // passes.
  for (const std::string_view lane : DATA_CFS)
    KORVEL_TRY_VOID(check_scan_complete(scan_range(db, db.data_cf(lane), range).status()));
  return {};
}

Result<PartitionUnmount> PartitionUnmount::prepare(StorageDb& db, const MountedPartition& partition,
                                                   std::set<SegmentRef> listed) {
  KORVEL_TRY_VOID(add_described_slots(db, partition, listed));
  PartitionUnmount unmount(db, partition);
  // The set holds each segment once, so none is locked twice, and its sorted order means that two
  // unmounts take shared locks in the same sequence.
  for (const SegmentRef& slot : listed) unmount.slots_.emplace_back(db.slots(), slot);
  return unmount;
}

Status PartitionUnmount::run() {
  // One deadline for all slots together: with many slots the wait stays near 200 ms in total
  // instead of 200 ms for each.
  const auto deadline = std::chrono::steady_clock::now() + READERS_WAIT;
  // All exclusions are gathered before the first deletion, so a reader that stays makes this fail
  // with nothing changed.
  std::vector<ReaderExclusion> unread;
  for (const SlotLock& slot : slots_) {
    KORVEL_TRY(exclusion, await_readers(slot, deadline));
    unread.push_back(std::move(exclusion));
  }
  for (const ReaderExclusion& slot : unread) KORVEL_TRY_VOID(gc::delete_segment_records(db_, slot));
  // The status is kept until the evictions are done, because the records are already deleted and
  // cached segments must go even if unmounting fails.
  const Status unmounted = db_.unmount_partition(partition_.namespace_name, partition_.cluster_key);
  for (const ReaderExclusion& slot : unread) db_.evict_segment(slot.segment());
  KORVEL_TRY_VOID(unmounted);
  for (const ReaderExclusion& slot : unread) KORVEL_TRY_VOID(purge_slot_lanes(db_, slot));
  return {};
}

}  // namespace korvel::storage::cas
