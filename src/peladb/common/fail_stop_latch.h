// Remembers the first durability failure of a database. From then on everything that would change
// the database checks the latch and refuses; reads go on. There is no way back but opening the
// database again.
//
// One latch a database, shared with everything that can fail to reach the disk. Any thread may
// call.
#pragma once

#include <atomic>
#include <mutex>
#include <string>

#include "peladb/common/db_error.h"

namespace peladb {

class FailStopLatch {
 public:
  // Only the first message is kept.
  void poison(std::string message);

  // Poisoned with the first failure's message, or success, which costs one load.
  Status check() const {
    if (!poisoned_.load(std::memory_order_acquire)) [[likely]]
      return {};
    return std::unexpected(error());
  }

  bool poisoned() const { return poisoned_.load(std::memory_order_acquire); }

 private:
  DbError error() const;

  std::atomic<bool> poisoned_{false};
  mutable std::mutex mutex_;
  std::string message_;  // guarded by mutex_
};

}  // namespace peladb
