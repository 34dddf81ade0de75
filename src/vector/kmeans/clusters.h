// Vectors ordered by the centroid that each is assigned to. Plain values.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace korvel::vector {

struct Clusters {
  Clusters(std::span<const uint32_t> assigned, size_t centroids)
      : starts(centroids + 1), members(assigned.size()) {
    for (const uint32_t centroid : assigned) ++starts[centroid + 1];
    for (size_t i = 0; i < centroids; ++i) starts[i + 1] += starts[i];
    std::vector<uint32_t> next(starts.begin(), starts.end() - 1);
    for (uint32_t i = 0; i < assigned.size(); ++i) members[next[assigned[i]]++] = i;
  }

  // Ascending.
  std::span<const uint32_t> operator[](size_t centroid) const {
    return std::span(members).subspan(starts[centroid], starts[centroid + 1] - starts[centroid]);
  }

  std::vector<uint32_t> starts;  // of each centroid's vectors in `members`, and their end
  std::vector<uint32_t> members;
};

}  // namespace korvel::vector
