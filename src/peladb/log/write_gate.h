// Lets any number of writers in at once, or none: what they write to is exchanged while the gate is
// shut, so that they need no lock to use it. Passing an open gate takes one atomic operation each
// way.
//
// Threads: any may enter. The owner lets one Shut exist at a time.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>

#include "peladb/common/striped.h"

namespace peladb {

class WriteGate {
 public:
  // A writer's stay inside. Waits while the gate is shut.
  class Entry {
   public:
    explicit Entry(WriteGate& gate) : gate_(gate) {
      while ((gate_.state_.fetch_add(1, std::memory_order_acquire) & SHUT) != 0) [[unlikely]] {
          gate_.leave();
          gate_.wait_until_open();
        }
    }
    ~Entry() { gate_.leave(); }
    Entry(const Entry&) = delete;
    Entry& operator=(const Entry&) = delete;

   private:
    WriteGate& gate_;
  };

  // Keeps new writers out while it lives, and begins by waiting for those inside.
  class Shut {
   public:
    explicit Shut(WriteGate& gate);
    ~Shut();
    Shut(const Shut&) = delete;
    Shut& operator=(const Shut&) = delete;

   private:
    WriteGate& gate_;
  };

 private:
  static constexpr uint64_t SHUT = 1ULL << 63;

  void leave() {
    if (state_.fetch_sub(1, std::memory_order_release) == (SHUT | 1)) [[unlikely]]
      wake_waiters();
  }
  void wait_until_open();
  void wake_waiters();

  std::mutex mutex_;  // only for waiting on changed_
  std::condition_variable changed_;
  alignas(STRIPE_ALIGNMENT) std::atomic<uint64_t> state_{0};  // the writers inside, and SHUT
};

}  // namespace peladb
