// The vectors of a segment's documents, as they are stored, searched and indexed.
//
// Plain values; any number of threads may read them.
#pragma once

#include <algorithm>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <vector>

#include "index/stored_document.h"
#include "vector/space/vector_error.h"
#include "vector/space/vector_metric.h"

namespace korvel::vector {

// Names one vector of a segment and orders them: by document, then by scope, none first.
struct VectorKey {
  index::DocVersionId identity;
  std::optional<uint32_t> scope;  // none: the vector stands for its whole document

  friend auto operator<=>(const VectorKey&, const VectorKey&) = default;
};

struct VectorRecord {
  VectorKey key;
  std::vector<float> values;
};

// Many vectors of one dimension, their values end to end in one array.
class VectorSet {
 public:
  explicit VectorSet(uint32_t dimension) : dimension_(dimension) {}

  void reserve(size_t records);
  // Refuses a vector of another dimension.
  std::expected<void, VectorError> append(const VectorKey& key, std::span<const float> values);
  // The same for who writes the values in place.
  std::span<float> append(const VectorKey& key);

  uint32_t dimension() const { return dimension_; }
  size_t size() const { return keys_.size(); }
  const VectorKey& key(size_t index) const { return keys_[index]; }
  std::span<const float> values(size_t index) const {
    return std::span(values_).subspan(index * dimension_, dimension_);
  }
  // Of all vectors, end to end.
  std::span<const float> values() const { return values_; }

  bool is_sorted() const { return std::ranges::is_sorted(keys_); }
  // Orders the vectors by key; those of equal keys keep their order.
  void sort();

 private:
  uint32_t dimension_;
  std::vector<VectorKey> keys_;
  std::vector<float> values_;
};

}  // namespace korvel::vector
