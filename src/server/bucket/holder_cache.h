// Who writes a namespace, for routing queries to its unsealed documents: the holder of its lease as
// read a short while ago.
//
// Threads: any. The lock is not held across a read of the lease.
#pragma once

#include <chrono>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>

#include "base/clock.h"
#include "server/lease/lease_backend.h"

namespace korvel::server {

class HolderCache {
 public:
  HolderCache(LeaseBackend& leases, const base::Clock& clock, std::chrono::nanoseconds age_max)
      : leases_(leases), clock_(clock), age_max_(age_max) {}

  Result<std::optional<std::string>> writer_holder(const std::string& name);
  void forget_holder(const std::string& name);

 private:
  struct Entry {
    std::optional<std::string> holder;
    std::chrono::nanoseconds read_at;
  };

  LeaseBackend& leases_;
  const base::Clock& clock_;
  const std::chrono::nanoseconds age_max_;
  std::mutex mutex_;
  std::unordered_map<std::string, Entry> entries_;
};

}  // namespace korvel::server
