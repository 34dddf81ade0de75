// Wall-clock time as expiry times use it: signed nanoseconds since the Unix epoch, 0 when the clock
// stands before it.
#pragma once

#include <cstdint>
#include <ctime>

namespace peladb {

inline int64_t wall_clock(clockid_t clock = CLOCK_REALTIME) {
  timespec now{};
  if (clock_gettime(clock, &now) != 0 || now.tv_sec < 0) return 0;
  return static_cast<int64_t>(now.tv_sec) * 1'000'000'000 + now.tv_nsec;
}

// Up to a few milliseconds behind, and several times cheaper: one call for each read.
inline int64_t coarse_wall_clock() { return wall_clock(CLOCK_REALTIME_COARSE); }

}  // namespace peladb
