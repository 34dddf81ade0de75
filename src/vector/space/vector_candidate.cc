/*
 * Orders found vectors and trims the list that BestScores gathers: offers pile up, cut() drops all
 * but the best, and take() sorts what remains.
 */
#include "vector/space/vector_candidate.h"

#include <algorithm>
#include <tuple>

#include "base/total_order.h"

namespace korvel::vector {

namespace {

bool stands_before(const BestScores::Entry& a, const BestScores::Entry& b) {
  return a.rank != b.rank ? a.rank > b.rank : a.number < b.number;
}

}  // namespace

bool ranks_before(const VectorCandidate& a, const VectorCandidate& b) {
  const auto rank = [](const VectorCandidate& candidate) {
    // Complementing the key makes the highest score the smallest, so one ascending comparison
    // covers all three parts.
    return std::tuple(~base::total_order_key(candidate.score), candidate.key.identity,
                      candidate.key.scope.value_or(0));
  };
  return rank(a) < rank(b);
}

// Needs a limit above 0 and at least that many entries. Later offers that only equal worst_ lose,
// as their numbers are higher.
void BestScores::cut() {
  const auto last = entries_.begin() + static_cast<ptrdiff_t>(limit_) - 1;
  std::ranges::nth_element(entries_, last, stands_before);
  worst_ = last->rank;
  is_full_ = true;
  entries_.resize(limit_);
}

std::vector<BestScores::Entry> BestScores::take() && {
  if (entries_.size() > limit_) cut();
  std::ranges::sort(entries_, stands_before);
  return std::move(entries_);
}

}  // namespace korvel::vector
