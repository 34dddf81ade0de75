#include "peladb/common/fail_stop_latch.h"

#include <utility>

namespace peladb {

void FailStopLatch::poison(std::string message) {
  // The flag is raised under the lock, so that whoever sees it finds the message.
  const std::lock_guard lock(mutex_);
  if (poisoned_.load(std::memory_order_relaxed)) return;
  message_ = std::move(message);
  poisoned_.store(true, std::memory_order_release);
}

DbError FailStopLatch::error() const {
  const std::lock_guard lock(mutex_);
  return DbError::poisoned(message_);
}

}  // namespace peladb
