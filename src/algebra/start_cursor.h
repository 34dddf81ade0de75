// A place in the ascending starts of one argument's windows in the current document.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

#include "algebra/gallop.h"

namespace korvel::algebra {

struct StartCursor {
  static constexpr size_t NEAR = 8;

  std::span<const uint32_t> starts = {};
  size_t at = 0;

  bool at_end() const { return at >= starts.size(); }
  uint32_t start() const { return starts[at]; }

  // Moves forward to the first start at or after `target`; false when there is none.
  bool seek(uint32_t target) {
    if (at_end()) return false;
    if (starts[at] >= target) return true;
    // Consecutive starts, as those of `[]`, lead straight to the target.
    const size_t guess = at + (target - starts[at]);
    if (guess < starts.size() && starts[guess] == target) {
      at = guess;
      return true;
    }
    // Most targets are near, and a plain walk to them mispredicts once.
    const size_t near_end = std::min(at + NEAR, starts.size());
    do {
      ++at;
    } while (at < near_end && starts[at] < target);
    if (at == near_end) at = gallop(starts, at, target);
    return !at_end();
  }
};

}  // namespace korvel::algebra
