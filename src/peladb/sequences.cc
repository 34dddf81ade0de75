#include "peladb/sequences.h"

namespace peladb {

void Sequences::publish(uint64_t first, uint64_t end) {
  if (first == end) return;
  uint64_t expected = first;
  if (next_publish_.compare_exchange_strong(expected, end, std::memory_order_seq_cst)) {
    // Whoever waits behind this range either sees the new value itself or is counted here already.
    if (waiting_count_.load(std::memory_order_seq_cst) != 0) drain();
    return;
  }
  {
    std::lock_guard lock(mutex_);
    waiting_.emplace(first, end);
    waiting_count_.fetch_add(1, std::memory_order_seq_cst);
  }
  drain();
}

void Sequences::drain() {
  std::lock_guard lock(mutex_);
  while (true) {
    uint64_t current = next_publish_.load(std::memory_order_seq_cst);
    const auto found = waiting_.find(current);
    if (found == waiting_.end()) break;
    const uint64_t end = found->second;
    waiting_.erase(found);
    waiting_count_.fetch_sub(1, std::memory_order_seq_cst);
    // Only this range starts at `current`, so nobody else can have moved the value.
    next_publish_.store(end, std::memory_order_seq_cst);
  }
  raised_.notify_all();
}

void Sequences::await(uint64_t sequence) {
  if (visible() >= sequence) return;
  std::unique_lock lock(mutex_);
  waiting_count_.fetch_add(1, std::memory_order_seq_cst);
  raised_.wait(lock, [&] { return visible() >= sequence; });
  waiting_count_.fetch_sub(1, std::memory_order_seq_cst);
}

void Sequences::advance(uint64_t sequence) {
  uint64_t next = next_.load(std::memory_order_relaxed);
  while (next <= sequence) {
    if (next_.compare_exchange_weak(next, sequence + 1, std::memory_order_seq_cst)) {
      publish(next, sequence + 1);
      return;
    }
  }
}

}  // namespace peladb
