/*
 * Ranks a query's documents from the hits of its legs. rank_winners passes the hits of a plan
 * without channel legs straight through; otherwise fuse_legs reduces each leg to a list of
 * identities and scores, and fuse adds up for each document what contributions makes of its place
 * or score in every list. The ranking that comes back holds identities alone, so rank_winners then
 * joins it with the hits again.
 */
#include "server/query/rank_fusion.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <utility>

#include "base/total_order.h"
#include "coordinator/unit_outcome.h"
#include "coordinator/unit_query.h"

namespace korvel::server::fusion {
namespace {

// Added to every rank, so that the first few places of one list don't outweigh all other lists.
constexpr size_t RRF_RANK_OFFSET = 60;

// One value for each place of the list, in the list's order. Places count from 1, so under Rrf the
// first is worth 1/61 and the second 1/62, whatever their scores.
std::vector<double> contributions(const RankedList& list, FusionMode mode) {
  std::vector<double> values(list.size());
  for (size_t place = 0; place < list.size(); ++place) {
    values[place] = mode == FusionMode::Rrf ? 1.0 / static_cast<double>(RRF_RANK_OFFSET + place + 1)
                                            : list[place].score;
  }
  return mode == FusionMode::Rrf ? values : min_max_normalize(std::move(values));
}

RankedList fuse_legs(const coordinator::UnitQuery& plan, const coordinator::MergedHits& merged,
                     FusionMode mode) {
  // Each leg keeps the order it arrives in, because Rrf reads the place from it.
  std::vector<RankedList> legs;
  const auto add_leg = [&](const auto& hits, auto identity) {
    RankedList& leg = legs.emplace_back();
    for (const auto& hit : hits) leg.push_back({hit.*identity, hit.score});
  };
  if (plan.has_text_leg()) add_leg(merged.hits, &index::ScoredHit::identity);
  if (!plan.vector.empty()) add_leg(merged.vector_hits, &coordinator::ChannelHit::id);
  if (plan.sparse) add_leg(merged.sparse_hits, &coordinator::ChannelHit::id);
  // A single leg skips fuse, so its scores are neither normalized nor turned into ranks, and it is
  // not cut to `plan.k` here. No weights are passed, so Convex works like Dbsf for legs.
  return legs.size() == 1 ? std::move(legs.front()) : fuse(legs, mode, {}, plan.k);
}

}  // namespace

RankedList fuse(std::span<const RankedList> lists, FusionMode mode, std::span<const double> weights,
                uint64_t limit) {
  // Weights of the wrong count are ignored as a whole, which also keeps `weights[i]` within its
  // range.
  const bool weighted = mode == FusionMode::Convex && weights.size() == lists.size();
  // Ordered by identity, which is the order that ties keep in the end.
  std::map<index::DocVersionId, double> sums;
  for (size_t i = 0; i < lists.size(); ++i) {
    const std::vector<double> values = contributions(lists[i], mode);
    for (size_t place = 0; place < values.size(); ++place) {
      sums[lists[i][place].id] += values[place] * (weighted ? weights[i] : 1.0);
    }
  }
  RankedList fused;
  fused.reserve(sums.size());
  for (const auto& [id, sum] : sums) fused.push_back({id, sum});
  // The arguments are swapped to put the highest sum first. The sort must be stable: equal sums
  // then stay in the map's order.
  std::ranges::stable_sort(fused, [](const RankedDocument& a, const RankedDocument& b) {
    return base::total_order_less(b.score, a.score);
  });
  if (fused.size() > limit) fused.resize(limit);
  return fused;
}

std::vector<Winner> rank_winners(const coordinator::UnitQuery& plan, coordinator::MergedHits merged,
                                 FusionMode mode) {
  std::vector<Winner> winners;
  if (!plan.has_channel_leg()) {
    for (index::ScoredHit& hit : merged.hits) winners.push_back({std::move(hit), true});
    return winners;
  }
  // Must come before the loops below, which move the hits out of `merged`.
  const RankedList ranking = fuse_legs(plan, merged, mode);
  std::map<index::DocVersionId, Winner> found;
  for (index::ScoredHit& hit : merged.hits) {
    // Copied first, since the hit is moved from while the arguments of try_emplace are made.
    const index::DocVersionId id = hit.identity;
    found.try_emplace(id, Winner{std::move(hit), true});
  }
  // try_emplace leaves an existing entry alone, so a document that the text leg also found keeps
  // its passages.
  for (const auto* leg : {&merged.vector_hits, &merged.sparse_hits}) {
    for (const coordinator::ChannelHit& hit : *leg) {
      found.try_emplace(hit.id,
                        Winner{{.passages = {}, .identity = hit.id, .unit = hit.unit}, false});
    }
  }
  // Every identity in the ranking comes from one of these lists, so at() finds it. The channel
  // scores never reached `found`; each winner gets its score here.
  for (const auto& [id, score] : ranking)
    winners.emplace_back(std::move(found.at(id))).hit.score = score;
  return winners;
}

// The scores 3, 2 and 1 become 1, 0.5 and 0. An empty list stays empty.
std::vector<double> min_max_normalize(std::vector<double> scores) {
  double lowest = std::numeric_limits<double>::infinity();
  double highest = -lowest;
  for (const double score : scores) {
    if (score < lowest) lowest = score;
    if (score > highest) highest = score;
  }
  // Equal scores would divide zero by zero, and infinite ones would give NaN. The smallest spread
  // is absolute, not relative to the size of the scores.
  const bool has_spread = std::isfinite(lowest) && std::isfinite(highest) &&
                          highest - lowest >= std::numeric_limits<double>::epsilon();
  for (double& score : scores) score = has_spread ? (score - lowest) / (highest - lowest) : 1.0;
  return scores;
}

}  // namespace korvel::server::fusion
