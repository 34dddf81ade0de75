/*
 * Trains a one-level partition of a vector set with k-means and ranks its leaves for a query. A
 * search reads the last level in two passes: possible_best narrows the leaves down, then squared
 * distances order what is left. Both passes are Euclidean, whatever metric the model stores.
 */
#include "vector/kmeans/centroid_model.h"

#include <utility>

#include "vector/simd/wide_sums.h"
#include "vector/space/gathered_rows.h"
#include "vector/space/score_bounds.h"
#include "vector/space/vector_candidate.h"

namespace korvel::vector {

std::expected<CentroidModel, VectorError> CentroidModel::train(const VectorSet& records,
                                                               VectorMetric metric, uint64_t nlist,
                                                               uint64_t seed,
                                                               const KmeansConfig& config) {
  const uint32_t dim = records.dimension();
  if (dim == 0) return std::unexpected(VectorError::zero_dimension());
  // K-means samples by position, so its result depends on the order; an unsorted set is trained
  // through a sorted copy.
  if (!records.is_sorted()) {
    VectorSet sorted = records;
    sorted.sort();
    return train(sorted, metric, nlist, seed, config);
  }
  CentroidModel model{.dim = dim, .metric = metric, .seed = seed, .levels = {}};
  model.levels.push_back(kmeans::train(records.values(), dim, nlist, seed, config));
  return model;
}

std::vector<uint32_t> CentroidModel::nearest_leaves(std::span<const float> query,
                                                    uint64_t most) const {
  if (leaf_count() == 0) return {};
  std::vector<uint32_t> leaves = possible_best(VectorMetric::Euclidean, query, levels.back(), most);
  BestScores nearest(most);
  std::vector<double> distances;
  for_gathered_rows({levels.back(), dim}, leaves,
                    [&](std::span<const uint32_t> numbers, std::span<const float> centroids) {
                      distances.resize(numbers.size());
                      squared_distances(query, centroids, distances);
                      // BestScores puts high scores first, so distances go in negated: 36, 1 and 0
                      // become -36, -1 and 0, and the last wins.
                      for (size_t i = 0; i < numbers.size(); ++i)
                        nearest.offer(-distances[i], numbers[i]);
                    });
  leaves.clear();
  for (const BestScores::Entry& entry : std::move(nearest).take()) leaves.push_back(entry.number);
  return leaves;
}

}  // namespace korvel::vector
