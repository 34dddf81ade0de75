#include "storage/gc/segment_purge.h"

#include <string>
#include <vector>

#include "base/result.h"
#include "storage/database/segment_markers.h"
#include "storage/format/metadata_keys.h"
#include "storage/format/segment_keys.h"
#include "storage/install/slot_lanes.h"

namespace korvel::storage::gc {
namespace {

// The keys of the segment's records in m_meta. Not the marker of elided texts, which goes last.
Result<std::vector<std::string>> record_keys(const StorageDb& db, const SegmentRef& segment) {
  std::vector<std::string> found = {keys::base_descriptor_key(segment),
                                    keys::bundle_mapping_key(segment),
                                    keys::channel_frontier_key(ChannelKind::Impact, segment),
                                    keys::channel_frontier_key(ChannelKind::Vector, segment)};
  const std::string prefix = keys::segment_prefix(segment);
  KORVEL_TRY(legacy, writer::scan_meta_prefix(db, keys::CHANNEL_FRONTIER_V1));
  for (writer::MetaRecord& record : legacy) {
    if (keys::behind_channel_word(record.key) == prefix) found.push_back(std::move(record.key));
  }
  return found;
}

}  // namespace

Status delete_segment_records(StorageDb& db, const ReaderExclusion& slot) {
  KORVEL_TRY(doomed, record_keys(db, slot.segment()));
  peladb::Txn txn = db.engine().begin_txn(peladb::IsolationLevel::ReadCommitted);
  for (const std::string& key : doomed) {
    txn.stage_write(db.cf().m_meta, key, {}, /*expiry=*/0, /*tombstone=*/true);
  }
  KORVEL_TRY_VOID(txn.commit());
  // Whoever has the slot's lock next must not find the descriptor, even if the purge fails.
  db.await_visible_commits();
  return {};
}

Status purge_segment(StorageDb& db, const SegmentRef& segment) {
  return purge_segment(db, SlotLock(db.slots(), segment));
}

Status purge_segment(StorageDb& db, const SlotLock& slot) {
  KORVEL_TRY(no_readers, ReaderExclusion::acquire(slot));
  KORVEL_TRY_VOID(delete_segment_records(db, no_readers));
  return purge_slot_lanes(db, no_readers);
}

}  // namespace korvel::storage::gc
