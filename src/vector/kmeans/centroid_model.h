// The partition of a segment's vectors that its index was built on. The centroids of the last level
// are the leaves of the index, numbered from 0.
//
// Plain values; any number of threads may read them.
#pragma once

#include <cstdint>
#include <expected>
#include <span>
#include <vector>

#include "vector/kmeans/kmeans.h"
#include "vector/space/vector_error.h"
#include "vector/space/vector_record.h"

namespace korvel::vector {

struct CentroidModel {
  // One level of at most `nlist` centroids. The order of the records makes no difference to it.
  static std::expected<CentroidModel, VectorError> train(const VectorSet& records,
                                                         VectorMetric metric, uint64_t nlist,
                                                         uint64_t seed, const KmeansConfig& config);

  uint32_t reserved = 0;  // carried unchanged
  uint32_t dim = 0;
  VectorMetric metric = VectorMetric::Cosine;
  uint64_t seed = 0;                       // of the rotation
  std::vector<std::vector<float>> levels;  // the centroids of a level end to end

  size_t leaf_count() const { return levels.empty() ? 0 : levels.back().size() / dim; }
  std::span<const float> leaf_centroid(size_t leaf) const {
    return std::span(levels.back()).subspan(leaf * dim, dim);
  }

  // The leaves, those whose centroids lie nearest to `query` first, and at most `most` of them. The
  // query has the dimension of the model.
  std::vector<uint32_t> nearest_leaves(std::span<const float> query,
                                       uint64_t most = UINT64_MAX) const;

  bool operator==(const CentroidModel&) const = default;
};

}  // namespace korvel::vector
