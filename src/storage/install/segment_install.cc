#include "storage/install/segment_install.h"

#include <array>
#include <functional>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/fork_join.h"
#include "base/result.h"
#include "peladb/ingestion.h"
#include "storage/database/segment_markers.h"
#include "storage/format/lane_root.h"
#include "storage/format/metadata_keys.h"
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

// Without it, one installation could take the half-written lanes of another for leftovers and purge
// them while the other declares the segment complete.
std::mutex& slot_mutex(const SegmentRef& segment) {
  static std::array<std::mutex, 256> mutexes;
  return mutexes[std::hash<SegmentRef>{}(segment) % mutexes.size()];
}

class Installation {
 public:
  Installation(StorageDb& db, SegmentRef segment, const PreparedBase& base)
      : db_(db), segment_(std::move(segment)), base_(base) {}

  Result<MaterializeOutcome> run(const MaterializeOptions& options) {
    KORVEL_TRY(installed, writer::read_base_descriptor(db_, segment_));
    if (installed) {
      if (installed->digest == base_.descriptor.digest) return outcome(*installed);
      return slot_collision(segment_, base_.descriptor.digest, installed->digest);
    }

    MaterializeOutcome result = outcome(base_.descriptor);
    KORVEL_TRY(lanes_are_complete, inspect_slot(result));
    // Readers find the segment as soon as its lanes are written, also when the process ends there.
    // So the marker comes before documents without texts, and goes after those with theirs.
    if (options.text_elided) KORVEL_TRY_VOID(writer::write_text_elided_marker(db_, segment_));
    // Nothing tells whether the records derived from complete lanes were written as well.
    KORVEL_TRY_VOID(write_entries(!lanes_are_complete));
    if (!lanes_are_complete && options.verify) KORVEL_TRY_VOID(verify(result));
    if (!options.text_elided) KORVEL_TRY_VOID(remove_old_marker());

    // A reader that outlived an earlier segment in this slot may have cached that terms are absent.
    db_.evict_segment(segment_);
    KORVEL_TRY_VOID(writer::write_base_descriptor(db_, segment_, base_.descriptor));
    // Queries on other threads are sent to the segment next, and another installation looks at it.
    db_.await_visible_commits();
    return result;
  }

 private:
  MaterializeOutcome outcome(const BaseDescriptor& descriptor) const {
    return {.record = {.segment = segment_,
                       .base_digest = descriptor.digest,
                       .format_version = descriptor.format_version,
                       .analyzer_version = descriptor.analyzer_version,
                       .doc_count = descriptor.doc_count,
                       .lane_roots = descriptor.lane_roots}};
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
      return refuse_occupant();
    }
    if (entry_count == 0) return false;
    if (complete) {
      result.keys_written = entry_count;
      result.value_bytes = value_bytes;
      return true;
    }
    KORVEL_TRY(is_listed, writer::slot_in_region_manifests(db_, segment_));
    if (is_listed) {
      return corrupt_segment(segment_, "base", "manifest-referenced slot holds an incomplete base");
    }
    KORVEL_TRY_VOID(purge_slot_lanes(db_, segment_));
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

  // All lanes get to the disk together.
  Status write_entries(bool with_base_lanes) {
    const ColumnFamilies& cf = db_.cf();
    std::vector<std::pair<peladb::ColumnFamilyRef, const LaneEntries*>> lanes = {
        {cf.s_pass, &base_.pass_entries}};
    if (with_base_lanes) {
      lanes.insert(lanes.end(), {{cf.d_doc, &base_.lane(BaseLane::Documents)},
                                 {cf.t_post, &base_.lane(BaseLane::Postings)},
                                 {cf.t_pos, &base_.lane(BaseLane::Positions)},
                                 {cf.s_struct, &base_.lane(BaseLane::Structures)},
                                 {cf.f_bit, &base_.lane(BaseLane::FieldBitmaps)},
                                 // They become readable one after the other. The last one holds the
                                 // summary, without which readers find no segment.
                                 {cf.t_stat, &base_.lane(BaseLane::Statistics)}});
    }

    std::vector<peladb::Ingestion> ingestions;
    for (const auto& [family, entries] : lanes) {
      KORVEL_TRY(ingestion, db_.engine().begin_ingestion(family));
      ingestions.push_back(std::move(ingestion));
    }
    std::vector<Status> written(lanes.size());
    base::parallel_for(lanes.size(),
                       [&](size_t i) { written[i] = ingest(ingestions[i], *lanes[i].second); });
    for (const Status& status : written) KORVEL_TRY_VOID(status);
    KORVEL_TRY_VOID(peladb::Ingestion::finish_all(ingestions));
    return {};
  }

  Status ingest(peladb::Ingestion& ingestion, const LaneEntries& entries) const {
    std::string key = keys::segment_prefix(segment_);
    const size_t prefix_bytes = key.size();
    for (const LaneEntry entry : entries) {
      key.resize(prefix_bytes);
      key.append(entry.key_suffix);
      KORVEL_TRY_VOID(ingestion.put(key, entry.value));
    }
    return {};
  }

  // A segment that was purged from this slot may have left its marker.
  Status remove_old_marker() {
    KORVEL_TRY(is_marked, writer::read_text_elided_marker(db_, segment_));
    return is_marked ? writer::remove_text_elided_marker(db_, segment_) : Status();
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
  const SegmentRef segment_;
  const PreparedBase& base_;
};

}  // namespace

Result<MaterializeOutcome> materialize_base(StorageDb& db, std::string_view namespace_name,
                                            uint64_t cluster_key, const PreparedBase& base,
                                            const MaterializeOptions& options) {
  SegmentRef segment{.namespace_name = std::string(namespace_name),
                     .cluster_key = cluster_key,
                     .segment = base.descriptor.slot()};
  const std::lock_guard lock(slot_mutex(segment));
  return Installation(db, std::move(segment), base).run(options);
}

}  // namespace korvel::storage
