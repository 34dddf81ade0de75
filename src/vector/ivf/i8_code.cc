/*
 * Encodes a vector as rounded multiples of one scale, taken from its largest residual, and
 * estimates scores from these codes. The stored factors supply what the codes lack, and
 * to_score_space turns the inner product into the metric's score.
 */
#include "vector/ivf/i8_code.h"

#include <algorithm>
#include <cmath>

namespace korvel::vector {
namespace {

constexpr double MAX_CODE = 127;

// Halves away from zero; 0 for NaN.
int8_t nearest_code(double steps) {
  if (std::isnan(steps)) return 0;
  const double clamped = std::clamp(steps, -MAX_CODE, MAX_CODE);
  const int whole = static_cast<int>(clamped);
  const double rest = clamped - whole;
  // The cast cuts toward zero, so -2.5 leaves -2 and a rest of -0.5, giving -3.
  return static_cast<int8_t>(whole + (rest >= 0.5) - (rest <= -0.5));
}

}  // namespace

I8Factors I8Code::encode(std::span<const float> vector, std::span<const float> centroid,
                         std::span<int8_t> codes) {
  double largest = 0;
  double vector_square = 0;
  double residual_dot_centroid = 0;
  for (size_t i = 0; i < vector.size(); ++i) {
    const double residual = double{vector[i]} - centroid[i];
    // A NaN residual leaves the maximum unchanged.
    largest = at_least(largest, std::abs(residual));
    vector_square += double{vector[i]} * vector[i];
    residual_dot_centroid += centroid[i] * residual;
  }
  const double scale = largest / MAX_CODE;
  if (largest == 0) {
    std::ranges::fill(codes, 0);
  } else {
    for (size_t i = 0; i < vector.size(); ++i)
      codes[i] = nearest_code((double{vector[i]} - centroid[i]) / scale);
  }
  return {.scale = static_cast<float>(scale),
          .vector_norm = static_cast<float>(std::sqrt(vector_square)),
          .residual_dot_centroid = static_cast<float>(residual_dot_centroid)};
}

ScoreEstimate I8Code::estimate(VectorMetric metric, std::span<const float> residual,
                               double query_dot_centroid, double query_norm) const {
  // With vector = centroid + r, the inner product is query·centroid + centroid·r + (query -
  // centroid)·r; only the last term needs the codes.
  ScoreEstimate inner_product{.score = factors.residual_dot_centroid + query_dot_centroid};
  if (const double scale = factors.scale; scale != 0) {
    double dot = 0;
    double absolute = 0;
    for (size_t i = 0; i < residual.size(); ++i) {
      dot += codes[i] * double{residual[i]};
      absolute += std::abs(double{residual[i]});
    }
    inner_product.score += scale * dot;
    // Rounding moves a code by at most half a step: scale 0.02 and absolute sum 3 give 0.03. The
    // small second term allows for floating-point error.
    inner_product.bound = 0.5 * scale * absolute + (std::abs(scale * dot) + 1) * 1e-9;
  }
  return to_score_space(metric, inner_product, query_norm, factors.vector_norm);
}

}  // namespace korvel::vector
