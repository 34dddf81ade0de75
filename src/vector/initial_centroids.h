// Chooses the points that training starts from, far from one another: the chance of a point grows
// with its squared distance to those chosen before it.
//
// A function without state; any thread may call it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace korvel::vector {

// The numbers of `count` points, of which there is at least one. Points that hold the same values
// can come up several times. `points` holds vectors of `dim` values end to end.
std::vector<uint32_t> choose_initial_centroids(std::span<const float> points, uint32_t dim,
                                               size_t count, uint64_t seed);

}  // namespace korvel::vector
