// The statistics that peers have told of segments which this node doesn't hold. A digest names
// content that never changes, so nothing here goes stale. When the cache is full it is emptied.
//
// Threads: any number at once.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/digest.h"
#include "base/named_mutex.h"
#include "server/common/server_error.h"

namespace korvel::server::fanout {

struct SegmentFigures {
  uint64_t doc_count = 0;
  uint64_t total_len = 0;
  uint64_t passage_total = 0;
  uint64_t passage_count = 0;
};

struct SegmentStats {
  SegmentFigures figures;
  std::vector<uint64_t> dfs;  // one for each term that was asked for
};

class SegmentStatsCache {
 public:
  static constexpr size_t SEGMENTS_MAX = 8192;
  static constexpr size_t TERMS_MAX = 1 << 20;  // of all segments together

  // A segment that is known keeps its figures, and its other terms.
  Status store_segment_stats(const base::ContentDigest& segment, std::span<const std::string> terms,
                             const SegmentStats& stats);
  // None unless every term is known.
  Result<std::optional<SegmentStats>> cached_segment_stats(const base::ContentDigest& segment,
                                                           std::span<const std::string> terms);

 private:
  struct CachedSegmentStats {
    SegmentFigures figures;
    std::unordered_map<std::string, uint64_t> dfs{};
  };

  base::NamedMutex lock_{"segment stats"};  // guards the two below
  std::unordered_map<base::ContentDigest, CachedSegmentStats> segments_;
  size_t cached_terms_ = 0;
};

}  // namespace korvel::server::fanout
