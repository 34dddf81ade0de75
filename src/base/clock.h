// The time. Code whose behaviour depends on it (leases, grace periods, expiry) takes a Clock, so
// that a test can move it; code that only stamps something calls wall_clock_ns(). Any thread may.
#pragma once

#include <chrono>
#include <cstdint>

namespace korvel::base {

// Nanoseconds since the Unix epoch, 0 while the system's clock stands before it.
int64_t wall_clock_ns();
// Up to a few milliseconds behind, and several times cheaper.
int64_t coarse_wall_clock_ns();

class Clock {
 public:
  virtual ~Clock() = default;

  // Milliseconds since the Unix epoch. It can jump, also backwards.
  virtual uint64_t wall_ms() const = 0;
  // Time since some fixed moment. It never goes back and runs on while the machine is suspended: a
  // lease expires for everybody else during that time too.
  virtual std::chrono::nanoseconds monotonic() const = 0;

  static const Clock& system();
};

}  // namespace korvel::base
