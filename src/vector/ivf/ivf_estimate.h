// What a compressed code tells of a vector's score, by which a search ranks its candidates. Both
// codes estimate the inner product of query and vector, and the step from there to the metric's
// score is the same.
//
// Functions without state; any thread may call them.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "vector/space/vector_metric.h"

namespace korvel::vector {

struct ScoreEstimate {
  double score = 0;
  double bound = 0;  // how far the exact score may lie from it

  bool operator==(const ScoreEstimate&) const = default;
};

// The larger one, and `floor` when `value` is NaN.
constexpr double at_least(double floor, double value) { return value > floor ? value : floor; }

// Processors and compilers give what is no number any sign, and candidates are ordered by it: here
// it always has the one that stands last.
inline double with_known_sign(double score) {
  return std::isnan(score) ? -std::numeric_limits<double>::quiet_NaN() : score;
}

// `inner_product` holds the estimate of the inner product and its bound.
inline ScoreEstimate to_score_space(VectorMetric metric, const ScoreEstimate& inner_product,
                                    double query_norm, double vector_norm) {
  const auto [estimate, bound] = inner_product;
  if (metric == VectorMetric::Dot) return {with_known_sign(estimate), bound};
  if (metric == VectorMetric::Cosine) {
    if (query_norm == 0 || vector_norm == 0) return {};
    const double norms = query_norm * vector_norm;
    return {with_known_sign(estimate / norms), bound / norms};
  }
  const double squares = query_norm * query_norm + vector_norm * vector_norm;
  const double distance = std::sqrt(at_least(0, squares - 2 * estimate));
  const double nearest = std::sqrt(at_least(0, squares - 2 * (estimate + bound)));
  const double farthest = std::sqrt(at_least(0, squares - 2 * (estimate - bound)));
  // Subtracting infinities gives NaN; the first operand is kept then.
  return {-distance, std::max(distance - nearest, farthest - distance)};
}

}  // namespace korvel::vector
