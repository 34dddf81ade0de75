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

  struct Failure {
    uint32_t attempts = 0;         // in a row
    std::chrono::seconds pause{};  // before the next one
  };

  explicit HydrationFailures(const base::Clock& clock) : clock_(clock) {}

  // The pause is 30 s after the first failure and doubles up to 15 minutes. It is 30 s while the
  // bucket doesn't answer: that may soon be over, and to try again costs little.
  Failure record(const storage::SegmentRef& segment, bool bucket_is_away);
  void clear(const storage::SegmentRef& segment);

  std::unordered_set<storage::SegmentRef> segments() const;
  bool is_backing_off(const storage::SegmentRef& segment) const;
  bool is_at_ceiling(const storage::SegmentRef& segment) const;

 private:
  struct Entry {
    Failure last;
    std::chrono::nanoseconds failed_at{};  // monotonic
  };

  const base::Clock& clock_;
  mutable std::mutex mutex_;
  std::unordered_map<storage::SegmentRef, Entry> failures_;
};

}  // namespace korvel::server
