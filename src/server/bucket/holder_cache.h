// Who writes a namespace, for routing queries to its unsealed documents: what its lease said a
// short while ago.
//
// The cache reads leases on threads of its own, one reading at a time for each namespace. So a
// bucket that hangs costs a query a second at most, and no more than a few threads.
//
// Threads: any. The lock is not held across a read of a lease.
#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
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
  // For how long after its begin a reading is waited for.
  static constexpr std::chrono::seconds PATIENCE{1};
  static constexpr size_t READERS_MAX = 8;

  struct Writer {
    std::string address;
    bool lapsed = false;  // the lease had run out when it was read
  };

  // The first reading starts the first thread.
  HolderCache(LeaseBackend& leases, const base::Clock& clock, std::chrono::nanoseconds age_max)
      : leases_(leases), clock_(clock), age_max_(age_max) {}
  HolderCache(const HolderCache&) = delete;
  HolderCache& operator=(const HolderCache&) = delete;
  // Waits for the readings that have begun.
  ~HolderCache();

  // None if nobody has documents that the bucket lacks. While the lease can't be read, its last
  // holder stands in for the present one: who is no longer the writer says so when asked.
  Result<std::optional<Writer>> writer(const std::string& name);
  Result<std::optional<std::string>> writer_holder(const std::string& name);
  void forget_holder(const std::string& name);

 private:
  // Stays where it is, once made.
  struct Entry {
    std::optional<Writer> writer{};
    std::optional<std::chrono::nanoseconds> read_at{};
    std::optional<std::chrono::nanoseconds> reading_since{};
  };

  // Both with the lock held.
  bool is_fresh(const Entry& entry) const;
  void add_reader_if_wanted();

  void read_leases();

  LeaseBackend& leases_;
  const base::Clock& clock_;
  const std::chrono::nanoseconds age_max_;

  std::mutex mutex_;  // guards the fields below
  std::unordered_map<std::string, Entry> entries_;
  std::deque<std::string> to_read_;
  size_t idle_readers_ = 0;
  bool stopping_ = false;
  std::condition_variable wake_;
  std::condition_variable read_;
  std::vector<base::Thread> readers_;
};

}  // namespace korvel::server
