// Which newcomers a full cache takes in: one in eight, at the cost of what it would evict next.
//
// A cache that takes in all of them and is asked in turn for more than it holds evicts each entry
// shortly before it is wanted again, and serves nothing. Like this it goes on serving most of what
// it has, and still comes to hold what is asked for from now on.
//
// Threads: any number at once.
#pragma once

#include <atomic>
#include <cstdint>

namespace korvel::base {

class CacheAdmission {
 public:
  static constexpr uint64_t ONE_IN = 8;

  // To be asked once for each newcomer that there is no room for.
  bool admits() {
    // Multiples of the golden ratio spread evenly without a period: in requests that go round and
    // round, every one gets its turn.
    constexpr uint64_t GOLDEN_RATIO = 0x9E37'79B9'7F4A'7C15;
    return asked_.fetch_add(1, std::memory_order_relaxed) * GOLDEN_RATIO < UINT64_MAX / ONE_IN;
  }

 private:
  std::atomic<uint64_t> asked_ = 0;
};

}  // namespace korvel::base
