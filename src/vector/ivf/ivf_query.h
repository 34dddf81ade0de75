// What a search needs to know of the leaves that it visits, and the estimates that define how it
// ranks their vectors. The fast way to the same ranking is in ivf_shortlist.h.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "vector/ivf/ivf_leaf.h"
#include "vector/ivf/rabitq_code.h"
#include "vector/space/vector_metric.h"

namespace korvel::vector {

// A visited leaf that holds vectors. Plain values.
struct ProbedLeaf {
  uint32_t id;
  std::shared_ptr<const IvfLeaf> leaf;
  // The entries that the search may find, ascending; none: all.
  std::optional<std::vector<uint32_t>> admitted;

  size_t candidates() const { return admitted ? admitted->size() : leaf->size(); }
  uint32_t entry_of(uint32_t candidate) const {
    return admitted ? (*admitted)[candidate] : candidate;
  }
};

// A query as the entries of one leaf see it. Gives the estimates that fix the order of candidates,
// one plain sum after the other.
//
// Threads: one at a time; lives no longer than what it was made from.
class LeafQuery {
 public:
  LeafQuery(const RabitqSpace& space, std::span<const float> query, double query_norm,
            std::span<const float> centroid);

  ScoreEstimate one_bit_estimate(const IvfLeaf& leaf, size_t entry);
  ScoreEstimate eight_bit_estimate(const IvfLeaf& leaf, size_t entry);

 private:
  const RabitqSpace* space_;
  double query_norm_;
  double query_dot_centroid_;
  std::vector<float> residual_;
  std::vector<float> rotated_residual_;  // made when it is first needed
  double residual_norm_ = 0;
};

}  // namespace korvel::vector
