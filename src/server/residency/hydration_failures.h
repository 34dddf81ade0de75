// The segments whose last hydration failed, and when each may be tried again. Any thread may call.
#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <unordered_map>
#include <unordered_set>

#include "base/clock.h"
#include "storage/format/segment_ref.h"

namespace korvel::server {

class HydrationFailures {
 public:
  // From this many failures in a row on, the back-off is at its longest.
  static constexpr uint32_t ATTEMPTS_AT_CEILING = 6;

  // 30 s after the first failure, doubling up to 15 minutes.
  static std::chrono::seconds back_off(uint32_t attempts);

  explicit HydrationFailures(const base::Clock& clock) : clock_(clock) {}

  // Returns the number of failures in a row.
  uint32_t record(const storage::SegmentRef& segment);
  void clear(const storage::SegmentRef& segment);

  std::unordered_set<storage::SegmentRef> segments() const;
  bool is_backing_off(const storage::SegmentRef& segment) const;
  bool is_at_ceiling(const storage::SegmentRef& segment) const;

 private:
  struct HydrationFailure {
    std::chrono::nanoseconds last_failure{};  // monotonic
    uint32_t attempts = 0;
  };

  const base::Clock& clock_;
  mutable std::mutex mutex_;
  std::unordered_map<storage::SegmentRef, HydrationFailure> failures_;
};

}  // namespace korvel::server
