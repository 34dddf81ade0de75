// Which newcomers a full cache takes in, at the cost of what it would evict next.
//
// A cache that takes in all of them and is asked in turn for more than it holds evicts each entry
// shortly before it is wanted again, and serves nothing. So it takes in one in eight: it goes on
// serving most of what it has.
//
// When evictions come by more entries that nobody used than others, something else is asked for by
// now. Then the cache takes in all newcomers until they have replaced it once, one in two until
// they have done so again, and so on. So it soon holds what is asked for or, if that is too much, a
// part of it that lasts.
//
// Threads: any number at once ask; evictions are reported by one at a time.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>

namespace korvel::base {

class CacheAdmission {
 public:
  // To be asked once for each newcomer that there is no room for.
  bool admits() {
    // Multiples of the golden ratio spread evenly without a period: in requests that go round and
    // round, every one gets its turn.
    constexpr uint64_t GOLDEN_RATIO = 0x9E37'79B9'7F4A'7C15;
    return asked_.fetch_add(1, std::memory_order_relaxed) * GOLDEN_RATIO <= UINT64_MAX / one_in_;
  }

  // What an eviction dropped, and what it came by and spared because it was used. A cache that
  // never reports any always takes in one in eight.
  void note_eviction(uint64_t dropped_bytes, uint64_t spared_bytes, uint64_t budget_bytes) {
    dropped_bytes_ += dropped_bytes;
    spared_bytes_ += spared_bytes;
    const bool is_settled = one_in_ == ONE_IN_MAX;
    if (dropped_bytes_ < (is_settled ? budget_bytes / checks_ : budget_bytes)) return;
    if (!is_settled) {
      one_in_ = 2 * one_in_;
    } else if (dropped_bytes_ > spared_bytes_) {
      one_in_ = 1;
      // Of requests for many times the budget nothing lasts long: beginning anew doesn't help them.
      checks_ = std::max<uint64_t>(checks_ / 2, 1);
    } else {
      checks_ = CHECKS_MAX;
    }
    dropped_bytes_ = 0;
    spared_bytes_ = 0;
  }

 private:
  static constexpr uint64_t ONE_IN_MAX = 8;
  static constexpr uint64_t CHECKS_MAX = 8;

  std::atomic<uint64_t> asked_ = 0;
  std::atomic<uint64_t> one_in_ = ONE_IN_MAX;
  uint64_t checks_ = CHECKS_MAX;  // while the cache is replaced once
  // Since the last check, or since one_in_ changed.
  uint64_t dropped_bytes_ = 0;
  uint64_t spared_bytes_ = 0;
};

}  // namespace korvel::base
