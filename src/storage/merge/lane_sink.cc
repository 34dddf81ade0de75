/*
 * Takes the lanes of a merge and either digests them or digests and stores them. HashSink gives
 * each base lane a root hasher and the impacts a generation hasher, and passes over s_pass.
 * WriteSink sends the same entries through a HashSink of its own and into one ingestion for each
 * lane it writes. A lane is opened, then pushed to in key order, and finish comes last; in
 * WriteSink it compares the digests before it completes any ingestion.
 */
#include "storage/merge/lane_sink.h"

#include <utility>

#include <fmt/format.h>

#include "base/assert.h"
#include "base/result.h"
#include "storage/format/segment_keys.h"
#include "storage/format/try_in_parallel.h"
#include "storage/merge/document_plan.h"

namespace korvel::storage::merge_stream {
namespace {

// Holds because the base lanes have the first BASE_LANES numbers of MergedLane, with Pass and
// Impacts after them.
bool is_base(MergedLane lane) { return std::to_underlying(lane) < BASE_LANES; }

}  // namespace

std::string_view to_string(MergedLane lane) {
  if (is_base(lane)) return BASE_LANE_NAMES[std::to_underlying(lane)];
  return lane == MergedLane::Pass ? "s_pass" : "t_imp";
}

Status HashSink::open(MergedLane lane, uint64_t predicted_entries) {
  if (is_base(lane)) {
    roots_[std::to_underlying(lane)].emplace(static_cast<BaseLane>(lane), predicted_entries);
  } else if (lane == MergedLane::Impacts) {
    // The hasher also needs the identity map, which only arrives with the first push, so the count
    // waits here.
    predicted_terms_ = predicted_entries;
  }
  return {};
}

Status HashSink::push(MergedLane lane, const LaneEntries& entries) {
  if (is_base(lane)) {
    std::optional<StreamedLaneRoot>& root = roots_[std::to_underlying(lane)];
    KORVEL_ASSERT(root.has_value(), "a lane is opened before its first entry");
    for (const LaneEntry entry : entries) root->push(entry.key_suffix, entry.value);
  } else if (lane == MergedLane::Impacts) {
    for (const LaneEntry entry : entries) {
      // Only the first entry of the whole lane is the identity map, whatever batch it comes in.
      // Later ones are terms, hashed without the first byte of their suffix, so that suffix must
      // not be empty.
      if (impacts_) {
        impacts_->push(entry.key_suffix.substr(1), entry.value);
      } else {
        impacts_.emplace(entry.value, predicted_terms_);  // the identity map
      }
    }
  }
  return {};
}

Result<MergedDigests> HashSink::finish() {
  MergedDigests digests;
  for (size_t lane = 0; lane < BASE_LANES; ++lane) {
    KORVEL_ASSERT(roots_[lane].has_value(), "a merge emits every base lane");
    KORVEL_TRY_ASSIGN(digests.base_lanes[lane], roots_[lane]->finish());
  }
  KORVEL_ASSERT(impacts_.has_value(), "a merge emits the identity map of its impacts");
  KORVEL_TRY_ASSIGN(digests.impact, impacts_->finish());
  return digests;
}

LaneIngestion::LaneIngestion(peladb::Ingestion ingestion, MergedLane lane, std::string prefix)
    : ingestion_(std::move(ingestion)),
      lane_(lane),
      prefix_bytes_(prefix.size()),
      key_(std::move(prefix)) {}

Status LaneIngestion::push(const LaneEntry& entry) {
  // key_ still holds the last key, so its part after the prefix is the last suffix. After "ab",
  // both "aa" and a second "ab" are refused, while "abc" passes. is_empty_ exempts the first
  // entry, whose suffix may even be empty.
  if (!is_empty_ && entry.key_suffix <= std::string_view(key_).substr(prefix_bytes_)) {
    return merge_refused(fmt::format(
        "lane {} received a non-ascending key suffix; a streamed lane must be emitted in key order",
        to_string(lane_)));
  }
  is_empty_ = false;
  key_.resize(prefix_bytes_);
  key_.append(entry.key_suffix);
  KORVEL_TRY_VOID(ingestion_.put(key_, entry.value));
  return {};
}

WriteSink::WriteSink(StorageDb& db, SegmentRef segment, const MergedDigests& expected,
                     bool skip_base)
    : db_(db), segment_(std::move(segment)), expected_(expected), skip_base_(skip_base) {}

Status WriteSink::open(MergedLane lane, uint64_t predicted_entries) {
  // Comes before the skip, so that lanes which are not written again are still hashed and compared
  // in finish.
  KORVEL_TRY_VOID(hashes_.open(lane, predicted_entries));
  if (skip_base_ && is_base(lane)) return {};
  KORVEL_TRY(ingestion, db_.engine().begin_ingestion(db_.data_cf(to_string(lane))));
  // The keys of the impacts contain their digest, which this pass knows only at its end, so the
  // one from the first pass is used.
  lanes_[std::to_underlying(lane)].emplace(
      std::move(ingestion), lane,
      lane == MergedLane::Impacts ? keys::generation_prefix(segment_, expected_.impact.digest)
                                  : keys::segment_prefix(segment_));
  return {};
}

Status WriteSink::push(MergedLane lane, const LaneEntries& entries) {
  // Empty for a base lane that open has skipped; then hashing is the only task. Otherwise both
  // tasks read the same entries side by side.
  std::optional<LaneIngestion>& ingestion = lanes_[std::to_underlying(lane)];
  return try_in_parallel(ingestion ? 2 : 1, [&](size_t task) -> Status {
    if (task == 0) return hashes_.push(lane, entries);
    for (const LaneEntry entry : entries) KORVEL_TRY_VOID(ingestion->push(entry));
    return {};
  });
}

Status WriteSink::check_digests() {
  const auto differs = [&](MergedLane lane) {
    return std::unexpected(StorageError::MergeNondeterministic{.segment = segment_.to_path_string(),
                                                               .lane = to_string(lane)});
  };
  KORVEL_TRY(written, hashes_.finish());
  // Names the first lane that differs. Base lanes are compared by root alone, the impacts by their
  // whole reference.
  for (size_t lane = 0; lane < BASE_LANES; ++lane) {
    if (written.base_lanes[lane].root != expected_.base_lanes[lane].root) {
      return differs(static_cast<MergedLane>(lane));
    }
  }
  if (written.impact != expected_.impact) return differs(MergedLane::Impacts);
  return {};
}

Status WriteSink::finish() {
  // Has to come first: once the ingestions are finished, entries that differ would already be
  // readable.
  KORVEL_TRY_VOID(check_digests());
  using enum MergedLane;
  std::vector<peladb::Ingestion> ingestions;
  // They become readable one after the other. The last one holds the summary, without which readers
  // find no segment.
  for (const MergedLane lane :
       {Pass, Impacts, Documents, Postings, Positions, Structures, FieldBitmaps, Statistics}) {
    // With skip_base_ only s_pass and t_imp have an ingestion here.
    std::optional<LaneIngestion>& ingestion = lanes_[std::to_underlying(lane)];
    if (ingestion) ingestions.push_back(std::move(*ingestion).release());
  }
  KORVEL_TRY_VOID(peladb::Ingestion::finish_all(ingestions));
  return {};
}

}  // namespace korvel::storage::merge_stream
