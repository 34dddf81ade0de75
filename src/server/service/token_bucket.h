// Holds the bundles that a node serves to an average rate, with bursts of one second's worth. It
// goes into debt, so that a chunk of any size is only delayed. Any thread may call.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <utility>

#include "base/clock.h"

namespace korvel::server {

class TokenBucket {
 public:
  // 0 megabits a second: no limit.
  TokenBucket(uint64_t mbps, const base::Clock& clock)
      : clock_(clock), bytes_per_second_(static_cast<double>(mbps) * 125'000) {}

  // How long to wait before sending that many.
  std::chrono::nanoseconds take(uint64_t bytes) {
    if (bytes_per_second_ == 0) return {};
    const std::lock_guard lock(mutex_);
    const std::chrono::nanoseconds now = clock_.monotonic();
    const Seconds elapsed = now - std::exchange(refilled_at_, now);
    level_ = std::min(level_ + elapsed.count() * bytes_per_second_, bytes_per_second_) -
             static_cast<double>(bytes);
    return std::chrono::round<std::chrono::nanoseconds>(
        Seconds(std::max(-level_, 0.0) / bytes_per_second_));
  }

 private:
  using Seconds = std::chrono::duration<double>;

  const base::Clock& clock_;
  const double bytes_per_second_;

  std::mutex mutex_;  // guards the two below
  double level_ = bytes_per_second_;
  std::chrono::nanoseconds refilled_at_ = clock_.monotonic();
};

}  // namespace korvel::server
