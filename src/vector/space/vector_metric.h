// How two vectors are compared. Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <expected>
#include <span>
#include <string>
#include <string_view>

namespace korvel::vector {

// The numbers are stored.
enum class VectorMetric : uint8_t { Cosine = 0, Dot = 1, Euclidean = 2 };

// "cosine", "dot" or "euclidean"; anything else is refused with a message for the user.
std::expected<VectorMetric, std::string> parse_metric(std::string_view text);
std::string_view metric_name(VectorMetric metric);

// The length of a vector, as a plain sum in the order of the components.
double norm(std::span<const float> values);

// Higher is better. Sums run in 64 bits in the order of the components, so that a pair of vectors
// has one score wherever it is worked out.
double score(VectorMetric metric, std::span<const float> query, std::span<const float> stored);

// The same for vectors of the query's length that lie end to end, one score each, much faster.
void score_all(VectorMetric metric, std::span<const float> query, std::span<const float> stored,
               std::span<double> scores);

}  // namespace korvel::vector
