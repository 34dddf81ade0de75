// Probes an index whose leaves and vectors are in memory, and what to measure that by, for tests
// and benchmarks.
#pragma once

#include <algorithm>
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "vector/ivf/ivf_leaf.h"
#include "vector/ivf/ivf_probe.h"
#include "vector/space/flat_index.h"
#include "vector/space/vector_error.h"
#include "vector/space/vector_record.h"

namespace korvel::vector {

inline IvfProbeResult probe_memory(const IvfProber& prober, const std::vector<IvfLeaf>& leaves,
                                   const VectorSet& records, std::span<const float> query,
                                   uint64_t k, ScopeSelector selector,
                                   const std::optional<IvfProber::Filter>& filter,
                                   const IvfSearchParams& params) {
  using Leaf = std::shared_ptr<const IvfLeaf>;
  const auto load_leaf = [&](uint32_t id) -> std::expected<Leaf, VectorError> {
    return Leaf(Leaf(), &leaves[id]);  // owns nothing
  };
  const auto load_record = [&](uint32_t index,
                               std::span<float> to) -> std::expected<void, VectorError> {
    std::ranges::copy(records.values(index), to.begin());
    return {};
  };
  return prober.probe(query, k, selector, filter, params, load_leaf, load_record).value();
}

// A filter that admits one document in ten.
inline constexpr auto one_in_ten = [](const index::DocVersionId& document) {
  return document.log_position % 10 == 0;
};

// Exact search over all vectors, or over those of one_in_ten.
inline FlatVectorIndex exact_index(const VectorSet& records, VectorMetric metric,
                                   bool is_filtered) {
  VectorSet admitted(records.dimension());
  for (size_t i = 0; i < records.size(); ++i) {
    if (is_filtered && !one_in_ten(records.key(i).identity)) continue;
    std::ranges::copy(records.values(i), admitted.append(records.key(i)).begin());
  }
  return FlatVectorIndex::create(std::move(admitted), metric).value();
}

}  // namespace korvel::vector
