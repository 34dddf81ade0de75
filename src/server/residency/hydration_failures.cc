/*
 * Counts the failures in a row of each segment and derives from the count how long it is left
 * alone. A record outlives its pause, so the count goes on until `clear` erases it.
 */
#include "server/residency/hydration_failures.h"

#include <algorithm>

namespace korvel::server {
namespace {

constexpr std::chrono::seconds FIRST_BACK_OFF{30};
constexpr std::chrono::seconds BACK_OFF_MAX{900};

// `attempts` must be at least 1, as 0 would wrap in the subtraction; `record` increments it first.
// Attempt 1 gives 30 s, attempt 3 gives 30 * 4 = 120 s, and attempt 6 would give 960 s but is cut
// to 900 s. Capping the doublings at 5 keeps the shift in range for large counts.
std::chrono::seconds back_off(uint32_t attempts) {
  const uint32_t doublings = std::min(attempts, HydrationFailures::ATTEMPTS_AT_CEILING) - 1;
  return std::min(FIRST_BACK_OFF * (1 << doublings), BACK_OFF_MAX);
}

}  // namespace

HydrationFailures::Failure HydrationFailures::record(const storage::SegmentRef& segment,
                                                     bool bucket_is_away) {
  const std::lock_guard lock(mutex_);
  Entry& entry = failures_[segment];
  entry.failed_at = clock_.monotonic();
  ++entry.last.attempts;
  entry.last.pause = bucket_is_away ? FIRST_BACK_OFF : back_off(entry.last.attempts);
  return entry.last;
}

void HydrationFailures::clear(const storage::SegmentRef& segment) {
  const std::lock_guard lock(mutex_);
  failures_.erase(segment);
}

std::unordered_set<storage::SegmentRef> HydrationFailures::segments() const {
  const std::lock_guard lock(mutex_);
  std::unordered_set<storage::SegmentRef> failed;
  for (const auto& [segment, entry] : failures_) failed.insert(segment);
  return failed;
}

bool HydrationFailures::is_backing_off(const storage::SegmentRef& segment) const {
  const std::lock_guard lock(mutex_);
  const auto found = failures_.find(segment);
  return found != failures_.end() &&
         clock_.monotonic() - found->second.failed_at < found->second.last.pause;
}

bool HydrationFailures::is_at_ceiling(const storage::SegmentRef& segment) const {
  const std::lock_guard lock(mutex_);
  const auto found = failures_.find(segment);
  return found != failures_.end() && found->second.last.attempts >= ATTEMPTS_AT_CEILING;
}

}  // namespace korvel::server
