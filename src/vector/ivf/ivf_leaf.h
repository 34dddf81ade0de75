// The vectors that the index assigned to one leaf, each with two compressed codes of its residual,
// the difference to the leaf's centroid: one bit and eight bits a dimension. The codes of all
// entries lie end to end. A search loads the leaves nearest to its query whole.
//
// Plain values; any number of threads may read them.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "vector/ivf/rabitq_codes.h"
#include "vector/space/vector_record.h"

namespace korvel::vector {

// What scales and corrects an estimate from the eight-bit code.
struct I8Factors {
  float scale = 0;
  float vector_norm = 0;
  float residual_dot_centroid = 0;

  bool operator==(const I8Factors&) const = default;
};

struct IvfLeafEntry {
  VectorKey key;
  uint32_t record_index = 0;  // in the segment's vectors, ordered by key
  I8Factors i8;

  bool operator==(const IvfLeafEntry&) const = default;
};

struct IvfLeaf {
  explicit IvfLeaf(uint32_t dim) : dim(dim), rabitq(dim) {}

  uint32_t dim;
  std::vector<IvfLeafEntry> entries;
  RabitqCodes rabitq;
  std::vector<int8_t> i8_codes;

  size_t size() const { return entries.size(); }
  std::span<const int8_t> i8_code(size_t entry) const {
    return std::span(i8_codes).subspan(entry * dim, dim);
  }

  bool operator==(const IvfLeaf&) const = default;
};

}  // namespace korvel::vector
