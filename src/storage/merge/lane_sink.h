// Where the entries of a streaming merge go: the first pass hashes them, the second writes them.
//
// Threads: different lanes may be pushed to at once; everything else belongs to one thread.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "peladb/ingestion.h"
#include "storage/channel/generation_digest.h"
#include "storage/database/storage_db.h"
#include "storage/format/lane_entry.h"
#include "storage/format/lane_root.h"

namespace korvel::storage::merge_stream {

// The base lanes have their numbers of BaseLane.
enum class MergedLane : uint8_t {
  Documents,
  Postings,
  Positions,
  Statistics,
  Structures,
  FieldBitmaps,
  Pass,
  Impacts,
};
inline constexpr size_t MERGED_LANES = 8;

// The lane's column family.
std::string_view to_string(MergedLane lane);

class LaneSink {
 public:
  virtual ~LaneSink() = default;

  // Once a lane, before its entries. The prediction leaves out the identity map of the impacts, and
  // is not needed for s_pass.
  virtual Status open(MergedLane lane, uint64_t predicted_entries) = 0;
  // The next entries of the lane, in the order of their keys.
  virtual Status push(MergedLane lane, const LaneEntries& entries) = 0;
};

struct MergedDigests {
  std::array<StreamedLaneRoot::Digests, BASE_LANES> base_lanes;
  ChannelRef impact;
};

// Stores nothing. Large, as its hashers are.
class HashSink final : public LaneSink {
 public:
  Status open(MergedLane lane, uint64_t predicted_entries) override;
  Status push(MergedLane lane, const LaneEntries& entries) override;

  // The last call. MergeRefused when a lane got another number of entries than was predicted.
  Result<MergedDigests> finish();

 private:
  std::array<std::optional<StreamedLaneRoot>, BASE_LANES> roots_;
  uint64_t predicted_terms_ = 0;
  std::optional<channels::ImpactGenerationHasher> impacts_;
};

// One lane on its way into new tables. Nothing of it is visible, or left behind, unless its
// ingestion is finished.
class LaneIngestion {
 public:
  LaneIngestion(peladb::Ingestion ingestion, MergedLane lane, std::string prefix);

  Status push(const LaneEntry& entry);

  peladb::Ingestion release() && { return std::move(ingestion_); }

 private:
  peladb::Ingestion ingestion_;
  MergedLane lane_;
  size_t prefix_bytes_;
  std::string key_;  // of the last entry
  bool is_empty_ = true;
};

// Writes the lanes into the slot that the first pass has named, and hashes them again.
class WriteSink final : public LaneSink {
 public:
  // `expected` are the digests of the first pass. With `skip_base` the slot has the base lanes.
  WriteSink(StorageDb& db, SegmentRef segment, const MergedDigests& expected, bool skip_base);

  Status open(MergedLane lane, uint64_t predicted_entries) override;
  Status push(MergedLane lane, const LaneEntries& entries) override;

  // The last call: makes all lanes durable and readable, or none. MergeNondeterministic when they
  // are not those of the first pass.
  Status finish();

 private:
  Status check_digests();

  StorageDb& db_;
  const SegmentRef segment_;
  const MergedDigests expected_;
  const bool skip_base_;
  HashSink hashes_;
  std::array<std::optional<LaneIngestion>, MERGED_LANES> lanes_;
};

}  // namespace korvel::storage::merge_stream
