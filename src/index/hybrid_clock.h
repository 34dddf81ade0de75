// Stamps every accepted document with the wall-clock millisecond of its write, refined by a counter
// so that the stamps of one clock ascend strictly even when the wall clock stands still or steps
// back. The node owns one clock for all its namespaces.
#pragma once

#include <compare>
#include <cstdint>
#include <mutex>

namespace korvel::index {

struct HlcTimestamp {
  uint64_t wall_ms = 0;  // since the Unix epoch
  uint32_t logical = 0;

  friend auto operator<=>(const HlcTimestamp&, const HlcTimestamp&) = default;
};

// Starts at (0, 0) with every process. Any number of threads may tick at once.
class Hlc {
 public:
  // `now_ms` is the caller's reading of the wall clock. Never returns the same stamp twice.
  HlcTimestamp tick(uint64_t now_ms);

 private:
  std::mutex mutex_;
  HlcTimestamp last_;
};

}  // namespace korvel::index
