#include "vector/ivf/open_choice.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <utility>

#define KORVEL_SIMD_LOOPS "vector/ivf/open_choice_loops.h"
#include "vector/simd/simd_variants.h"

namespace korvel::vector {
namespace {

// Two ranks that are more than this many times their greatest error apart stand in their true
// order: twice, and an eighth more for rounding the limits themselves.
constexpr float APART = 2.25F;

}  // namespace

void OpenChoice::number_candidates(size_t count) {
  ranks.resize(count);
  candidates.resize(count);
  std::iota(candidates.begin(), candidates.end(), 0);
}

void OpenChoice::settle(std::vector<uint32_t>& chosen) {
  if (missing == 0) return;
  const float reached = reached_by_missing();
  OpenChoice left{.ranks = {}, .candidates = {}, .missing = missing, .error = error};
  // The padding of `ranks` is -infinity and must stay below the limit.
  const float limit = std::max(reached - APART * error, std::numeric_limits<float>::lowest());
  std::vector<uint32_t> found(ranks.size());
  found.resize(KORVEL_SIMD_CALL(find_at_least(ranks.data(), ranks.size(), limit, found.data())));
  for (const uint32_t i : found) {
    if (ranks[i] > reached + APART * error) {
      chosen.push_back(candidates[i]);
      --left.missing;
    } else {
      left.push_back(ranks[i], candidates[i]);
    }
  }
  if (left.candidates.size() == left.missing) {
    chosen.insert(chosen.end(), left.candidates.begin(), left.candidates.end());
    left.missing = 0;
  }
  *this = std::move(left);
}

// The highest number that `missing` ranks reach.
float OpenChoice::reached_by_missing() {
  const size_t count = candidates.size();
  ranks.resize(padded(count), -std::numeric_limits<float>::infinity());
  const auto count_at_least = [&](float limit) {
    return KORVEL_SIMD_CALL(count_at_least(ranks.data(), ranks.size(), limit));
  };
  float low = 0;
  float high = 0;
  KORVEL_SIMD_CALL(find_range(ranks.data(), count, low, high));
  if (count_at_least(high) >= missing) return high;
  // From here on `missing` ranks reach `low`, and fewer reach `high`.
  for (;;) {
    const auto middle = static_cast<float>((double{low} + high) / 2);
    if (middle <= low || middle >= high) return low;
    const size_t reached = count_at_least(middle);
    (reached >= missing ? low : high) = middle;
    if (reached == missing) return low;
  }
}

}  // namespace korvel::vector
