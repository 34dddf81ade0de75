// The one-bit code of a vector in its leaf: the signs of its residual to the leaf's centroid,
// normalised and rotated. It ranks all entries of the leaves that a search visits.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <span>

#include "vector/ivf/ivf_estimate.h"
#include "vector/ivf/ivf_leaf.h"
#include "vector/ivf/rotation.h"
#include "vector/kmeans/centroid_model.h"

namespace korvel::vector {

// What coding and estimating need besides the code. Costly to make: see Rotation.
struct RabitqSpace {
  explicit RabitqSpace(const CentroidModel& model);

  Rotation rotation;
  double inv_sqrt_dim;
  VectorMetric metric;
};

// The difference of a query to the centroid of one leaf.
struct RotatedQueryResidual {
  std::span<const float> values;
  double norm;  // before the rotation
};

struct RabitqCode {
  std::span<const uint64_t> bits;
  const RabitqFactors& factors;

  // Encoding takes two steps, so that many residuals are rotated in one call. The first writes the
  // unit residual to `unit`, zeros if there is none, and returns all factors but `code_dot`.
  static RabitqFactors begin_encoding(std::span<const float> vector,
                                      std::span<const float> centroid, std::span<float> unit);
  // The second takes it back rotated and completes the code.
  static void finish_encoding(const RabitqSpace& space, std::span<const float> rotated_unit,
                              RabitqFactors& factors, std::span<uint64_t> bits);

  // Of the score of the query that `residual` belongs to.
  ScoreEstimate estimate(const RabitqSpace& space, const RotatedQueryResidual& residual,
                         double query_dot_centroid, double query_norm) const;
};

}  // namespace korvel::vector
