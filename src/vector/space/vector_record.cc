/*
 * Appends vectors to a VectorSet and sorts it, keeping two arrays in step: the values of vector i
 * start at i * dimension_, so every key needs exactly dimension_ floats.
 */
#include "vector/space/vector_record.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace korvel::vector {

void VectorSet::reserve(size_t records) {
  keys_.reserve(records);
  values_.reserve(records * dimension_);
}

std::expected<void, VectorError> VectorSet::append(const VectorKey& key,
                                                   std::span<const float> values) {
  if (values.size() != dimension_)
    return std::unexpected(VectorError::dimension_mismatch(dimension_, values.size()));
  keys_.push_back(key);
  values_.insert(values_.end(), values.begin(), values.end());
  return {};
}

std::span<float> VectorSet::append(const VectorKey& key) {
  keys_.push_back(key);
  // The new components are 0 until the caller writes them. A later append may move the array and
  // leave this span dangling, unless enough was reserved.
  values_.resize(values_.size() + dimension_);
  return std::span(values_).last(dimension_);
}

void VectorSet::sort() {
  if (is_sorted()) return;
  // Sorts indices rather than keys, so that keys and values can be copied in one order.
  std::vector<uint32_t> order(keys_.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, {},
                           [&](uint32_t index) -> const VectorKey& { return keys_[index]; });

  VectorSet sorted(dimension_);
  sorted.reserve(size());
  for (const uint32_t index : order) {
    sorted.keys_.push_back(key(index));
    const std::span<const float> from = values(index);
    sorted.values_.insert(sorted.values_.end(), from.begin(), from.end());
  }
  *this = std::move(sorted);
}

}  // namespace korvel::vector
