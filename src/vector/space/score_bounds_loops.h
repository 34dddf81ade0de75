// The loops behind vector/space/score_bounds.h. Sums run in 32 bits, in any order.

using Floats = ReadingLanes::Floats;

// Adds up ROWS rows side by side. `add(value, component of the query, sums)` adds to the SUMS sums
// of a row.
template <size_t ROWS, size_t SUMS, typename Add>
void add_up_together(const float* query, const float* rows, size_t dim, float* const (&to)[SUMS],
                     size_t first, const Add& add) {
  const float* const values = rows + first * dim;
  const float* const next_values = values + ROWS * dim;
  Floats sums[ROWS][SUMS] = {};
  float rests[ROWS][SUMS] = {};
  size_t i = 0;
  for (; i + ReadingLanes::FLOATS <= dim; i += ReadingLanes::FLOATS) {
    const Floats asked = ReadingLanes::load(query + i);
#pragma GCC unroll 4
    for (size_t row = 0; row < ROWS; ++row) {
      __builtin_prefetch(next_values + i * ROWS + row * ReadingLanes::FLOATS);
      add(ReadingLanes::load(values + row * dim + i), asked, sums[row]);
    }
  }
  for (; i < dim; ++i)
    for (size_t row = 0; row < ROWS; ++row) add(values[row * dim + i], query[i], rests[row]);
  for (size_t row = 0; row < ROWS; ++row)
    for (size_t sum = 0; sum < SUMS; ++sum)
      to[sum][first + row] = ReadingLanes::sum(sums[row][sum]) + rests[row][sum];
}

template <size_t SUMS, typename Add>
void add_up_rows(const float* query, const float* rows, size_t dim, size_t count,
                 float* const (&to)[SUMS], const Add& add) {
  size_t row = 0;
  for (; row + 4 <= count; row += 4) add_up_together<4>(query, rows, dim, to, row, add);
  for (; row < count; ++row) add_up_together<1>(query, rows, dim, to, row, add);
}

void add_up_products(const float* query, const float* rows, size_t dim, size_t count, float* dots,
                     float* squares) {
  add_up_rows(query, rows, dim, count, {dots, squares}, [](auto value, auto asked, auto& sums) {
    sums[0] += value * asked;
    sums[1] += value * value;
  });
}

void add_up_distances(const float* query, const float* rows, size_t dim, size_t count,
                      float* distances) {
  add_up_rows(query, rows, dim, count, {distances}, [](auto value, auto asked, auto& sums) {
    const auto difference = value - asked;
    sums[0] += difference * difference;
  });
}

// Of dot products that are each off by at most `error`.
void bound_dot_products(const float* dots, size_t count, float error, Bounds* bounds) {
  for (size_t i = 0; i < count; ++i) bounds[i] = {dots[i] - error, dots[i] + error};
}

// Of s |s| times the query's squared norm, s being the cosine.
void bound_cosines(const float* dots, const float* squares, size_t count, float error,
                   Bounds* bounds) {
  for (size_t i = 0; i < count; ++i) {
    const float rank = dots[i] * __builtin_fabsf(dots[i]) / squares[i];
    const bool is_known = squares[i] >= LEAST_SQUARES && squares[i] <= MOST_SQUARES;
    bounds[i] = {is_known ? rank - error : -INFINITE, is_known ? rank + error : INFINITE};
  }
}

// Of negated squared distances that are off by at most `error` in proportion.
void bound_distances(const float* distances, size_t count, float error, Bounds* bounds) {
  // Bounds what all components together lose to underflow, also when subnormals are flushed to 0.
  constexpr float SMALLEST = 1e-32F;
  for (size_t i = 0; i < count; ++i) {
    const bool is_known = distances[i] <= 1e37F;
    const float low = -(distances[i] * (1 + error) + SMALLEST);
    const float high = -(distances[i] * (1 - error) - SMALLEST);
    bounds[i] = {is_known ? low : -INFINITE, is_known ? high : INFINITE};
  }
}
