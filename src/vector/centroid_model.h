// The partition of a segment's vectors that its index was built on. The centroids of the last level
// are the leaves of the index, numbered from 0.
//
// Plain values; any number of threads may read them.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "vector/vector_record.h"

namespace korvel::vector {

struct CentroidModel {
  uint32_t spare_word = 0;  // kept for later formats and carried unchanged
  uint32_t dimension = 0;
  VectorMetric metric = VectorMetric::Cosine;
  uint64_t rotation_seed = 0;  // the rotation is made from it anew wherever it is needed
  std::vector<std::vector<float>> levels;  // the centroids of a level end to end

  size_t leaf_count() const { return levels.empty() ? 0 : levels.back().size() / dimension; }
  std::span<const float> leaf_centroid(size_t leaf) const {
    return std::span(levels.back()).subspan(leaf * dimension, dimension);
  }

  bool operator==(const CentroidModel&) const = default;
};

}  // namespace korvel::vector
