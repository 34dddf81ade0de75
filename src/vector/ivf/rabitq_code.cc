/*
 * Codes a vector as the signs of its rotated unit residual with four factors, and estimates a
 * query's score from these. begin_encoding, the caller's rotation and finish_encoding must follow
 * each other in this order with the same factors, since the last step reads residual_norm and sets
 * code_dot. An estimate needs the query's residual to the same centroid, turned by the same
 * rotation.
 */
#include "vector/ivf/rabitq_code.h"

#include <algorithm>
#include <cmath>

namespace korvel::vector {

RabitqSpace::RabitqSpace(const CentroidModel& model)
    : rotation(model.dim, model.seed),
      inv_sqrt_dim(1 / std::sqrt(static_cast<double>(model.dim))),
      metric(model.metric) {}

RabitqFactors RabitqCode::begin_encoding(std::span<const float> vector,
                                         std::span<const float> centroid, std::span<float> unit) {
  double vector_square = 0;
  double residual_square = 0;
  double residual_dot_centroid = 0;
  for (size_t i = 0; i < vector.size(); ++i) {
    const float residual = vector[i] - centroid[i];
    unit[i] = residual;
    vector_square += double{vector[i]} * vector[i];
    residual_square += double{residual} * residual;
    residual_dot_centroid += double{residual} * centroid[i];
  }
  const double norm = std::sqrt(residual_square);
  // A vector that equals its centroid has no direction: its unit stays all zeros instead of being
  // divided by zero.
  if (residual_square != 0) {
    for (float& value : unit) value = static_cast<float>(value / norm);
  }
  return {.residual_norm = static_cast<float>(norm),
          .code_dot = 1,
          .vector_norm = static_cast<float>(std::sqrt(vector_square)),
          .residual_dot_centroid = static_cast<float>(residual_dot_centroid)};
}

void RabitqCode::finish_encoding(const RabitqSpace& space, std::span<const float> rotated_unit,
                                 RabitqFactors& factors, std::span<uint64_t> bits) {
  // The loop below only ORs bits in, so old ones must be cleared first.
  std::ranges::fill(bits, 0);
  // The norm of a residual that isn't zero never narrows to zero.
  if (factors.residual_norm == 0) return;
  double code_dot = 0;
  for (size_t i = 0; i < rotated_unit.size(); ++i) {
    bits[i / 64] |= uint64_t{rotated_unit[i] >= 0} << (i % 64);
    // The code stands for a unit vector with components of ±inv_sqrt_dim. Signs agree, so sizes
    // add up: four components of 0.5 give 4 · 0.5 · 0.5 = 1, a perfect match.
    code_dot += std::abs(double{rotated_unit[i]}) * space.inv_sqrt_dim;
  }
  factors.code_dot = static_cast<float>(code_dot);
}

ScoreEstimate RabitqCode::estimate(const RabitqSpace& space, const RotatedQueryResidual& residual,
                                   double query_dot_centroid, double query_norm) const {
  double signed_sum = 0;
  for (size_t i = 0; i < residual.values.size(); ++i) {
    const double value = residual.values[i];
    signed_sum += (bits[i / 64] >> (i % 64) & 1) != 0 ? value : -value;
  }
  // A query times a vector is query · centroid + residual · centroid + residual · query residual.
  // The first two are known; only the third is estimated.
  ScoreEstimate inner_product{.score = factors.residual_dot_centroid + query_dot_centroid};
  if (const double scale = factors.residual_norm; scale != 0) {
    const double code_dot = std::clamp(double{factors.code_dot}, 1e-6, 1.0);
    const double across = std::sqrt(at_least(0, 1 - code_dot * code_dot));
    inner_product.score += scale * (signed_sum * space.inv_sqrt_dim / code_dot);
    // The part of the code perpendicular to the residual, `across`, causes an error of up to norm
    // · across / code_dot. The factor across + code_dot is at least 1 and only widens that: a
    // code_dot of 0.8 gives 1.4 · 0.6 / 0.8 = 1.05 norms.
    inner_product.bound =
        scale * (residual.norm * 1e-4 + (across + code_dot) * residual.norm * across / code_dot);
  }
  return to_score_space(space.metric, inner_product, query_norm, factors.vector_norm);
}

}  // namespace korvel::vector
