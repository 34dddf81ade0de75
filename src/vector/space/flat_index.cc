/*
 * Builds an index by sorting its records, then answers a search in stages: choose record numbers,
 * work out exact scores for those in batches, and keep the best k. The stages pass record numbers
 * between them, which turn back into keys only at the end.
 */
#include "vector/space/flat_index.h"

#include "vector/space/gathered_rows.h"
#include "vector/space/score_bounds.h"

namespace korvel::vector {

std::expected<FlatVectorIndex, VectorError> FlatVectorIndex::create(VectorSet records,
                                                                    VectorMetric metric) {
  if (records.dimension() == 0) return std::unexpected(VectorError::zero_dimension());
  records.sort();
  return FlatVectorIndex(std::move(records), metric);
}

std::expected<std::vector<VectorCandidate>, VectorError> FlatVectorIndex::search(
    std::span<const float> query, uint64_t k, ScopeSelector selector,
    const std::optional<Filter>& filter) const {
  const size_t dim = records_.dimension();
  // Checked before k, so a query of the wrong length is an error even when no hits are wanted.
  if (query.size() != dim)
    return std::unexpected(VectorError::dimension_mismatch(dim, query.size()));
  if (k == 0 || records_.size() == 0) return std::vector<VectorCandidate>();

  std::vector<uint32_t> left;
  if (selector == ScopeSelector::Any && !filter) {
    // Only for an unrestricted search: the shortlist weighs all records, so ones refused later
    // could push out admitted ones.
    left = possible_best(metric_, query, records_.values(), k);
  } else {
    // Gives ascending numbers, which both the batching and BestScores rely on.
    for (uint32_t i = 0; i < records_.size(); ++i) {
      const VectorKey& key = records_.key(i);
      if (admits(selector, key.scope) && (!filter || (*filter)(key.identity))) left.push_back(i);
    }
  }
  // The records lie in the order that settles equal scores.
  BestScores best(k);
  std::vector<double> scores;
  for_gathered_rows({records_.values(), dim}, left,
                    [&](std::span<const uint32_t> numbers, std::span<const float> vectors) {
                      scores.resize(numbers.size());
                      score_all(metric_, query, vectors, scores);
                      for (size_t i = 0; i < numbers.size(); ++i) best.offer(scores[i], numbers[i]);
                    });
  std::vector<VectorCandidate> hits;
  for (const BestScores::Entry& entry : std::move(best).take())
    hits.push_back({.key = records_.key(entry.number), .score = entry.score()});
  return hits;
}

}  // namespace korvel::vector
