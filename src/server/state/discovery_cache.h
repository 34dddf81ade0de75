// The names that the bucket was just asked for in vain, so that calls for a namespace that does not
// exist cost one request an interval.
//
// Threads: any.
#pragma once

#include <chrono>
#include <cstddef>
#include <mutex>
#include <string>
#include <unordered_map>

#include "base/clock.h"

namespace korvel::server {

class DiscoveryCache {
 public:
  DiscoveryCache(const base::Clock& clock, std::chrono::nanoseconds lifetime)
      : clock_(clock), lifetime_(lifetime) {}

  bool known_absent(const std::string& name) {
    const std::lock_guard lock(mutex_);
    const auto found = missed_at_.find(name);
    return found != missed_at_.end() && !expired(found->second);
  }

  void note_absent(const std::string& name) {
    const std::lock_guard lock(mutex_);
    if (missed_at_.size() >= NAMES_MAX)
      std::erase_if(missed_at_, [&](const auto& miss) { return expired(miss.second); });
    if (missed_at_.size() >= NAMES_MAX) missed_at_.clear();
    missed_at_[name] = clock_.monotonic();
  }

 private:
  static constexpr size_t NAMES_MAX = 4096;

  bool expired(std::chrono::nanoseconds missed_at) const {
    return clock_.monotonic() - missed_at >= lifetime_;
  }

  const base::Clock& clock_;
  const std::chrono::nanoseconds lifetime_;
  std::mutex mutex_;
  std::unordered_map<std::string, std::chrono::nanoseconds> missed_at_;
};

}  // namespace korvel::server
