// Finds the nearest of many centroids for each of many points. Most centroids are ruled out by a
// matrix product in 32 bits whose error has a proven bound; what it can't tell apart is measured
// exactly, so the answer is always that of comparing exact distances one by one.
//
// Threads: immutable once made; any number may search.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "vector/space/points.h"

namespace korvel::vector {

class NearestCentroid {
 public:
  // Keeps a view of `centroids`, vectors of `dim` values end to end.
  NearestCentroid(std::span<const float> centroids, uint32_t dim);

  // For each point from `first` on the centroid at the least distance, the first of those equally
  // near. A distance that is infinite or not a number is never the least; without another it is
  // centroid 0.
  void find(const Points& points, size_t first, std::span<uint32_t> nearest) const;

 private:
  struct Scratch;

  uint32_t find_exactly(std::span<const float> point, Scratch& scratch) const;
  uint32_t settle(std::span<const float> point, std::span<const float> ranks,
                  Scratch& scratch) const;

  std::span<const float> centroids_;
  size_t dim_;
  size_t count_;
  double longest_ = 0;          // norm of a centroid; infinite when one has no finite norm
  std::vector<float> panels_;   // of PANEL centroids each, component by component
  std::vector<float> offsets_;  // half the squared norm of each centroid, negated
};

}  // namespace korvel::vector
