// A clock that stands still until a test moves it. Any thread may read and move it.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

#include "base/clock.h"

namespace korvel::base {

class ManualClock final : public Clock {
 public:
  explicit ManualClock(uint64_t start_wall_ms = 1'700'000'000'000)
      : start_wall_ms_(start_wall_ms) {}

  uint64_t wall_ms() const override { return start_wall_ms_ + elapsed_ms_; }
  std::chrono::nanoseconds monotonic() const override {
    return std::chrono::milliseconds(elapsed_ms_);
  }

  void advance(std::chrono::milliseconds by) { elapsed_ms_ += by.count(); }

 private:
  const uint64_t start_wall_ms_;
  std::atomic<int64_t> elapsed_ms_{0};
};

}  // namespace korvel::base
