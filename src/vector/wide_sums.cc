/*
 * Computes one double per row of a flat float matrix, by widening the row's values and summing a
 * term over them. The dot products, squared distances and squared norms differ only in the term
 * they hand to one shared loop. That loop takes the number of rows from the size of `sums`, so
 * `rows` must hold at least that many times the dimension.
 */
#include "vector/wide_sums.h"

#include <cstddef>

namespace korvel::vector {

namespace {

template <typename Term>
void sum_rows(size_t dim, std::span<const float> rows, std::span<double> sums, const Term& term) {
  for (size_t row = 0; row < sums.size(); ++row) {
    const float* const values = rows.data() + row * dim;
    // Adding to -0.0 leaves any term as it is, while 0.0 + -0.0 would lose the sign.
    double sum = -0.0;
    for (size_t i = 0; i < dim; ++i) sum += term(i, static_cast<double>(values[i]));
    sums[row] = sum;
  }
}

}  // namespace

void dot_products(std::span<const float> query, std::span<const float> rows,
                  std::span<double> sums) {
  sum_rows(query.size(), rows, sums, [&](size_t i, double value) { return query[i] * value; });
}

void squared_distances(std::span<const float> query, std::span<const float> rows,
                       std::span<double> sums) {
  sum_rows(query.size(), rows, sums, [&](size_t i, double value) {
    const double difference = query[i] - value;
    return difference * difference;
  });
}

void squared_norms(uint32_t dim, std::span<const float> rows, std::span<double> sums) {
  sum_rows(dim, rows, sums, [](size_t, double value) { return value * value; });
}

}  // namespace korvel::vector
