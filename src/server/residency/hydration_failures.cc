#include "server/residency/hydration_failures.h"

#include <algorithm>

namespace korvel::server {
namespace {

constexpr std::chrono::seconds FIRST_BACK_OFF{30};
constexpr std::chrono::seconds BACK_OFF_MAX{900};

}  // namespace

std::chrono::seconds HydrationFailures::back_off(uint32_t attempts) {
  const uint32_t doublings = std::clamp(attempts, 1U, ATTEMPTS_AT_CEILING) - 1;
  return std::min(FIRST_BACK_OFF * (1 << doublings), BACK_OFF_MAX);
}

uint32_t HydrationFailures::record(const storage::SegmentRef& segment) {
  const std::lock_guard lock(mutex_);
  HydrationFailure& failure = failures_[segment];
  failure.last_failure = clock_.monotonic();
  return ++failure.attempts;
}

void HydrationFailures::clear(const storage::SegmentRef& segment) {
  const std::lock_guard lock(mutex_);
  failures_.erase(segment);
}

std::unordered_set<storage::SegmentRef> HydrationFailures::segments() const {
  const std::lock_guard lock(mutex_);
  std::unordered_set<storage::SegmentRef> failed;
  for (const auto& [segment, failure] : failures_) failed.insert(segment);
  return failed;
}

bool HydrationFailures::is_backing_off(const storage::SegmentRef& segment) const {
  const std::lock_guard lock(mutex_);
  const auto found = failures_.find(segment);
  return found != failures_.end() &&
         clock_.monotonic() - found->second.last_failure < back_off(found->second.attempts);
}

bool HydrationFailures::is_at_ceiling(const storage::SegmentRef& segment) const {
  const std::lock_guard lock(mutex_);
  const auto found = failures_.find(segment);
  return found != failures_.end() && found->second.attempts >= ATTEMPTS_AT_CEILING;
}

}  // namespace korvel::server
