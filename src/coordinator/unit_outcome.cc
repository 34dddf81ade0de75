/*
 * Merges the answers of the units into one list per leg. merge_outcomes() adds them in unit order,
 * which marks every hit with its unit, and then sorts and cuts once. That order decides between
 * channel hits equal in score and identity, because their sort is stable.
 */
#include "coordinator/unit_outcome.h"

#include <algorithm>
#include <utility>

#include "base/total_order.h"

namespace korvel::coordinator {
namespace {

template <typename Hit>
void append_marked(std::vector<Hit>& all, std::vector<Hit>& of_unit, uint32_t unit) {
  for (Hit& hit : of_unit) {
    hit.unit = unit;
    all.push_back(std::move(hit));
  }
}

template <typename Hit>
void cut(std::vector<Hit>& hits, uint64_t k) {
  // Only ever shrinks, so a huge k allocates nothing.
  if (hits.size() > k) hits.resize(k);
}

}  // namespace

void MergedHits::add(UnitOutcome&& outcome, uint32_t unit) {
  // A unit ruled out by its term filter has empty lists and counts as skipped, not as searched.
  if (outcome.skipped_bloom) {
    ++units_skipped_bloom;
    return;
  }
  append_marked(hits, outcome.hits, unit);
  append_marked(vector_hits, outcome.vector_hits, unit);
  append_marked(sparse_hits, outcome.sparse_hits, unit);
  // The largest bound of the units holds for the omitted documents of each.
  if (outcome.omitted_bound > omitted_bound) omitted_bound = outcome.omitted_bound;
  scored += outcome.scored;
  frames_read += outcome.frames_read;
  frames_skipped += outcome.frames_skipped;
  ++units_searched;
}

void MergedHits::keep_best(uint64_t k) {
  // Sorting must come first: a cut of the unsorted lists would favour the early units.
  index::sort_scored(hits);
  sort_channel_hits(vector_hits);
  sort_channel_hits(sparse_hits);
  cut(hits, k);
  cut(vector_hits, k);
  cut(sparse_hits, k);
}

void sort_channel_hits(std::vector<ChannelHit>& hits) {
  std::ranges::stable_sort(hits, [](const ChannelHit& a, const ChannelHit& b) {
    // Integer keys also give NaN a fixed rank, which the sort needs for a consistent order.
    const int64_t rank_a = base::total_order_key(a.score);
    const int64_t rank_b = base::total_order_key(b.score);
    return rank_a != rank_b ? rank_a > rank_b : a.id < b.id;
  });
}

MergedHits merge_outcomes(std::vector<UnitOutcome> outcomes, uint64_t k) {
  MergedHits merged;
  for (uint32_t unit = 0; unit < outcomes.size(); ++unit) {
    merged.add(std::move(outcomes[unit]), unit);
  }
  merged.keep_best(k);
  return merged;
}

}  // namespace korvel::coordinator
