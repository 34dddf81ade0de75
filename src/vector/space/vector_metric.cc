/*
 * Scores vectors in 64-bit arithmetic and maps metrics to and from their names. For one pair,
 * score adds up the terms itself; for many rows, score_all leaves the sums to the wide loops and
 * applies the same last step to each: none for dot, a negated root for distances, division by both
 * norms for cosine.
 */
#include "vector/space/vector_metric.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>

#include <fmt/format.h>

#include "vector/simd/wide_sums.h"

namespace korvel::vector {

namespace {

// Vectors whose norms are worked out at a time.
constexpr size_t CHUNK = 512;

double cosine_of(double dot_product, double query_norm, double stored_norm) {
  // A zero vector has no direction; 0 stands in for the NaN that 0 / 0 would give.
  if (query_norm == 0 || stored_norm == 0) return 0;
  return dot_product / (query_norm * stored_norm);
}

}  // namespace

double norm(std::span<const float> values) {
  // Adding to -0.0 leaves a value unchanged, even -0.0. An empty sum stays -0.0, which still
  // equals 0 in cosine_of.
  double sum = -0.0;
  for (const double value : values) sum += value * value;
  return std::sqrt(sum);
}

std::expected<VectorMetric, std::string> parse_metric(std::string_view text) {
  for (const VectorMetric metric :
       {VectorMetric::Cosine, VectorMetric::Dot, VectorMetric::Euclidean}) {
    if (text == metric_name(metric)) return metric;
  }
  return std::unexpected(
      fmt::format("unknown vector metric {} (expected cosine, dot, or euclidean)", text));
}

std::string_view metric_name(VectorMetric metric) {
  switch (metric) {
    case VectorMetric::Cosine:
      return "cosine";
    case VectorMetric::Dot:
      return "dot";
    case VectorMetric::Euclidean:
      break;
  }
  return "euclidean";
}

double score(VectorMetric metric, std::span<const float> query, std::span<const float> stored) {
  const size_t common = std::min(query.size(), stored.size());
  double sum = -0.0;
  if (metric == VectorMetric::Cosine || metric == VectorMetric::Dot) {
    for (size_t i = 0; i < common; ++i) sum += double{query[i]} * double{stored[i]};
    // For {3, 4} and {1, 0} the sum is 3 and the norms are 5 and 1, so cosine gives 0.6.
    return metric == VectorMetric::Dot ? sum : cosine_of(sum, norm(query), norm(stored));
  }
  for (size_t i = 0; i < common; ++i) {
    const double difference = double{query[i]} - double{stored[i]};
    sum += difference * difference;
  }
  // {0, 0} and {3, 4} give -5: negated, so that nearer vectors score higher.
  return -std::sqrt(sum);
}

void score_all(VectorMetric metric, std::span<const float> query, std::span<const float> stored,
               std::span<double> scores) {
  if (metric == VectorMetric::Dot) return dot_products(query, stored, scores);
  if (metric != VectorMetric::Cosine) {
    squared_distances(query, stored, scores);
    for (double& score : scores) score = -std::sqrt(score);
    return;
  }
  const double query_norm = norm(query);
  std::array<double, CHUNK> norms;
  for (size_t begin = 0; begin < scores.size(); begin += CHUNK) {
    // For 1,000 scores there are two rounds, of 512 and 488.
    const size_t count = std::min(CHUNK, scores.size() - begin);
    const auto chunk = scores.subspan(begin, count);
    // The norms arrive squared, hence the root taken below.
    dot_products_and_norms(query, stored.subspan(begin * query.size(), count * query.size()), chunk,
                           std::span(norms).first(count));
    for (size_t i = 0; i < count; ++i)
      chunk[i] = cosine_of(chunk[i], query_norm, std::sqrt(norms[i]));
  }
}

}  // namespace korvel::vector
