/*
 * Takes a stored segment out of the store, either as objects on the tier or as bytes in memory.
 * Both ways read through a BundleSource, which replays one snapshot of the slot. encode_bundle
 * streams the payload once to check it against the record and to hash it, and only then writes
 * objects, because their paths are made from that hash. serve_bundle proves nothing: it collects
 * the frame and hashes the payload it got, which leaves the comparison to its caller.
 */
#include "storage/bundle/bundle_publish.h"

#include <array>
#include <deque>
#include <memory>

#include "base/hash.h"
#include "base/result.h"
#include "storage/bundle/bundle_mapping.h"
#include "storage/bundle/bundle_proof.h"
#include "storage/bundle/bundle_source.h"
#include "storage/bundle/text_object.h"
#include "storage/database/segment_markers.h"
#include "storage/format/document_value.h"
#include "storage/format/lane_root.h"

namespace korvel::storage::cas {
namespace {

// Publishing passes over each lane three times. Those of a seal are read once and kept; those of a
// large merge are read again, so that memory does not grow with them.
constexpr uint64_t KEPT_LANE_BYTES_MAX = 32 << 20;

// Runs before any lane is scanned, so a copy that can't be published costs one marker read at
// most. A text-elided copy gets its own reason here instead of a digest mismatch later.
Status check_publishable(const StorageDb& db, const SegmentRecord& record) {
  if (is_legacy(record)) {
    return corrupt_bundle(
        record, "legacy (v1) records are backed up via the v1 document path, not bundles");
  }
  KORVEL_TRY_VOID(prove_slot(record));
  KORVEL_TRY(text_elided, writer::read_text_elided_marker(db, record.segment));
  if (!text_elided) return {};
  return corrupt_bundle(
      record, "this store's copy is text-elided (QX-145): it cannot publish the segment's text");
}

// The bundle's name, if its content is what the record says.
Result<base::ContentDigest> prove_and_name(BundleSource& source, const SegmentRecord& record) {
  // A deque, because emplace_back leaves the hashers already built where they are. Each one is
  // told its lane's entry count in advance, from the pass that open() made.
  std::deque<LaneRootHasher> base_lanes;
  for (uint8_t lane = 0; lane < BASE_LANES; ++lane) {
    base_lanes.emplace_back(static_cast<BaseLane>(lane), source.entry_count(lane));
  }
  BundleChannels sections;
  // Base lanes go straight into their root hashers. Entries of the impact and vector lanes are
  // gathered, since prove_channels wants them together.
  const auto observe = [&](uint8_t lane, const LaneEntry& entry) {
    if (lane < BASE_LANES) {
      base_lanes[lane].push(entry.key_suffix, entry.value);
    } else {
      sections.entries(lane).add(entry.key_suffix, entry.value);
    }
  };
  base::Blake3 name;
  name.update(BUNDLE_DOMAIN);
  const auto hash = [&](std::string_view bytes) {
    name.update(bytes);
    return Status();
  };
  // One pass feeds both the name and the proofs, so the name belongs to the very entries that were
  // proven. The frame header is not hashed.
  KORVEL_TRY_VOID(source.stream_payload(hash, observe));

  KORVEL_TRY_VOID(prove_channels(record, sections));
  std::array<base::ContentDigest, BASE_LANES> roots;
  for (size_t lane = 0; lane < BASE_LANES; ++lane) {
    KORVEL_TRY_ASSIGN(roots[lane], base_lanes[lane].finish());
  }
  KORVEL_TRY_VOID(prove_base(record, roots));
  return name.finish();
}

// Returns the object's size.
Result<uint64_t> publish_text_object(peladb::TierStorage& tier, BundleSource& source,
                                     const SegmentRecord& record,
                                     const base::ContentDigest& digest) {
  constexpr auto DOCUMENTS = static_cast<uint8_t>(BaseLane::Documents);
  // Compared before create(), so that a mismatch leaves no text object behind.
  if (source.entry_count(DOCUMENTS) != record.doc_count) {
    return corrupt_bundle(record,
                          "the text object holds a different document count from the record");
  }
  KORVEL_TRY(object, tier.create(text_object_path(digest)));
  TextObjectWriter texts([&](std::string_view bytes) { return object->write_all(bytes); });
  KORVEL_TRY_VOID(source.visit_lane(DOCUMENTS, [&](const LaneEntry& entry) -> Status {
    KORVEL_TRY(document, decode_document_view(entry.value, record.format_version));
    return texts.push_document(document.text);
  }));
  // finish() has to come before sync(), so that anything the writer still hands on is part of what
  // is synced.
  KORVEL_TRY_VOID(texts.finish());
  KORVEL_TRY_VOID(object->sync());
  return texts.bytes_written();
}

Status publish_bundle_object(peladb::TierStorage& tier, BundleSource& source,
                             const base::ContentDigest& digest) {
  KORVEL_TRY(object, tier.create(bundle_object_path(digest)));
  // The full length is known from counting, before the first byte is written; the header needs it
  // as well.
  object->expect(FRAME_HEADER_BYTES + source.payload_bytes());
  const auto write = [&](std::string_view bytes) -> Status {
    const peladb::Status written = object->write_all(bytes);
    if (written) return {};
    return std::unexpected(StorageError::Corrupt{"cas write: " + written.error().to_string()});
  };
  std::string header;
  put_frame_header(header, source.payload_bytes());
  KORVEL_TRY_VOID(write(header));
  KORVEL_TRY_VOID(source.stream_payload(write));
  KORVEL_TRY_VOID(object->sync());
  return {};
}

}  // namespace

// The mapping comes last, so it exists only if both objects were written. If the bundle fails
// after the text object, a retry computes the same digest and writes to the same paths.
Result<PublishedBundle> encode_bundle(peladb::TierStorage& tier, StorageDb& db,
                                      const SegmentRecord& record, const DecodeLimits& limits) {
  KORVEL_TRY_VOID(check_publishable(db, record));
  KORVEL_TRY(source, BundleSource::open(db, record, limits, KEPT_LANE_BYTES_MAX));
  KORVEL_TRY(digest, prove_and_name(source, record));
  KORVEL_TRY(text_bytes, publish_text_object(tier, source, record, digest));
  KORVEL_TRY_VOID(publish_bundle_object(tier, source, digest));
  KORVEL_TRY_VOID(write_bundle_mapping(db, record.segment, digest));
  return PublishedBundle{.record = record,
                         .digest = digest,
                         .bytes_written = FRAME_HEADER_BYTES + source.payload_bytes() + text_bytes};
}

Result<ServedBundle> serve_bundle(StorageDb& db, const SegmentRecord& record,
                                  const DecodeLimits& limits) {
  if (is_legacy(record)) {
    return corrupt_bundle(record, "legacy (v1) records have no bundle to serve");
  }
  // No lane with entries is kept in memory here: each is scanned once to count and once to copy,
  // and then lives in `served.bytes` only.
  KORVEL_TRY(source, BundleSource::open(db, record, limits));
  ServedBundle served;
  served.bytes.reserve(FRAME_HEADER_BYTES + source.payload_bytes());
  put_frame_header(served.bytes, source.payload_bytes());
  KORVEL_TRY_VOID(source.stream_payload([&](std::string_view bytes) {
    served.bytes.append(bytes);
    return Status();
  }));
  served.digest = bundle_digest(std::string_view(served.bytes).substr(FRAME_HEADER_BYTES));
  return served;
}

}  // namespace korvel::storage::cas
