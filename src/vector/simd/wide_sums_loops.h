// The loops behind vector/simd/wide_sums.h.

using Doubles = Lanes::Doubles;

constexpr size_t CACHE_LINE = 64;

// Adds up GROUPS times as many rows as there are lanes. `add(i, value, sums)` adds what component i
// contributes to the SUMS sums of a row.
template <size_t GROUPS, size_t SUMS, typename Add>
void sum_rows_together(const float* rows, size_t dim, double* const (&to)[SUMS], const Add& add) {
  // With 4 lanes and 2 groups this is 8 rows. Each lane keeps the sum of one row, so the
  // components of a row are still added in order.
  constexpr size_t ROWS = GROUPS * Lanes::DOUBLES;
  Doubles sums[GROUPS][SUMS];
  for (auto& group : sums)
    for (Doubles& sum : group) sum = Lanes::all(-0.0);

  // Each step of 4 components fetches an equally large piece of the rows that come next: for 16
  // rows 256 bytes, or 4 cache lines. By the end of the loop nearly all of them have been asked
  // for.
  const char* const next_rows = reinterpret_cast<const char*>(rows + ROWS * dim);
  size_t i = 0;
  for (; i + 4 <= dim; i += 4) {
    // Reading many rows side by side hides from the processor that they follow one another.
    for (size_t at = 0; at < ROWS * 4 * sizeof(float); at += CACHE_LINE)
      __builtin_prefetch(next_rows + i * ROWS * sizeof(float) + at);
#pragma GCC unroll 2
    for (size_t group = 0; group < GROUPS; ++group) {
      Doubles columns[4];
      Lanes::widen_columns(rows + group * Lanes::DOUBLES * dim + i, dim, columns);
#pragma GCC unroll 4
      for (size_t column = 0; column < 4; ++column) add(i + column, columns[column], sums[group]);
    }
  }
  // The last 1 to 3 components are gathered singly, since widen_columns reads 4 values from each
  // row and would run past the end. A dim of 10 leaves components 8 and 9.
  for (; i < dim; ++i) {
    for (size_t group = 0; group < GROUPS; ++group) {
      float column[Lanes::DOUBLES];
      for (size_t row = 0; row < Lanes::DOUBLES; ++row)
        column[row] = rows[(group * Lanes::DOUBLES + row) * dim + i];
      add(i, Lanes::widen(column), sums[group]);
    }
  }

  // Stores replace what the targets held, which lets sum_rows cover a row twice.
  for (size_t sum = 0; sum < SUMS; ++sum)
    for (size_t group = 0; group < GROUPS; ++group)
      Lanes::store(to[sum] + group * Lanes::DOUBLES, sums[group][sum]);
}

// Splits the rows into double groups, then single ones, then a rest. With 4 lanes, 15 rows go as 0
// to 7, 8 to 11 and 11 to 14.
template <size_t SUMS, typename Add>
void sum_rows(const float* rows, size_t dim, size_t count, double* const (&to)[SUMS],
              const Add& add) {
  const auto sum_at = [&]<size_t GROUPS>(size_t row) {
    double* targets[SUMS];
    for (size_t sum = 0; sum < SUMS; ++sum) targets[sum] = to[sum] + row;
    sum_rows_together<GROUPS>(rows + row * dim, dim, targets, add);
  };
  size_t row = 0;
  for (; row + 2 * Lanes::DOUBLES <= count; row += 2 * Lanes::DOUBLES)
    sum_at.template operator()<2>(row);
  for (; row + Lanes::DOUBLES <= count; row += Lanes::DOUBLES) sum_at.template operator()<1>(row);
  if (row == count) return;
  if (count >= Lanes::DOUBLES) {
    // The last group overlaps the one before it, so some rows are summed twice, with the same
    // result.
    sum_at.template operator()<1>(count - Lanes::DOUBLES);
    return;
  }
  // Reached only with fewer rows than lanes. Here `add` gets plain doubles instead of vectors,
  // which is why the callers' lambdas take `auto`.
  for (; row < count; ++row) {
    double sums[SUMS];
    for (double& sum : sums) sum = -0.0;
    for (size_t i = 0; i < dim; ++i) add(i, static_cast<double>(rows[row * dim + i]), sums);
    for (size_t sum = 0; sum < SUMS; ++sum) to[sum][row] = sums[sum];
  }
}

void dot_products(const double* query, const float* rows, size_t dim, size_t count, double* dots) {
  // Both factors come from 32-bit values, so their product is exact in 64 bits and only the
  // addition rounds.
  sum_rows(rows, dim, count, {dots},
           [&](size_t i, auto value, auto& sums) { sums[0] += value * query[i]; });
}

void dot_products_and_norms(const double* query, const float* rows, size_t dim, size_t count,
                            double* dots, double* norms) {
  sum_rows(rows, dim, count, {dots, norms}, [&](size_t i, auto value, auto& sums) {
    sums[0] += value * query[i];
    sums[1] += value * value;
  });
}

void squared_distances(const double* query, const float* rows, size_t dim, size_t count,
                       double* distances) {
  // Both values are widened before the subtraction, so close components do not lose digits to
  // 32-bit rounding.
  sum_rows(rows, dim, count, {distances}, [&](size_t i, auto value, auto& sums) {
    const auto difference = value - query[i];
    sums[0] += difference * difference;
  });
}
