/*
 * Scores single entries of a leaf from their one-bit or eight-bit codes. The constructor computes
 * what all entries share, the query's residual and its product with the centroid, so a leaf passed
 * to either estimate must be the one with that centroid.
 */
#include "vector/ivf/ivf_query.h"

#include <algorithm>
#include <functional>

#include "vector/ivf/i8_code.h"

namespace korvel::vector {
namespace {

// Widening one factor makes each product exact in double, so only the additions round. `b` must be
// no shorter than `a`.
double dot(std::span<const float> a, std::span<const float> b) {
  double sum = 0;
  for (size_t i = 0; i < a.size(); ++i) sum += double{a[i]} * b[i];
  return sum;
}

}  // namespace

LeafQuery::LeafQuery(const RabitqSpace& space, std::span<const float> query, double query_norm,
                     std::span<const float> centroid)
    : space_(&space),
      query_norm_(query_norm),
      query_dot_centroid_(dot(query, centroid)),
      residual_(query.size()) {
  std::ranges::transform(query, centroid, residual_.begin(), std::minus());
}

ScoreEstimate LeafQuery::one_bit_estimate(const IvfLeaf& leaf, size_t entry) {
  // Empty means not rotated yet: the first call pays for the rotation and later ones reuse it.
  if (rotated_residual_.empty()) {
    rotated_residual_.resize(residual_.size());
    space_->rotation.apply(residual_, rotated_residual_);
    residual_norm_ = norm(residual_);
  }
  const std::vector<uint64_t> bits = leaf.rabitq.words(entry);
  const RabitqFactors factors = leaf.rabitq.factors(entry);
  return RabitqCode{bits, factors}.estimate(*space_, {rotated_residual_, residual_norm_},
                                            query_dot_centroid_, query_norm_);
}

ScoreEstimate LeafQuery::eight_bit_estimate(const IvfLeaf& leaf, size_t entry) {
  // Eight-bit codes are compared with the unrotated residual, so this path needs no rotation.
  const I8Code code{leaf.i8_code(entry), leaf.entries[entry].i8};
  return code.estimate(space_->metric, residual_, query_dot_centroid_, query_norm_);
}

}  // namespace korvel::vector
