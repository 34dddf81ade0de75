// Trains the centroids that partition a segment's vectors. The result depends on the points, their
// order and the seed alone, never on the machine or the number of threads.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace korvel::vector {

struct KmeansConfig {
  uint64_t iterations = 15;
  uint64_t max_sample = 65'536;  // points looked at, evenly spread over all of them
};

namespace kmeans {

// `points` and the result hold vectors of `dim` values end to end. At most `k` centroids: one for
// each point looked at if those are fewer.
std::vector<float> train(std::span<const float> points, uint32_t dim, uint64_t k, uint64_t seed,
                         const KmeansConfig& config);

// The centroid nearest to each point, the first of those equally near.
void assign_nearest(std::span<const float> points, std::span<const float> centroids, uint32_t dim,
                    std::span<uint32_t> nearest);

}  // namespace kmeans

}  // namespace korvel::vector
