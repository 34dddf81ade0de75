// Checks that the leaves of an index hold each of its vectors exactly once. It takes them one by
// one, so that a stored index can be checked without being kept in memory.
//
// Threads: one at a time.
#pragma once

#include <cstddef>
#include <expected>
#include <vector>

#include "base/function_ref.h"
#include "vector/ivf/ivf_leaf.h"
#include "vector/space/vector_error.h"

namespace korvel::vector {

class LeafClaims {
 public:
  explicit LeafClaims(size_t record_count) : claimed_(record_count) {}

  // `key_of` gives the key of a vector by its place in key order.
  std::expected<void, VectorError> claim(const IvfLeaf& leaf,
                                         base::FunctionRef<VectorKey(size_t)> key_of);
  // After the last leaf.
  std::expected<void, VectorError> finish() const;

 private:
  std::vector<bool> claimed_;
  size_t claims_ = 0;
};

}  // namespace korvel::vector
