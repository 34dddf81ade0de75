/*
 * Lists what the store holds and picks out what nothing uses. take_inventory() gathers slots from
 * the data lanes and from the metadata records, then looks up the channel generations of those
 * slots; find_orphans() compares the result with a LiveSet. Keys that name no slot are collected
 * for the report, while a failed scan or a truncated generation key fails the whole inventory.
 */
#include "storage/gc/local_inventory.h"

#include <optional>
#include <utility>

#include <fmt/format.h>

#include "base/hex.h"
#include "base/result.h"
#include "storage/database/range_scan.h"
#include "storage/format/metadata_keys.h"

namespace korvel::storage::gc {
namespace {

void skip_to(peladb::DbIterator& scan, std::string_view key) {
  scan.seek(key);
  scan.settle();
}

// Finds the distinct slots of a lane by jumping from one to the next, so that a slot costs one
// seek however many keys it has.
Status list_slots(const StorageDb& db, std::string_view lane, LocalInventory& inventory) {
  peladb::DbIterator scan = db.engine()
                                .begin_txn(peladb::IsolationLevel::Snapshot)
                                .range(db.data_cf(lane), peladb::Bound::unbounded(),
                                       peladb::Bound::unbounded(), peladb::CacheUse::Bypass);
  // Has no step of its own: both branches must move the scan on, or it would never end.
  for (scan.seek_to_first(); scan.valid();) {
    if (auto decoded = keys::decode_segment_prefix(scan.key())) {
      // Must precede the insertion, which moves the segment away.
      skip_to(scan, keys::segment_prefix_end(decoded->segment));
      inventory.stored.insert({.slot = std::move(decoded->segment)});
    } else {
      inventory.undecodable.push_back({lane, std::string(scan.key())});
      scan.next();
    }
  }
  // The loop also ends when the scan fails, and without this check a partial list would pass for a
  // full one.
  return check_scan_complete(scan.status());
}

Status list_records(const StorageDb& db, std::string_view prefix, LocalInventory& inventory) {
  KORVEL_TRY(records, writer::scan_meta_prefix(db, prefix));
  for (writer::MetaRecord& record : records) {
    const std::string_view key = record.key;
    // A frontier key has a channel word before the slot. If that can't be read, the empty string
    // takes its place, fails to decode, and the key is reported.
    auto decoded = keys::decode_segment_prefix(prefix == keys::CHANNEL_FRONTIER_V2
                                                   ? keys::behind_channel_word(key).value_or("")
                                                   : key.substr(prefix.size()));
    if (decoded && decoded->rest.empty()) {
      inventory.stored.insert({.slot = std::move(decoded->segment)});
    } else {
      // Drops the closing slash: "cas_bundle/v2/" is reported as "cas_bundle/v2".
      const std::string_view label = prefix.substr(0, prefix.size() - 1);
      inventory.undecodable.push_back({label, std::move(record.key)});
    }
  }
  return {};
}

// A generation may have keys in more than one family; the set keeps it once.
Status list_generations(const StorageDb& db, const SegmentRef& slot, LocalInventory& inventory) {
  const keys::Range range = keys::generations_range(slot);
  for (const peladb::ColumnFamilyRef& family : {db.cf().v_vec, db.cf().v_code, db.cf().t_imp}) {
    peladb::DbIterator scan = scan_range(db, family, range, peladb::CacheUse::Bypass);
    while (scan.valid()) {
      const auto digest = base::ContentDigest::from_bytes(
          scan.key().substr(range.start.size(), base::ContentDigest::SIZE));
      if (!digest) {
        return std::unexpected(StorageError::Corrupt{
            fmt::format("truncated channel-generation key {} under {}",
                        base::hex_string(scan.key()), slot.to_path_string())});
      }
      inventory.stored.insert({.slot = slot, .generation = digest});
      // Jumps behind the last key of this generation, to the next digest or the end of the range.
      skip_to(scan, keys::prefix_successor(keys::generation_prefix(slot, *digest)));
    }
    KORVEL_TRY_VOID(check_scan_complete(scan.status()));
  }
  return {};
}

}  // namespace

Result<LocalInventory> take_inventory(const StorageDb& db) {
  LocalInventory inventory;
  for (const std::string_view lane : DATA_CFS) {
    // What s_pass holds is derived from the other lanes, and comes and goes with them.
    if (lane != "s_pass") KORVEL_TRY_VOID(list_slots(db, lane, inventory));
  }
  for (const std::string_view prefix :
       {keys::BASE_DESCRIPTOR_V2, keys::BUNDLE_MAPPING_V2, keys::CHANNEL_FRONTIER_V2}) {
    KORVEL_TRY_VOID(list_records(db, prefix, inventory));
  }
  // A copy, because list_generations() inserts into the set. A loop over the original would also
  // reach the new entries, which sort among the slots, and scan their slots again.
  const std::set<LocalQuarantineCandidate> slots = inventory.stored;
  for (const LocalQuarantineCandidate& stored : slots) {
    KORVEL_TRY_VOID(list_generations(db, stored.slot, inventory));
  }
  return inventory;
}

std::vector<LocalQuarantineCandidate> find_orphans(const LocalInventory& inventory,
                                                   const LiveSet& live) {
  std::vector<LocalQuarantineCandidate> orphans;
  for (const LocalQuarantineCandidate& stored : inventory.stored) {
    if (live.contains(stored)) continue;
    // An unused slot stands for its generations too: with two of them it yields one orphan, the
    // slot. A generation is an orphan of its own only where its slot is live.
    if (!stored.generation || live.contains({.slot = stored.slot})) orphans.push_back(stored);
  }
  return orphans;
}

}  // namespace korvel::storage::gc
