#include "peladb/log/write_gate.h"

namespace peladb {

WriteGate::Shut::Shut(WriteGate& gate) : gate_(gate) {
  gate_.state_.fetch_or(SHUT, std::memory_order_acquire);
  std::unique_lock lock(gate_.mutex_);
  gate_.changed_.wait(lock, [&] { return gate_.state_.load(std::memory_order_acquire) == SHUT; });
}

WriteGate::Shut::~Shut() {
  gate_.state_.fetch_and(~SHUT, std::memory_order_release);
  gate_.wake_waiters();
}

void WriteGate::wait_until_open() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return (state_.load(std::memory_order_relaxed) & SHUT) == 0; });
}

void WriteGate::wake_waiters() {
  // Whoever has just looked at the old state is waiting once the mutex is free.
  { const std::lock_guard lock(mutex_); }
  changed_.notify_all();
}

}  // namespace peladb
