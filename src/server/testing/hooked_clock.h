// A clock by which a test gets in between the steps of an operation that reads the time.
#pragma once

#include <functional>
#include <mutex>
#include <utility>

#include "base/testing/manual_clock.h"

namespace korvel::server {

class HookedClock final : public base::Clock {
 public:
  uint64_t wall_ms() const override { return time.wall_ms(); }
  std::chrono::nanoseconds monotonic() const override {
    std::function<void()> due;
    {
      const std::lock_guard lock(mutex_);
      if (hook_ && --readings_left_ == 0) due = std::exchange(hook_, nullptr);
    }
    if (due) due();
    return time.monotonic();
  }

  // Runs `hook` once, on the thread that reads the monotonic time for the `reading`th time from
  // now.
  void at_reading(int reading, std::function<void()> hook) {
    const std::lock_guard lock(mutex_);
    readings_left_ = reading;
    hook_ = std::move(hook);
  }

  base::ManualClock time;

 private:
  mutable std::mutex mutex_;
  mutable int readings_left_ = 0;
  mutable std::function<void()> hook_;
};

}  // namespace korvel::server
