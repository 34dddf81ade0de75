// The eight-bit code of a vector in its leaf: its residual to the leaf's centroid in 255 steps. It
// re-ranks the head of what the one-bit codes found.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <span>

#include "vector/ivf/ivf_estimate.h"
#include "vector/ivf/ivf_leaf.h"

namespace korvel::vector {

struct I8Code {
  std::span<const int8_t> codes;
  const I8Factors& factors;

  static I8Factors encode(std::span<const float> vector, std::span<const float> centroid,
                          std::span<int8_t> codes);

  // Of the score of a query; `residual` is its difference to the centroid.
  ScoreEstimate estimate(VectorMetric metric, std::span<const float> residual,
                         double query_dot_centroid, double query_norm) const;
};

}  // namespace korvel::vector
