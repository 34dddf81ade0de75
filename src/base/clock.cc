/*
 * Reads the system's clocks through one helper that turns seconds and nanoseconds into a single
 * count, and offers them as free functions and as a shared Clock.
 */
#include "base/clock.h"

#include <ctime>

namespace korvel::base {
namespace {

int64_t read_ns(clockid_t clock) {
  timespec now{};
  if (clock_gettime(clock, &now) != 0 || now.tv_sec < 0) return 0;
  return static_cast<int64_t>(now.tv_sec) * 1'000'000'000 + now.tv_nsec;
}

class SystemClock final : public Clock {
 public:
  uint64_t wall_ms() const override { return static_cast<uint64_t>(wall_clock_ns() / 1'000'000); }
  std::chrono::nanoseconds monotonic() const override {
    // CLOCK_MONOTONIC would stand still on Linux during suspension; CLOCK_BOOTTIME counts it.
    return std::chrono::nanoseconds(read_ns(CLOCK_BOOTTIME));
  }
};

}  // namespace

int64_t wall_clock_ns() { return read_ns(CLOCK_REALTIME); }

int64_t coarse_wall_clock_ns() { return read_ns(CLOCK_REALTIME_COARSE); }

const Clock& Clock::system() {
  static const SystemClock clock;
  return clock;
}

}  // namespace korvel::base
