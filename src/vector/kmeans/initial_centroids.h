// Chooses the points that training starts from, far from one another: the chance of a point grows
// with its squared distance to those chosen before it.
//
// A function without state; any thread may call it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "vector/space/points.h"

namespace korvel::vector {

// The numbers of `count` of the points, of which there is at least one. Points that hold the same
// values can come up several times.
std::vector<uint32_t> choose_initial_centroids(const Points& points, size_t count, uint64_t seed);

}  // namespace korvel::vector
