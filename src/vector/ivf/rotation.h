// The random rotation behind the one-bit codes. It is never stored: whoever needs it makes it anew
// from the model's dimension and seed, on any machine, and gets the same matrix to the last bit,
// which the codes written long ago rely on.
//
// Threads: immutable once made; any number may apply it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace korvel::vector {

class Rotation {
 public:
  // Rows are kept in blocks of this many, column by column, and worked on side by side.
  static constexpr size_t BLOCK_ROWS = 16;

  // Takes time that grows with the cube of the dimension: keep it.
  Rotation(uint32_t dim, uint64_t seed);

  uint32_t dim() const { return dim_; }

  // The component `column` of row `row`.
  float at(size_t row, size_t column) const { return blocks_[index_of(row, column)]; }

  // Rotates the vectors of `dim` values that lie end to end in `from`; `to` is as long.
  void apply(std::span<const float> from, std::span<float> to) const;

 private:
  size_t index_of(size_t row, size_t column) const {
    return (row / BLOCK_ROWS * dim_ + column) * BLOCK_ROWS + row % BLOCK_ROWS;
  }

  void fill_with_normal_samples(uint64_t seed);
  void orthonormalise();

  uint32_t dim_;
  std::vector<float> blocks_;  // the last one filled up with rows of zeros
};

}  // namespace korvel::vector
