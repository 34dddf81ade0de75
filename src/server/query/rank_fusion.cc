#include "server/query/rank_fusion.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <utility>

#include "base/total_order.h"

namespace korvel::server::fusion {
namespace {

// Added to every rank, so that the first few places of one list don't outweigh all other lists.
constexpr size_t RRF_RANK_OFFSET = 60;

std::vector<double> contributions(const RankedList& list, FusionMode mode) {
  std::vector<double> values(list.size());
  for (size_t place = 0; place < list.size(); ++place) {
    values[place] = mode == FusionMode::Rrf ? 1.0 / static_cast<double>(RRF_RANK_OFFSET + place + 1)
                                            : list[place].score;
  }
  return mode == FusionMode::Rrf ? values : min_max_normalize(std::move(values));
}

}  // namespace

RankedList fuse(std::span<const RankedList> lists, FusionMode mode, std::span<const double> weights,
                uint64_t limit) {
  const bool weighted = mode == FusionMode::Convex && weights.size() == lists.size();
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
  std::ranges::stable_sort(fused, [](const RankedDocument& a, const RankedDocument& b) {
    return base::total_order_less(b.score, a.score);
  });
  if (fused.size() > limit) fused.resize(limit);
  return fused;
}

std::vector<double> min_max_normalize(std::vector<double> scores) {
  double lowest = std::numeric_limits<double>::infinity();
  double highest = -lowest;
  for (const double score : scores) {
    if (score < lowest) lowest = score;
    if (score > highest) highest = score;
  }
  const bool has_spread = std::isfinite(lowest) && std::isfinite(highest) &&
                          highest - lowest >= std::numeric_limits<double>::epsilon();
  for (double& score : scores) score = has_spread ? (score - lowest) / (highest - lowest) : 1.0;
  return scores;
}

}  // namespace korvel::server::fusion
