/*
 * Checks the sizes, widens the query to 64 bits and passes raw pointers to the loops compiled for
 * the level that simd_level() reports.
 */
#include "vector/simd/wide_sums.h"

#include <cstddef>
#include <vector>

#include "base/assert.h"

// Has to be defined before the include, which compiles the named loops for each instruction set
// and then undefines it.
#define KORVEL_SIMD_LOOPS "vector/simd/wide_sums_loops.h"
#include "vector/simd/simd_variants.h"

namespace korvel::vector {

namespace {

// Done once for each call, so the loops need not convert the query again for each row.
std::vector<double> widened(std::span<const float> values) {
  return {values.begin(), values.end()};
}

}  // namespace

void dot_products(std::span<const float> query, std::span<const float> rows,
                  std::span<double> sums) {
  // The loops see only pointers and counts, so the sizes have to agree here: a query of 3 values
  // and 2 sums need 6 values in `rows`.
  KORVEL_ASSERT(rows.size() == query.size() * sums.size(), "one sum for each vector");
  const std::vector<double> wide = widened(query);
  KORVEL_SIMD_CALL(dot_products(wide.data(), rows.data(), wide.size(), sums.size(), sums.data()));
}

void dot_products_and_norms(std::span<const float> query, std::span<const float> rows,
                            std::span<double> dots, std::span<double> norms) {
  KORVEL_ASSERT(rows.size() == query.size() * dots.size() && dots.size() == norms.size(),
                "two sums for each vector");
  const std::vector<double> wide = widened(query);
  KORVEL_SIMD_CALL(dot_products_and_norms(wide.data(), rows.data(), wide.size(), dots.size(),
                                          dots.data(), norms.data()));
}

void squared_distances(std::span<const float> query, std::span<const float> rows,
                       std::span<double> sums) {
  KORVEL_ASSERT(rows.size() == query.size() * sums.size(), "one sum for each vector");
  const std::vector<double> wide = widened(query);
  KORVEL_SIMD_CALL(
      squared_distances(wide.data(), rows.data(), wide.size(), sums.size(), sums.data()));
}

}  // namespace korvel::vector
