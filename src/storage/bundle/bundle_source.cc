/*
 * Turns the key ranges of one stored segment into the byte stream of a bundle. open() pins the
 * slot, encodes the record, opens the scans on one snapshot and counts every lane; the counts fix
 * the payload's length and the section headers before anything is streamed. Each later pass goes
 * through visit_lane, which rewinds the lane's scan or walks its kept entries, so counting,
 * proving and writing meet the same entries in the same order. The scans are shared state, so
 * passes must not overlap.
 */
#include "storage/bundle/bundle_source.h"

#include <utility>

#include "base/bytes.h"
#include "base/result.h"
#include "storage/database/range_scan.h"
#include "storage/format/segment_keys.h"
#include "storage/format/try_in_parallel.h"
#include "storage/format/value_writer.h"

namespace korvel::storage::cas {
namespace {

constexpr size_t PIECE_BYTES = 1 << 20;
constexpr Section SECTIONS[] = {BASE_SECTION, IMPACT_SECTION, VECTOR_SECTION};

// The base section is always there, and has no byte that says so.
bool is_optional(Section section) { return section.begin != BASE_SECTION.begin; }

}  // namespace

// The record is encoded once for all passes and decoded again only for the verdict: a reader with
// these limits must be able to take it. The pin comes before the snapshot, so the slot is held by
// the time it is read.
Result<BundleSource> BundleSource::open(StorageDb& db, const SegmentRecord& record,
                                        const DecodeLimits& limits, uint64_t kept_lane_bytes_max) {
  KORVEL_TRY(pin, SlotPin::acquire(db.slots(), record.segment));
  BundleSource source(record.segment, std::move(pin));
  region_manifest::encode_segment_record(source.record_, record);
  ManifestReader as_received(source.record_);
  KORVEL_TRY_VOID(region_manifest::decode_segment_record(as_received, limits));

  source.open_scans(db, record);
  KORVEL_TRY_VOID(source.count(limits, kept_lane_bytes_max));
  return source;
}

// All scans come from one transaction, so the lanes fit together even if the store changes
// meanwhile. A channel that the record lacks gets no scan, and has() reads its absence from that.
void BundleSource::open_scans(const StorageDb& db, const SegmentRecord& record) {
  peladb::Txn txn = db.engine().begin_txn(peladb::IsolationLevel::Snapshot);
  const auto open_scan = [&](size_t lane, const peladb::ColumnFamilyRef& family,
                             const std::string& prefix) {
    lanes_[lane].scan.emplace(
        scan_range(txn, family, keys::prefix_range(prefix), peladb::CacheUse::Bypass));
    lanes_[lane].prefix_bytes = prefix.size();
  };
  const keys::SegmentPrefix segment(record.segment);
  for (size_t lane = 0; lane < BASE_LANES; ++lane) {
    open_scan(lane, db.data_cf(BASE_LANE_NAMES[lane]), segment.bytes());
  }
  if (record.impact) {
    // The prefix contains the generation's digest, so other generations of the same segment stay
    // out of the bundle.
    open_scan(IMPACT_LANE, db.cf().t_imp, keys::generation_prefix(segment, record.impact->digest));
  }
  if (record.vector) {
    const std::string prefix = keys::generation_prefix(segment, record.vector->digest);
    open_scan(VECTOR_LANE, db.cf().v_vec, prefix);
    open_scan(VECTOR_CODE_LANE, db.cf().v_code, prefix);
  }
}

Status BundleSource::count(const DecodeLimits& limits, uint64_t kept_lane_bytes_max) {
  // Each task writes to its own element of `lanes_` only, so no lock is needed. The sum is taken
  // after all have finished.
  KORVEL_TRY_VOID(try_in_parallel(BUNDLE_LANES, [&](size_t lane) {
    return count_lane(static_cast<uint8_t>(lane), limits, kept_lane_bytes_max);
  }));
  // Must match stream_payload byte for byte. With the base section alone that is 4 for the
  // record's length, the record, 4 for the entry count and 1 for each of two absence tags: 10
  // bytes plus record and entries.
  payload_bytes_ = sizeof(uint32_t) + record_.size();
  for (const Section section : SECTIONS) {
    if (is_optional(section)) payload_bytes_ += sizeof(uint8_t);
    if (has(section)) payload_bytes_ += sizeof(uint32_t);
    KORVEL_TRY_VOID(check_section_entries(section, entry_count(section), limits));
  }
  for (const Lane& lane : lanes_) payload_bytes_ += lane.packed_bytes;
  return check_object_bytes(FRAME_HEADER_BYTES + payload_bytes_, limits);
}

Status BundleSource::count_lane(uint8_t lane, const DecodeLimits& limits, uint64_t kept_bytes_max) {
  uint64_t entries = 0;
  uint64_t bytes = 0;
  std::optional<LaneEntries> kept(std::in_place);
  KORVEL_TRY_VOID(visit_lane(lane, [&](const LaneEntry& entry) {
    ++entries;
    bytes += ENTRY_OVERHEAD_BYTES + entry.key_suffix.size() + entry.value.size();
    // The size only grows, so a lane dropped here stays dropped. One of exactly the maximum is
    // kept, and so is an empty one, even with a maximum of 0.
    if (bytes > kept_bytes_max) kept.reset();
    if (kept) kept->add(entry.key_suffix, entry.value);
    return check_value_bytes(entry.value.size(), limits);
  }));
  lanes_[lane].entry_count = entries;
  lanes_[lane].packed_bytes = bytes;
  lanes_[lane].kept = std::move(kept);
  return {};
}

uint64_t BundleSource::entry_count(Section section) const {
  uint64_t entries = 0;
  for (uint8_t lane = section.begin; lane < section.end; ++lane) entries += entry_count(lane);
  return entries;
}

Status BundleSource::visit_lane(uint8_t lane, base::FunctionRef<Status(const LaneEntry&)> visit) {
  if (lanes_[lane].kept) {
    for (const LaneEntry entry : *lanes_[lane].kept) KORVEL_TRY_VOID(visit(entry));
    return {};
  }
  if (!lanes_[lane].scan) return {};
  peladb::DbIterator& scan = *lanes_[lane].scan;
  const size_t prefix_bytes = lanes_[lane].prefix_bytes;
  for (scan.seek_to_first(); scan.valid(); scan.next()) {
    KORVEL_TRY_VOID(visit({.key_suffix = scan.key().substr(prefix_bytes), .value = scan.value()}));
  }
  // A scan also stops being valid when a read fails. Without this check a failed lane would pass
  // for a shorter one.
  return check_scan_complete(scan.status());
}

Status BundleSource::stream_payload(Sink sink, std::optional<Observer> observe) {
  std::string piece;
  // The slack is 65,536 bytes. A piece is handed on only after a whole entry, so it can pass 1 MiB
  // by nearly that entry's size.
  piece.reserve(PIECE_BYTES + PIECE_BYTES / 16);
  uint64_t streamed_bytes = 0;
  const auto hand_on = [&] {
    streamed_bytes += piece.size();
    const Status taken = sink(piece);
    piece.clear();
    return taken;
  };

  put_string(piece, record_);
  for (const Section section : SECTIONS) {
    if (is_optional(section)) base::put_u8(piece, has(section) ? 1 : 0);
    if (has(section)) base::put_be32(piece, static_cast<uint32_t>(entry_count(section)));
    for (uint8_t lane = section.begin; lane < section.end; ++lane) {
      KORVEL_TRY_VOID(visit_lane(lane, [&](const LaneEntry& entry) {
        if (observe) (*observe)(lane, entry);
        put_bundle_entry(piece, lane, entry);
        return piece.size() >= PIECE_BYTES ? hand_on() : Status();
      }));
    }
  }
  // Hands on what is left, which may be nothing if the last entry just filled a piece.
  KORVEL_TRY_VOID(hand_on());
  // The sink has taken all the bytes by now, so after this error the caller must discard them.
  if (streamed_bytes == payload_bytes_) return {};
  return corrupt_segment(segment_, "bundle",
                         "the bundle payload changed size between counting it and hashing it");
}

}  // namespace korvel::storage::cas
