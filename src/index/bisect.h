// Binary search over anything that is numbered.
#pragma once

#include <cstddef>

namespace korvel::index {

// The first number below `count` for which `reached` holds, `count` when there is none. It must
// hold for all numbers behind that one.
template <typename Reached>
size_t first_where(size_t count, Reached reached) {
  size_t low = 0;
  size_t high = count;
  while (low < high) {
    const size_t middle = low + (high - low) / 2;
    if (reached(middle)) {
      high = middle;
    } else {
      low = middle + 1;
    }
  }
  return low;
}

}  // namespace korvel::index
