#include "storage/bundle/bundle_install.h"

#include <algorithm>
#include <array>
#include <optional>
#include <span>
#include <tuple>
#include <utility>

#include "base/fork_join.h"
#include "base/log.h"
#include "base/result.h"
#include "storage/bundle/bundle_format.h"
#include "storage/bundle/bundle_mapping.h"
#include "storage/bundle/bundle_proof.h"
#include "storage/bundle/damaged_tables.h"
#include "storage/bundle/derived_pass_lane.h"
#include "storage/bundle/text_object.h"
#include "storage/database/segment_markers.h"
#include "storage/format/document_value.h"
#include "storage/format/lane_root.h"
#include "storage/gc/segment_purge.h"
#include "storage/install/segment_install.h"
#include "storage/read/segment_base.h"
#include "storage/validate/segment_validation.h"

namespace korvel::storage::cas {
namespace {

// A tier may hold what it reads a few times.
constexpr size_t FETCHED_PIECE_BYTES = 64 << 20;

// All that is written of a segment.
struct UnpackedSegment {
  PreparedBase base;
  BundleChannels channels;
  std::optional<TextIndex> text_index;  // of the texts that `base` lacks
};

Status unpack_and_prove(const ParsedBundle& bundle, bool uses_up, UnpackedSegment& segment) {
  std::array<base::ContentDigest, BASE_LANES> roots;
  Status channels_proved;
  base::parallel_for(BASE_LANES + 1, [&](size_t task) {
    if (task < BASE_LANES) {
      segment.base.lanes[task] = bundle.lanes[task].unpack(uses_up);
      roots[task] = lane_root(static_cast<BaseLane>(task), segment.base.lanes[task]);
      return;
    }
    for (size_t lane = BASE_LANES; lane < BUNDLE_LANES; ++lane) {
      segment.channels.entries(lane) = bundle.lanes[lane].unpack(uses_up);
    }
    channels_proved = prove_channels(bundle.record, segment.channels);
  });
  KORVEL_TRY_ASSIGN(segment.base.descriptor, prove_base(bundle.record, roots));
  KORVEL_TRY_VOID(channels_proved);
  return prove_slot(bundle.record);
}

// The bundle does not carry the index of its text object, so the texts are compressed once more,
// only to learn where their frames lie.
Result<TextIndex> elide_texts(LaneEntries& documents, uint32_t format_version) {
  TextObjectWriter texts([](std::string_view) { return peladb::Status(); });
  LaneEntries elided;
  for (const LaneEntry entry : documents) {
    KORVEL_TRY(document, decode_document_view(entry.value, format_version));
    KORVEL_TRY_VOID(texts.push_document(document.text));
    elided.buffer().append(entry.key_suffix);
    elided.end_key();
    put_document_without_text(elided.buffer(), entry.value, document);
    elided.end_value();
  }
  documents = std::move(elided);
  return texts.finish();
}

Result<UnpackedSegment> unpack(const ParsedBundle& bundle, bool uses_up, bool text_elided) {
  UnpackedSegment segment;
  KORVEL_TRY_VOID(unpack_and_prove(bundle, uses_up, segment));
  PreparedBase& base = segment.base;
  const uint32_t format_version = bundle.record.format_version;
  if (text_elided) {
    LaneEntries& documents = base.lanes[std::to_underlying(BaseLane::Documents)];
    KORVEL_TRY_ASSIGN(segment.text_index, elide_texts(documents, format_version));
  }
  KORVEL_TRY_ASSIGN(
      base.pass_entries,
      derive_pass_lane(base.lane(BaseLane::Structures), base.lane(BaseLane::Documents),
                       base.lane(BaseLane::Postings), format_version));
  return segment;
}

Result<MaterializeOutcome> store(StorageDb& db, const SegmentRecord& record,
                                 const UnpackedSegment& segment) {
  return materialize_base(
      db, record.segment.namespace_name, record.segment.cluster_key, segment.base,
      {.text_elided = segment.text_index.has_value(),
       .text_index = segment.text_index ? &*segment.text_index : nullptr,
       .repairs_listed_slot = true,
       .generations = {.impact = record.impact ? &segment.channels.impact : nullptr,
                       .vector = record.vector ? &segment.channels.vector : nullptr}});
}

// Validation does not read s_pass, without which no query can use a copy that was found here.
Status check_loadable(StorageDb& db, const SegmentRecord& record, bool text_elided) {
  KORVEL_TRY_VOID(SegmentBase::load(db, record.segment));
  if (!text_elided) return {};
  KORVEL_TRY(text_index, textobj::read_text_object_index(db, record.segment));
  if (text_index && text_index->doc_count() == record.doc_count) return {};
  return corrupt_segment(record.segment, "s_pass",
                         "a text-elided segment lacks the index of its text object");
}

// The slot's marker gives the level: a copy that was here before may have been installed under
// another setting.
Result<validate::SegmentValidation> check_copy(StorageDb& db, const SegmentRecord& record,
                                               bool was_here) {
  using validate::ValidationLevel;
  KORVEL_TRY(text_elided, writer::read_text_elided_marker(db, record.segment));
  KORVEL_TRY(validation,
             validate::validate_segment_record(
                 db, record, text_elided ? ValidationLevel::TextElided : ValidationLevel::Full));
  if (was_here) KORVEL_TRY_VOID(check_loadable(db, record, text_elided));
  return validation;
}

// Once a bundle is proved, Corrupt comes only from what this node could not read: scans that broke
// off and damaged manifests.
bool is_node_failure(const StorageError& error) {
  return error.is<StorageError::Pela>() || error.is<StorageError::Corrupt>();
}

Result<InstallSummary> install(StorageDb& db, const SegmentRecord& record,
                               const base::ContentDigest& digest, const UnpackedSegment& segment) {
  for (bool is_last_try = false;; is_last_try = true) {
    KORVEL_TRY(stored, store(db, record, segment));
    // The mapping says that the segment is here: no eviction may come between the check and it.
    KORVEL_TRY(acquired, SlotPin::acquire(db.slots(), record.segment));
    std::optional<SlotPin> pin(std::move(acquired));
    const auto checked = check_copy(db, record, stored.replayed);
    if (checked) {
      KORVEL_TRY_VOID(write_bundle_mapping(db, record.segment, digest));
      return InstallSummary{.record = record,
                            .keys = stored.keys_written + checked->records,
                            .value_bytes = stored.value_bytes + checked->bytes};
    }
    pin.reset();
    // A copy that could not be read may well be good.
    if (is_node_failure(checked.error())) return std::unexpected(checked.error());
    // Left there, its descriptor would make every later installation a replay.
    const Status purged = gc::purge_segment(db, record.segment);
    if (stored.replayed && !is_last_try) {
      KORVEL_TRY_VOID(purged);
      continue;
    }
    if (!purged) {
      base::log_warn("storage", "the damaged copy of segment {} could not be removed: {}",
                     record.segment.to_path_string(), purged.error().message());
    }
    return std::unexpected(checked.error());
  }
}

// An installation ends at the first table that is damaged, and there may be another. Whoever comes
// across it at the same time keeps this one out while he drops it, so that counts as well.
Result<InstallSummary> install_past_damage(StorageDb& db, const SegmentRecord& record,
                                           const base::ContentDigest& digest,
                                           const UnpackedSegment& segment) {
  while (true) {
    const uint64_t dropped_before = db.dropped_tables();
    auto installed = install(db, record, digest, segment);
    if (installed) return installed;
    std::ignore = drop_damaged_tables(db);  // where it can't, the first error says more
    if (db.dropped_tables() == dropped_before) return installed;
  }
}

Result<InstallSummary> hydrate(StorageDb& db, const SegmentRecord& expected,
                               const base::ContentDigest& digest, std::string_view bytes,
                               bool uses_up, const DecodeLimits& limits, bool text_elided) {
  if (is_legacy(expected)) {
    return corrupt_bundle(expected,
                          "legacy (v1) records hydrate via the v1 document path, not bundles");
  }
  KORVEL_TRY(bundle, parse_bundle(bytes, digest, limits));
  if (bundle.record != expected) {
    return corrupt_bundle(expected, "bundle's embedded record differs from the expected record");
  }
  KORVEL_TRY(segment, unpack(bundle, uses_up, text_elided));
  auto installed = install_past_damage(db, expected, digest, segment);
  const auto* unreadable = installed ? nullptr : installed.error().as<StorageError::Corrupt>();
  // As an engine error, or the caller would blame the sender of the bundle.
  if (unreadable != nullptr) return std::unexpected(peladb::DbError::io(unreadable->what));
  return installed;
}

}  // namespace

Result<std::string> fetch_bundle_bytes(peladb::TierStorage& tier, const base::ContentDigest& digest,
                                       const DecodeLimits& limits) {
  KORVEL_TRY(object, tier.open(bundle_object_path(digest)));
  KORVEL_TRY(length, object->len());
  KORVEL_TRY_VOID(check_object_bytes(length, limits));
  std::string bytes(length, '\0');
  for (uint64_t at = 0; at < length; at += FETCHED_PIECE_BYTES) {
    const std::span<char> rest = std::span(bytes).subspan(at);
    KORVEL_TRY_VOID(
        object->read_exact_at(rest.first(std::min(FETCHED_PIECE_BYTES, rest.size())), at));
  }
  return bytes;
}

Result<InstallSummary> hydrate_bundle(StorageDb& db, const SegmentRecord& expected,
                                      const base::ContentDigest& digest, std::string_view bytes,
                                      const DecodeLimits& limits, bool text_elided) {
  return hydrate(db, expected, digest, bytes, /*uses_up=*/false, limits, text_elided);
}

Result<InstallSummary> hydrate_bundle(StorageDb& db, const SegmentRecord& expected,
                                      const base::ContentDigest& digest, std::string&& bytes,
                                      const DecodeLimits& limits, bool text_elided) {
  return hydrate(db, expected, digest, bytes, /*uses_up=*/true, limits, text_elided);
}

}  // namespace korvel::storage::cas
