// Exact search over the vectors of a segment or of the unsealed tail.
//
// Threads: immutable once built; any number may search.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "base/function_ref.h"
#include "vector/space/vector_candidate.h"
#include "vector/space/vector_error.h"
#include "vector/space/vector_record.h"

namespace korvel::vector {

class FlatVectorIndex {
 public:
  // Orders the vectors by key. Refuses a dimension of 0.
  static std::expected<FlatVectorIndex, VectorError> create(VectorSet records, VectorMetric metric);

  using Filter = base::FunctionRef<bool(const index::DocVersionId&)>;

  // The best `k` of the vectors that `selector` and `filter` admit, best first.
  std::expected<std::vector<VectorCandidate>, VectorError> search(
      std::span<const float> query, uint64_t k, ScopeSelector selector,
      const std::optional<Filter>& filter = std::nullopt) const;

  const VectorSet& records() const { return records_; }
  VectorMetric metric() const { return metric_; }

 private:
  FlatVectorIndex(VectorSet records, VectorMetric metric)
      : records_(std::move(records)), metric_(metric) {}

  VectorSet records_;
  VectorMetric metric_;
};

}  // namespace korvel::vector
