// The loops behind vector/ivf/rotation.h. A block holds BLOCK_ROWS rows of the matrix column by
// column.

using Doubles = Lanes::Doubles;
using Floats = Lanes::Floats;

// Takes from each row of a block its part along `row`, then along the row behind that, and so on.
// `wide` has the same rows in 64 bits.
void remove_parts(const float* row, const double* wide, size_t rows, size_t dim, float* block) {
  for (size_t first = 0; first < BLOCK_ROWS; first += Lanes::FLOATS) {
    float* const lanes = block + first;
    Doubles low = Lanes::all(-0.0);
    Doubles high = low;
    for (size_t i = 0; i < dim; ++i) {
      low += Lanes::widen(lanes + i * BLOCK_ROWS) * wide[i];
      high += Lanes::widen(lanes + i * BLOCK_ROWS + Lanes::DOUBLES) * wide[i];
    }
    for (size_t j = 0; j < rows; ++j) {
      const float* const along = row + j * dim;
      // The next row's products are added up while this one's part goes.
      const double* const next = wide + (j + 1 < rows ? j + 1 : j) * dim;
      const Floats part = Lanes::narrow(low, high);
      low = high = Lanes::all(-0.0);
      for (size_t i = 0; i < dim; ++i) {
        const Floats values = Lanes::load(lanes + i * BLOCK_ROWS) - part * along[i];
        Lanes::store(lanes + i * BLOCK_ROWS, values);
        low += Lanes::widen_low(values) * next[i];
        high += Lanes::widen_high(values) * next[i];
      }
    }
  }
}

// Rotates VECTORS vectors side by side.
template <size_t VECTORS>
void rotate_together(const float* blocks, size_t dim, const double* from, float* to) {
  for (size_t first = 0; first < dim; first += Lanes::FLOATS) {
    const float* const lanes = blocks + first / BLOCK_ROWS * BLOCK_ROWS * dim + first % BLOCK_ROWS;
    Doubles sums[VECTORS][2];
    for (auto& sum : sums) sum[0] = sum[1] = Lanes::all(-0.0);
    for (size_t i = 0; i < dim; ++i) {
      const Doubles low = Lanes::widen(lanes + i * BLOCK_ROWS);
      const Doubles high = Lanes::widen(lanes + i * BLOCK_ROWS + Lanes::DOUBLES);
#pragma GCC unroll 8
      for (size_t vector = 0; vector < VECTORS; ++vector) {
        sums[vector][0] += low * from[vector * dim + i];
        sums[vector][1] += high * from[vector * dim + i];
      }
    }
    for (size_t vector = 0; vector < VECTORS; ++vector) {
      float rotated[Lanes::FLOATS];
      Lanes::store(rotated, Lanes::narrow(sums[vector][0], sums[vector][1]));
      for (size_t row = first; row < dim && row < first + Lanes::FLOATS; ++row)
        to[vector * dim + row] = rotated[row - first];
    }
  }
}

void rotate(const float* blocks, size_t dim, const double* from, size_t count, float* to) {
  constexpr size_t TOGETHER = Lanes::DOUBLES;
  size_t vector = 0;
  for (; vector + TOGETHER <= count; vector += TOGETHER)
    rotate_together<TOGETHER>(blocks, dim, from + vector * dim, to + vector * dim);
  for (; vector < count; ++vector)
    rotate_together<1>(blocks, dim, from + vector * dim, to + vector * dim);
}
