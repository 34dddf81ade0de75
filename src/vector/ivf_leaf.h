// The vectors that the index assigned to one leaf, each with two compressed codes of its residual,
// the difference to the leaf's centroid: one bit and eight bits a dimension. The codes of all
// entries lie end to end.
//
// Plain values; any number of threads may read them.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "vector/vector_record.h"

namespace korvel::vector {

// Scales and corrects estimates from the one-bit code.
struct SignCodeFactors {
  float residual_norm = 0;
  float code_dot = 0;  // of the rotated unit residual and its signs
  float vector_norm = 0;
  float residual_dot_centroid = 0;
};

// The same for the eight-bit code.
struct ByteCodeFactors {
  float scale = 0;
  float vector_norm = 0;
  float residual_dot_centroid = 0;
};

struct IvfLeafEntry {
  VectorKey key;
  uint32_t record_index = 0;  // in the segment's vectors, ordered by key
  SignCodeFactors sign_factors;
  ByteCodeFactors byte_factors;
};

struct IvfLeaf {
  explicit IvfLeaf(uint32_t dimension) : dimension(dimension) {}

  uint32_t dimension;
  std::vector<IvfLeafEntry> entries;
  std::vector<uint64_t> sign_words;  // bit i % 64 of word i / 64 is the sign of component i
  std::vector<int8_t> byte_codes;

  size_t size() const { return entries.size(); }
  size_t words_per_entry() const { return (size_t{dimension} + 63) / 64; }
  std::span<const uint64_t> signs(size_t entry) const {
    return std::span(sign_words).subspan(entry * words_per_entry(), words_per_entry());
  }
  std::span<const int8_t> bytes(size_t entry) const {
    return std::span(byte_codes).subspan(entry * dimension, dimension);
  }
};

}  // namespace korvel::vector
