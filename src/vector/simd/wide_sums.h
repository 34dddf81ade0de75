// Sums over the components of many vectors at once. Each sum runs in 64 bits in the order of the
// components, starting from -0, so it is what a plain loop over its vector gives on any processor;
// the speed comes from working on several vectors side by side.
//
// `rows` holds sums.size() vectors of query.size() values end to end.
//
// Functions without state; any thread may call them.
#pragma once

#include <span>

namespace korvel::vector {

// Of each vector with `query`.
void dot_products(std::span<const float> query, std::span<const float> rows,
                  std::span<double> sums);

// The same, and the squared norm of each vector.
void dot_products_and_norms(std::span<const float> query, std::span<const float> rows,
                            std::span<double> dots, std::span<double> norms);

// From each vector to `query`.
void squared_distances(std::span<const float> query, std::span<const float> rows,
                       std::span<double> sums);

}  // namespace korvel::vector
