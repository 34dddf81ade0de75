#include "vector/flat_index.h"

#include <algorithm>

#include "base/fork_join.h"

namespace korvel::vector {

namespace {

// A thread gets no fewer values than this to score: less is done before another one has woken up.
constexpr size_t VALUES_PER_TASK = size_t{1} << 20;

}  // namespace

std::expected<FlatVectorIndex, VectorError> FlatVectorIndex::create(VectorSet records,
                                                                    VectorMetric metric) {
  if (records.dimension() == 0) return std::unexpected(VectorError::zero_dimension());
  records.sort();
  return FlatVectorIndex(std::move(records), metric);
}

std::expected<std::vector<VectorCandidate>, VectorError> FlatVectorIndex::search(
    std::span<const float> query, uint64_t k, ScopeSelector selector) const {
  const size_t dim = records_.dimension();
  if (query.size() != dim)
    return std::unexpected(VectorError::dimension_mismatch(dim, query.size()));
  if (k == 0) return std::vector<VectorCandidate>();

  std::vector<double> scores(records_.size());
  base::ForkJoinPool::shared().parallel_ranges(
      scores.size(), VALUES_PER_TASK / dim + 1, [&](size_t begin, size_t end) {
        score_all(metric_, query, records_.values().subspan(begin * dim, (end - begin) * dim),
                  std::span(scores).subspan(begin, end - begin));
      });

  // The records lie in the order that settles equal scores.
  BestScores best(k);
  for (uint32_t index = 0; index < scores.size(); ++index) {
    if (admits(selector, records_.key(index).scope)) best.offer(scores[index], index);
  }
  std::vector<VectorCandidate> hits;
  for (const BestScores::Entry& entry : std::move(best).take())
    hits.push_back({.key = records_.key(entry.number), .score = entry.score()});
  return hits;
}

}  // namespace korvel::vector
