/*
 * Builds a dim_ by dim_ matrix from a seed and multiplies vectors by it. The constructor fills
 * blocks_ with normal samples and then makes the rows orthonormal, in that order. After that apply
 * only reads them.
 */
#include "vector/rotation.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/assert.h"
#include "base/fork_join.h"
#include "base/logarithm.h"
#include "base/trigonometry.h"
#include "vector/xorshift.h"

namespace korvel::vector {

namespace {

constexpr size_t SAMPLE_PAIRS_PER_TASK = 1024;

}  // namespace

Rotation::Rotation(uint32_t dim, uint64_t seed) : dim_(dim) {
  // Rounds up to whole blocks: at 8 rows a block, a dim of 10 would take 2.
  const size_t blocks = (size_t{dim} + BLOCK_ROWS - 1) / BLOCK_ROWS;
  blocks_.resize(blocks * BLOCK_ROWS * dim);
  fill_with_normal_samples(seed);
  // Once leaves the rows orthogonal only as far as 32-bit values allow for random ones.
  orthonormalise();
  orthonormalise();
}

void Rotation::fill_with_normal_samples(uint64_t seed) {
  const size_t samples = size_t{dim_} * dim_;
  // Rounded up to whole pairs: a dim of 3 has 9 samples and takes 10 draws. They are drawn in
  // order before the work is split, so the tasks cannot change the matrix.
  std::vector<uint64_t> draws(samples + samples % 2);
  Xorshift random(seed);
  for (uint64_t& draw : draws) draw = random.next();

  // Two draws give two samples, which follow one another from row to row.
  base::ForkJoinPool::shared().parallel_ranges(
      draws.size() / 2, SAMPLE_PAIRS_PER_TASK, [&](size_t begin, size_t end) {
        for (size_t i = 2 * begin; i < 2 * end; i += 2) {
          // A fraction of 0 would have an infinite logarithm. The floor also keeps the radius
          // below about 7.44.
          const double distance = std::max(Xorshift::fraction(draws[i]), 1e-12);
          const double radius = std::sqrt(-2 * base::natural_log(distance));
          const auto [sine, cosine] =
              base::sine_cosine(Xorshift::fraction(draws[i + 1]) * (2 * std::numbers::pi));
          blocks_[index_of(i / dim_, i % dim_)] = static_cast<float>(radius * cosine);
          if (i + 1 < samples)
            blocks_[index_of((i + 1) / dim_, (i + 1) % dim_)] = static_cast<float>(radius * sine);
        }
      });
}

void Rotation::orthonormalise() {
  for (size_t row = 0; row < dim_; ++row) {
    double squares = -0.0;
    for (size_t i = 0; i < dim_; ++i) squares += double{at(row, i)} * double{at(row, i)};
    // A row of zeros stays zero instead of being divided by zero.
    const float scale = squares > 0 ? static_cast<float>(1 / std::sqrt(squares)) : 0;
    for (size_t i = 0; i < dim_; ++i) blocks_[index_of(row, i)] *= scale;

    // Each later row loses its part along this one, as it has lost those along all before.
    for (size_t later = row + 1; later < dim_; ++later) {
      // This row is already scaled to length 1, so the dot product needs no division.
      double sum = -0.0;
      for (size_t i = 0; i < dim_; ++i) sum += double{at(row, i)} * double{at(later, i)};
      const auto part = static_cast<float>(sum);
      for (size_t i = 0; i < dim_; ++i) blocks_[index_of(later, i)] -= at(row, i) * part;
    }
  }
}

void Rotation::apply(std::span<const float> from, std::span<float> to) const {
  KORVEL_ASSERT(from.size() == to.size(), "a rotated vector is as long as the given one");
  // With a step of 0 the loop below would not advance.
  if (dim_ == 0) return;
  // The vectors lie end to end. `to` must not overlap `from`, whose components are read again for
  // each row.
  for (size_t begin = 0; begin < from.size(); begin += dim_) {
    for (size_t row = 0; row < dim_; ++row) {
      double sum = -0.0;
      for (size_t i = 0; i < dim_; ++i) sum += double{at(row, i)} * double{from[begin + i]};
      to[begin + row] = static_cast<float>(sum);
    }
  }
}

}  // namespace korvel::vector
