// For tests that compare whole segments: all that a slot holds, and samples of other kinds.
#pragma once

#include <map>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/hash.h"
#include "storage/database/range_scan.h"
#include "storage/format/digest_input.h"
#include "storage/format/lane_root.h"
#include "storage/lanes/base_lanes.h"
#include "storage/lanes/prepared_base.h"
#include "storage/seal/segment_seal.h"

namespace korvel::storage {

// By data family, for those that hold anything: the number of entries and a digest of them, without
// the slot's prefix.
using SlotContents = std::map<std::string_view, std::string>;

inline SlotContents slot_contents(const StorageDb& db, const SegmentRef& segment) {
  const keys::Range range = keys::segment_range(segment);
  SlotContents contents;
  for (const std::string_view family : DATA_CFS) {
    base::Blake3 hash;
    size_t count = 0;
    peladb::DbIterator scan = scan_range(db, db.data_cf(family), range);
    for (; scan.valid(); scan.next(), ++count) {
      hash_sized(hash, scan.key().substr(range.start.size()));
      hash_sized(hash, scan.value());
    }
    EXPECT_FALSE(scan.status());
    if (count > 0) contents[family] = fmt::format("{} entries, {}", count, hash.finish().to_hex());
  }
  return contents;
}

inline constexpr uint32_t SAMPLE_DIMENSION = 8;

// One for each document, to be stored with an index.
inline SegmentVectors indexed_sample_vectors(const index::IndexSegment& segment) {
  SegmentVectors vectors{.records = vector::VectorSet(SAMPLE_DIMENSION), .ivf_min_vectors = 1};
  std::mt19937 random(7);
  for (const index::StoredDocument& document : segment.docs) {
    for (float& value : vectors.records.append({.identity = document.identity, .scope = {}})) {
      value = static_cast<float>(random() % 2001) / 1000 - 1;
    }
  }
  return vectors;
}

// As a writer of format version 1 would have made it of documents without times.
inline PreparedBase in_first_format(PreparedBase base) {
  LaneEntries documents;
  for (const auto [suffix, value] : base.lane(BaseLane::Documents)) {
    documents.add(suffix, value.substr(0, value.size() - 1));
  }
  LaneEntries statistics;
  for (const auto [suffix, value] : base.lane(BaseLane::Statistics)) {
    if (statistics.empty()) {
      SegmentSummary summary = decode_segment_summary(value).value();
      summary.format_version = 1;
      add_summary_entry(statistics, summary);
    } else {
      statistics.add(suffix, value);
    }
  }
  base.lanes[std::to_underlying(BaseLane::Documents)] = std::move(documents);
  base.lanes[std::to_underlying(BaseLane::Statistics)] = std::move(statistics);
  base.descriptor.format_version = 1;
  for (size_t lane = 0; lane < BASE_LANES; ++lane) {
    base.descriptor.lane_roots[lane] = lane_root(static_cast<BaseLane>(lane), base.lanes[lane]);
  }
  base.descriptor.digest = base_descriptor_digest(base.descriptor);
  return base;
}

// The message of a failure.
template <typename T>
std::string failure_of(const Result<T>& result) {
  return result ? "no failure" : result.error().message();
}

}  // namespace korvel::storage
