#include "index/hybrid_clock.h"

#include <limits>

namespace korvel::index {

HlcTimestamp Hlc::tick(uint64_t now_ms) {
  const std::lock_guard lock(mutex_);
  if (now_ms > last_.wall_ms) {
    last_ = {now_ms, 0};
  } else if (last_.logical < std::numeric_limits<uint32_t>::max()) {
    ++last_.logical;
  } else {
    // The counter is spent: borrow the next millisecond rather than repeat a stamp.
    last_ = {last_.wall_ms + 1, 0};
  }
  return last_;
}

}  // namespace korvel::index
