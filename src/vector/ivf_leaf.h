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

// What scales and corrects an estimate from the one-bit code.
struct RabitqFactors {
  float residual_norm = 0;
  float code_dot = 0;  // of the rotated unit residual and its signs
  float vector_norm = 0;
  float residual_dot_centroid = 0;

  bool operator==(const RabitqFactors&) const = default;
};

// The same for the eight-bit code.
struct I8Factors {
  float scale = 0;
  float vector_norm = 0;
  float residual_dot_centroid = 0;

  bool operator==(const I8Factors&) const = default;
};

struct IvfLeafEntry {
  VectorKey key;
  uint32_t record_index = 0;  // in the segment's vectors, ordered by key
  RabitqFactors rabitq;
  I8Factors i8;

  bool operator==(const IvfLeafEntry&) const = default;
};

struct IvfLeaf {
  explicit IvfLeaf(uint32_t dim) : dim(dim) {}

  uint32_t dim;
  std::vector<IvfLeafEntry> entries;
  std::vector<uint64_t> rabitq_words;  // bit i % 64 of word i / 64 is the sign of component i
  std::vector<int8_t> i8_codes;

  size_t size() const { return entries.size(); }
  size_t words_per_entry() const { return (size_t{dim} + 63) / 64; }
  std::span<const uint64_t> rabitq_bits(size_t entry) const {
    return std::span(rabitq_words).subspan(entry * words_per_entry(), words_per_entry());
  }
  std::span<const int8_t> i8_code(size_t entry) const {
    return std::span(i8_codes).subspan(entry * dim, dim);
  }

  bool operator==(const IvfLeaf&) const = default;
};

}  // namespace korvel::vector
