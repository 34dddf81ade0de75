// Who writes a namespace, for routing queries to its unsealed documents: what its lease said a
// short while ago.
//
// The cache reads leases on threads of its own, and callers share a reading. So a bucket that hangs
// costs a query a second at most, and a limited number of threads. A bucket that is only slow costs
// it no more than the time of the readings before its own.
//
// Threads: any. The lock is not held across a read of a lease.
#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/clock.h"
#include "base/thread.h"
#include "server/lease/lease_backend.h"

namespace korvel::server {

class HolderCache {
 public:
  // For how long a reading is waited for once it has begun. One that hasn't is waited for until no
  // other has been answered for as long.
  static constexpr std::chrono::seconds PATIENCE{1};
  // But no longer than this.
  static constexpr std::chrono::seconds QUEUE_PATIENCE{5};
  // Every query for a namespace at rest reads its lease, and a far bucket takes its time for each.
  static constexpr size_t READERS_MAX = 64;

  struct Writer {
    std::string address;
    uint64_t expires_at_ms = 0;
  };

  // The first reading starts the first thread.
  HolderCache(LeaseBackend& leases, const base::Clock& clock, std::chrono::nanoseconds age_max)
      : leases_(leases), clock_(clock), age_max_(age_max) {}
  HolderCache(const HolderCache&) = delete;
  HolderCache& operator=(const HolderCache&) = delete;
  // Waits for the readings that are under way.
  ~HolderCache();

  // None if nobody has documents that the bucket lacks. While the lease can't be read, its last
  // holder stands in for the present one: who is no longer the writer says so when asked.
  Result<std::optional<Writer>> writer(const std::string& name);
  Result<std::optional<std::string>> writer_holder(const std::string& name);
  // From now on only readings count that begin later.
  void forget_holder(const std::string& name);

 private:
  struct Reading {
    std::string name;
    std::chrono::nanoseconds begun_at;  // until a reader takes it, when it was asked for
    bool is_taken = false;
    bool ended = false;
    std::optional<std::optional<Writer>> found{};  // none if it failed
  };
  struct Entry {
    std::shared_ptr<Reading> latest{};
    std::shared_ptr<Reading> last_successful{};
  };

  // These two with the lock held.
  std::shared_ptr<Reading> begin_reading(const std::string& name);
  bool is_awaited(const Reading& reading) const;
  void read_leases();

  LeaseBackend& leases_;
  const base::Clock& clock_;
  const std::chrono::nanoseconds age_max_;

  std::mutex mutex_;  // guards the fields below, and the readings
  std::unordered_map<std::string, Entry> entries_;
  std::deque<std::shared_ptr<Reading>> waiting_;
  std::chrono::nanoseconds answered_at_{};  // any reading
  size_t idle_readers_ = 0;
  bool stopping_ = false;
  std::condition_variable begun_;
  std::condition_variable ended_;
  std::vector<base::Thread> readers_;
};

}  // namespace korvel::server
