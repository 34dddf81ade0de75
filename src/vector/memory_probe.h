// Probes an index whose leaves and vectors are in memory, for tests and benchmarks.
#pragma once

#include <algorithm>
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "vector/ivf_leaf.h"
#include "vector/ivf_probe.h"
#include "vector/vector_error.h"
#include "vector/vector_record.h"

namespace korvel::vector {

// Leaf ids are places in `leaves` and record numbers are places in `records`, and neither is
// checked here, so both must belong to the prober's index. If the probe returns an error, value()
// throws.
inline IvfProbeResult probe_memory(const IvfProber& prober, const std::vector<IvfLeaf>& leaves,
                                   const VectorSet& records, std::span<const float> query,
                                   uint64_t k, ScopeSelector selector,
                                   const std::optional<IvfProber::Filter>& filter,
                                   const IvfSearchParams& params) {
  using Leaf = std::shared_ptr<const IvfLeaf>;
  const auto load_leaf = [&](uint32_t id) -> std::expected<Leaf, VectorError> {
    // An empty owner with a pointer to the leaf: nothing is counted or freed, so `leaves` must
    // outlive the pointers handed out.
    return Leaf(Leaf(), &leaves[id]);  // owns nothing
  };
  const auto load_record = [&](uint32_t index,
                               std::span<float> to) -> std::expected<void, VectorError> {
    // `to` must have room for a whole vector; the copy doesn't check.
    std::ranges::copy(records.values(index), to.begin());
    return {};
  };
  return prober.probe(query, k, selector, filter, params, load_leaf, load_record).value();
}

}  // namespace korvel::vector
