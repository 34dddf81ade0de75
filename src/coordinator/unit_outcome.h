// What one unit answers to a query, and how the answers of many become one. The result depends on
// the order of the units only where hits tie in everything, and never on timing.
//
// Plain values and functions without state.
#pragma once

#include <cstdint>
#include <limits>
#include <vector>

#include "index/score.h"
#include "index/stored_document.h"

namespace korvel::coordinator {

// The bound of a run that left nothing out on the strength of a bound.
inline constexpr double NOTHING_OMITTED = -std::numeric_limits<double>::infinity();

// A hit of the vector leg or of the sparse leg.
struct ChannelHit {
  index::DocVersionId id;
  double score = 0;
  uint32_t unit = 0;  // as in index::ScoredHit

  friend bool operator==(const ChannelHit&, const ChannelHit&) = default;
};

struct UnitOutcome {
  std::vector<index::ScoredHit> hits{};  // of the text leg: at most k, as sort_scored orders them
  std::vector<ChannelHit> vector_hits{};
  std::vector<ChannelHit> sparse_hits{};
  double omitted_bound = NOTHING_OMITTED;  // no document left out of `hits` scores higher
  uint64_t scored = 0;
  uint64_t skipped = 0;  // documents passed over for their bound
  uint64_t frames_read = 0;
  uint64_t frames_skipped = 0;
  bool skipped_bloom = false;  // the term filter ruled out every term; all else is empty then
};

struct MergedHits {
  std::vector<index::ScoredHit> hits{};
  std::vector<ChannelHit> vector_hits{};
  std::vector<ChannelHit> sparse_hits{};
  double omitted_bound = NOTHING_OMITTED;
  uint64_t scored = 0;
  uint64_t frames_read = 0;
  uint64_t frames_skipped = 0;
  uint32_t units_searched = 0;
  uint32_t units_skipped_bloom = 0;

  // Takes the next outcome in unit order, and marks its hits with `unit`.
  void add(UnitOutcome&& outcome, uint32_t unit);
  // Sorts each list and cuts it to `k`.
  void keep_best(uint64_t k);
};

// Best first: by score (IEEE total order), then by identity. Stable.
void sort_channel_hits(std::vector<ChannelHit>& hits);

// `outcomes` are in unit order.
MergedHits merge_outcomes(std::vector<UnitOutcome> outcomes, uint64_t k);

}  // namespace korvel::coordinator
