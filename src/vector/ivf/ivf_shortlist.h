// Takes a search from its leaves to the candidates that it may score exactly, without most of the
// sums that define the two rankings in between. Ranks are worked out nearly exactly, with a limit
// for their error; only what that limit leaves open, mostly nothing, takes the exact estimates of
// LeafQuery. Huge numbers and numbers that are none have no such limit: then there is no answer,
// and the caller ranks candidate by candidate.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "vector/ivf/ivf_query.h"
#include "vector/ivf/rabitq_code.h"
#include "vector/kmeans/centroid_model.h"

namespace korvel::vector {

// The centroids of the leaves as the rotation turns them: one rotation of the query then does for
// all leaves.
//
// Threads: immutable once made; any number may read it.
class RotatedCentroids {
 public:
  RotatedCentroids(const CentroidModel& model, const Rotation& rotation);

  // Filled up with zeros to the whole words of a code.
  std::span<const float> operator[](uint32_t leaf) const {
    return std::span(values_).subspan(leaf * padded_dim_, padded_dim_);
  }
  size_t padded_dim() const { return padded_dim_; }
  size_t heap_bytes() const { return values_.size() * sizeof(float); }

 private:
  size_t padded_dim_;
  std::vector<float> values_;
};

struct IvfPlace {
  uint32_t leaf_slot;
  uint32_t entry_index;
};

struct Contender {
  IvfPlace place;
  double limit;  // no exact score lies above it
};

// What remains when the `head` best candidates by their one-bit codes are ranked again by their
// eight-bit codes and the best `window` of them kept: a heap by their limits. `window` is at most
// `head`.
std::optional<std::vector<Contender>> shortlist(const CentroidModel& model,
                                                const RabitqSpace& space,
                                                const RotatedCentroids& rotated_centroids,
                                                std::span<const float> query,
                                                std::span<const ProbedLeaf> leaves, uint64_t head,
                                                uint64_t window);

}  // namespace korvel::vector
