// Forward search in ascending arrays: near targets cost a step or two, far ones a logarithm of the
// distance.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

namespace korvel::algebra {

// Index of the first value at or after `target` among those from `from` on; values.size() when
// there is none.
inline size_t gallop(std::span<const uint32_t> values, size_t from, uint32_t target) {
  size_t step = 1;
  size_t low = from;
  while (low < values.size() && values[low] < target) {
    const size_t next = low + step;
    if (next >= values.size() || values[next] >= target) {
      const auto begin = values.begin() + static_cast<ptrdiff_t>(low + 1);
      const auto end = values.begin() + static_cast<ptrdiff_t>(std::min(next, values.size()));
      return static_cast<size_t>(std::lower_bound(begin, end, target) - values.begin());
    }
    low = next;
    step *= 2;
  }
  return low;
}

}  // namespace korvel::algebra
