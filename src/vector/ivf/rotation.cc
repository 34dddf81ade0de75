/*
 * Makes a dim by dim matrix with rows orthonormal up to rounding from a seed, and multiplies
 * vectors by it. The constructor fills the blocks with normally distributed samples and then runs
 * Gram-Schmidt over them twice in place; apply only reads the outcome. Draws are taken in one
 * thread and each parallel task writes values of its own, so the number of threads doesn't change
 * the matrix.
 */
#include "vector/ivf/rotation.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/assert.h"
#include "base/fork_join.h"
#include "base/logarithm.h"
#include "base/trigonometry.h"
#include "vector/space/xorshift.h"

namespace korvel::vector {

static constexpr size_t BLOCK_ROWS = Rotation::BLOCK_ROWS;

}  // namespace korvel::vector

#define KORVEL_SIMD_LOOPS "vector/ivf/rotation_loops.h"
#include "vector/simd/simd_variants.h"

namespace korvel::vector {

namespace {

constexpr size_t SAMPLE_PAIRS_PER_TASK = 1024;
// An odd number would leave the last sample of a batch without its second draw.
constexpr size_t DRAWS_TOGETHER = size_t{1} << 15;  // even

}  // namespace

Rotation::Rotation(uint32_t dim, uint64_t seed) : dim_(dim) {
  const size_t blocks = (size_t{dim} + BLOCK_ROWS - 1) / BLOCK_ROWS;
  // Rounds up to whole blocks: 20 dimensions take 2 blocks or 640 values, and rows 20 to 31 stay
  // zero.
  blocks_.resize(blocks * BLOCK_ROWS * dim);
  fill_with_normal_samples(seed);
  // One pass of Gram-Schmidt in 32-bit floats leaves random rows only roughly orthogonal.
  orthonormalise();
  orthonormalise();
}

void Rotation::fill_with_normal_samples(uint64_t seed) {
  const size_t samples = size_t{dim_} * dim_;
  // An odd number of samples still needs whole pairs: dimension 3 has 9 samples but 10 draws, and
  // the tenth sample is dropped below.
  std::vector<uint64_t> draws(std::min(samples + samples % 2, DRAWS_TOGETHER));
  Xorshift random(seed);
  for (size_t first = 0; first < samples; first += draws.size()) {
    for (uint64_t& draw : draws) draw = random.next();
    // Two draws give two samples, which follow one another from row to row.
    const size_t pairs = (std::min(draws.size(), samples - first) + 1) / 2;
    base::ForkJoinPool::shared().parallel_ranges(
        pairs, SAMPLE_PAIRS_PER_TASK, [&](size_t begin, size_t end) {
          for (size_t i = 2 * begin; i < 2 * end; i += 2) {
            // The Box-Muller transform takes a logarithm of this, so 0 must not get through. The
            // limit keeps the radius below 7.5.
            const double distance = std::max(Xorshift::fraction(draws[i]), 1e-12);
            const double radius = std::sqrt(-2 * base::natural_log(distance));
            const auto [sine, cosine] =
                base::sine_cosine(Xorshift::fraction(draws[i + 1]) * (2 * std::numbers::pi));
            const size_t sample = first + i;
            blocks_[index_of(sample / dim_, sample % dim_)] = static_cast<float>(radius * cosine);
            if (sample + 1 < samples)
              blocks_[index_of((sample + 1) / dim_, (sample + 1) % dim_)] =
                  static_cast<float>(radius * sine);
          }
        });
  }
}

void Rotation::orthonormalise() {
  std::vector<float> rows(BLOCK_ROWS * dim_);
  std::vector<double> wide(BLOCK_ROWS * dim_);
  const size_t block_values = BLOCK_ROWS * dim_;
  for (size_t first = 0; first < dim_; first += BLOCK_ROWS) {
    float* const block = blocks_.data() + first * dim_;
    const size_t count = std::min(BLOCK_ROWS, dim_ - first);
    for (size_t row = 0; row < count; ++row) {
      float* const values = rows.data() + row * dim_;
      double squares = -0.0;
      for (size_t i = 0; i < dim_; ++i) {
        // By now the rows before this one in the block have taken their parts from it, so only its
        // length is left to set.
        values[i] = block[i * BLOCK_ROWS + row];
        squares += double{values[i]} * double{values[i]};
      }
      // A row of zeros has no direction; it stays zero instead of being divided by zero.
      const float scale = squares > 0 ? static_cast<float>(1 / std::sqrt(squares)) : 0;
      for (size_t i = 0; i < dim_; ++i) wide[row * dim_ + i] = values[i] *= scale;
      // This spoils the finished rows of the block, which are put back below.
      if (row + 1 < count)
        KORVEL_SIMD_CALL(remove_parts(values, wide.data() + row * dim_, 1, dim_, block));
    }
    for (size_t i = 0; i < dim_; ++i)
      for (size_t row = 0; row < count; ++row) block[i * BLOCK_ROWS + row] = rows[row * dim_ + i];

    // Each later row loses its part along these, as it has lost those along all before.
    const size_t later = (dim_ - first - 1) / BLOCK_ROWS;
    base::parallel_for(later, [&](size_t i) {
      KORVEL_SIMD_CALL(
          remove_parts(rows.data(), wide.data(), count, dim_, block + (i + 1) * block_values));
    });
  }
}

void Rotation::apply(std::span<const float> from, std::span<float> to) const {
  KORVEL_ASSERT(from.size() == to.size(), "a rotated vector is as long as the given one");
  if (dim_ == 0) return;
  // `from` isn't read after this copy, so `to` may be the same memory.
  const std::vector<double> wide(from.begin(), from.end());
  KORVEL_SIMD_CALL(rotate(blocks_.data(), dim_, wide.data(), from.size() / dim_, to.data()));
}

}  // namespace korvel::vector
