#include "storage/install/segment_install.h"

#include <string>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "storage/database/quarantine.h"
#include "storage/database/range_replacement.h"
#include "storage/database/segment_markers.h"
#include "storage/format/lane_root.h"
#include "storage/format/segment_content.h"
#include "storage/format/segment_keys.h"
#include "storage/install/slot_lanes.h"
#include "storage/read/segment_reader.h"

namespace korvel::storage {
namespace {

std::unexpected<StorageError> slot_collision(const SegmentRef& segment,
                                             const base::ContentDigest& expected,
                                             const base::ContentDigest& found) {
  return std::unexpected<StorageError>(
      StorageError::SegmentSlotCollision{.namespace_name = segment.namespace_name,
                                         .cluster_key = segment.cluster_key,
                                         .slot = segment.segment,
                                         .expected = expected,
                                         .found = found});
}

class Installation {
 public:
  Installation(StorageDb& db, const SlotLock& slot, const PreparedBase& base,
               const MaterializeOptions& options)
      : db_(db), slot_(slot), segment_(slot.segment()), base_(base), options_(options) {}

  Result<MaterializeOutcome> run() {
    MaterializeOutcome result{.record = segment_record_of(segment_, base_.descriptor)};
    const auto [impact, vector] = options_.generations;
    if (impact != nullptr) result.record.impact = impact->ref;
    if (vector != nullptr) result.record.vector = vector->ref;
    KORVEL_TRY_ASSIGN(result.replayed, begin_installation(db_, slot_, base_.descriptor.digest));
    KORVEL_TRY_VOID(result.replayed ? replay() : install(result));
    return result;
  }

 private:
  Status install(MaterializeOutcome& result) {
    KORVEL_TRY(lanes_are_complete, inspect_slot(result));
    // Readers find the segment as soon as its lanes are written, also when the process ends there.
    // So the marker comes before documents without texts, and goes after those with theirs.
    if (options_.text_elided) KORVEL_TRY_VOID(writer::write_text_elided_marker(db_, segment_));
    // Nothing tells whether the records derived from complete lanes were written as well.
    KORVEL_TRY_VOID(write_entries(!lanes_are_complete));
    if (!lanes_are_complete && options_.verify) KORVEL_TRY_VOID(verify(result));
    KORVEL_TRY_VOID(complete_installation(db_, slot_, base_.descriptor, options_.text_elided));
    return {};
  }

  // The base is there, but its generations or its text index may be missing or damaged.
  Status replay() {
    KORVEL_TRY(generations, channels::plan_generation_writes(db_, slot_, options_.generations));
    KORVEL_TRY_VOID(replace_ranges(db_, generations));
    if (options_.text_index != nullptr) {
      KORVEL_TRY(is_elided, writer::read_text_elided_marker(db_, segment_));
      if (is_elided && textobj::read_text_object_index(db_, segment_).value_or(std::nullopt) !=
                           *options_.text_index) {
        KORVEL_TRY_VOID(writer::write_text_object_index(db_, slot_, *options_.text_index));
      }
    }
    db_.await_visible_commits();
    return {};
  }

  // Whether the base lanes are there already. If not, writing them leaves nothing else in the slot.
  Result<bool> inspect_slot(MaterializeOutcome& result) {
    uint64_t entry_count = 0;
    uint64_t value_bytes = 0;
    bool complete = true;
    bool same_documents = true;
    for (size_t i = 0; i < BASE_LANES; ++i) {
      const auto id = static_cast<BaseLane>(i);
      KORVEL_TRY(lane, compare_lane(db_, segment_, id, base_.lanes[i]));
      if (!lane.contained) {
        if (id != BaseLane::Documents) return refuse_occupant();
        same_documents = false;
        continue;
      }
      entry_count += lane.entry_count;
      value_bytes += lane.value_bytes;
      complete &= lane.complete;
    }
    if (!same_documents) {
      // With all else equal, an interrupted installation kept the texts that now stay in the
      // bucket, or the other way round. The documents are written over.
      if (complete) return false;
      // The same of a copy that has lost a damaged table, which only a bundle can make good.
      if (!options_.repairs_listed_slot) return refuse_occupant();
    }
    if (entry_count == 0) return false;
    if (complete) {
      result.keys_written = entry_count;
      result.value_bytes = value_bytes;
      return true;
    }
    KORVEL_TRY(is_listed, writer::slot_in_region_manifests(db_, segment_));
    if (is_listed && !options_.repairs_listed_slot) {
      return corrupt_segment(segment_, "base", "manifest-referenced slot holds an incomplete base");
    }
    KORVEL_TRY_VOID(purge_slot_lanes(db_, slot_));
    return false;
  }

  // Segments of the first format have no descriptor; their content names the slot by itself.
  std::unexpected<StorageError> refuse_occupant() {
    if (const auto content = occupant_content(); content) {
      if (base::load_be64(content->view().data()) == segment_.segment) {
        return slot_collision(segment_, base_.descriptor.digest, *content);
      }
    }
    return corrupt_segment(segment_, "base",
                           "occupied slot is neither a v2 replay nor a self-consistent v1 segment");
  }

  Result<base::ContentDigest> occupant_content() {
    KORVEL_TRY(reader, SegmentReader::open(db_, segment_));
    KORVEL_TRY(content, reader->rebuild_index_segment());
    content.analyzer_version = reader->analyzer_version();
    return segment_content_digest(content);
  }

  // Everything gets to the disk together.
  Status write_entries(bool with_base_lanes) {
    KORVEL_TRY(ranges, channels::plan_generation_writes(db_, slot_, options_.generations));
    const std::string prefix = keys::segment_prefix(segment_);
    LaneEntries text_index;
    if (options_.text_index != nullptr) {
      text_index.add({&keys::tag::TEXT_INDEX, 1}, textobj::encode_text_index(*options_.text_index));
    }
    ranges.push_back({db_.cf().s_pass, prefix, {&base_.pass_entries, &text_index}});
    if (with_base_lanes) {
      using enum BaseLane;
      // They become readable one after the other. The last one holds the summary, without which
      // readers find no segment.
      for (const BaseLane lane :
           {Documents, Postings, Positions, Structures, FieldBitmaps, Statistics}) {
        ranges.push_back({db_.data_cf(to_string(lane)), prefix, {&base_.lane(lane)}});
      }
    }
    return replace_ranges(db_, ranges);
  }

  Status verify(MaterializeOutcome& result) {
    for (size_t i = 0; i < BASE_LANES; ++i) {
      const auto lane = static_cast<BaseLane>(i);
      KORVEL_TRY(stored, read_back_lane(db_, segment_, lane));
      if (stored.entry_count != base_.lanes[i].size()) {
        return corrupt_segment(segment_, to_string(lane),
                               "materialized key count differs from the prepared lane");
      }
      if (stored.read_back_digest != read_back_digest(lane, base_.lanes[i])) {
        return corrupt_segment(segment_, to_string(lane),
                               "materialized lane root differs from the prepared root");
      }
      result.keys_written += stored.entry_count;
      result.value_bytes += stored.value_bytes;
    }
    return {};
  }

  StorageDb& db_;
  const SlotLock& slot_;
  const SegmentRef& segment_;
  const PreparedBase& base_;
  const MaterializeOptions& options_;
};

}  // namespace

Result<MaterializeOutcome> materialize_base(StorageDb& db, std::string_view namespace_name,
                                            uint64_t cluster_key, const PreparedBase& base,
                                            const MaterializeOptions& options) {
  // Without the lock, one installation could take the half-written lanes of another for leftovers
  // and purge them while the other declares the segment complete.
  const SlotLock slot(db.slots(), {.namespace_name = std::string(namespace_name),
                                   .cluster_key = cluster_key,
                                   .segment = base.descriptor.slot()});
  return Installation(db, slot, base, options).run();
}

Result<bool> begin_installation(StorageDb& db, const SlotLock& slot,
                                const base::ContentDigest& digest) {
  KORVEL_TRY(installed, writer::read_base_descriptor(db, slot.segment()));
  if (installed && installed->digest != digest) {
    return slot_collision(slot.segment(), digest, installed->digest);
  }
  KORVEL_TRY_VOID(gc::release_from_quarantine(db, {.slot = slot.segment()}));
  return installed.has_value();
}

Result<SegmentRecord> complete_installation(StorageDb& db, const SlotLock& slot,
                                            const BaseDescriptor& descriptor, bool text_elided) {
  const SegmentRef& segment = slot.segment();
  // A purge of this slot may have ended before it came to the marker.
  if (!text_elided) KORVEL_TRY_VOID(remove_old_text_marker(db, segment));
  // A reader that looked at leftovers in this slot may have cached that terms are absent.
  db.evict_segment(segment);
  KORVEL_TRY_VOID(writer::write_base_descriptor(db, segment, descriptor));
  // Queries on other threads are sent to the segment next, and another installation looks at it.
  db.await_visible_commits();
  return segment_record_of(segment, descriptor);
}

SegmentRecord segment_record_of(const SegmentRef& segment, const BaseDescriptor& descriptor) {
  return {.segment = segment,
          .base_digest = descriptor.digest,
          .format_version = descriptor.format_version,
          .analyzer_version = descriptor.analyzer_version,
          .doc_count = descriptor.doc_count,
          .lane_roots = descriptor.lane_roots};
}

BaseDescriptor descriptor_of(const SegmentRecord& record) {
  return {.digest = record.base_digest,
          .format_version = record.format_version,
          .analyzer_version = record.analyzer_version,
          .doc_count = record.doc_count,
          .lane_roots = record.lane_roots};
}

}  // namespace korvel::storage
