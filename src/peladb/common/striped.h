// Values that every thread reads or counts all the time, spread so that the threads don't fight
// over one cache line. Each thread has a stripe; with more threads than stripes some share one,
// which costs time and nothing else.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>

namespace peladb {

inline constexpr size_t STRIPES = 16;
inline constexpr size_t STRIPE_ALIGNMENT = 128;  // two lines: the prefetcher fetches them in pairs

// The calling thread's stripe, the same for its whole life.
inline size_t thread_stripe() {
  static std::atomic<size_t> next{0};
  thread_local const size_t stripe = next.fetch_add(1, std::memory_order_relaxed) % STRIPES;
  return stripe;
}

// A statistic: cheap to raise from any thread, summed when somebody asks.
class StripedCounter {
 public:
  void add(uint64_t amount = 1) {
    stripes_[thread_stripe()].count.fetch_add(amount, std::memory_order_relaxed);
  }
  uint64_t sum() const {
    uint64_t total = 0;
    for (const Stripe& stripe : stripes_) total += stripe.count.load(std::memory_order_relaxed);
    return total;
  }

 private:
  struct alignas(STRIPE_ALIGNMENT) Stripe {
    std::atomic<uint64_t> count{0};
  };
  std::array<Stripe, STRIPES> stripes_;
};

// Holds the current one of a row of immutable values. load() is called for every read of the
// database and touches only the thread's own stripe, reference count included; store() is rare and
// pays for it.
//
// All threads change over in one step: once one load() returned the new value, every later one
// does.
template <typename T>
class StripedRef {
 public:
  explicit StripedRef(std::shared_ptr<const T> value) { store(std::move(value)); }

  std::shared_ptr<const T> load() const {
    const Stripe& stripe = stripes_[thread_stripe()];
    std::lock_guard lock(stripe.lock);
    return stripe.value;
  }

  // The caller lets one store() run at a time.
  void store(std::shared_ptr<const T> value) {
    std::array<std::shared_ptr<const T>, STRIPES> fresh;
    for (auto& copy : fresh) {
      // A reference count of its own, which keeps the shared one alive.
      copy = std::shared_ptr<const T>(value.get(), [value](const T*) {});
    }
    for (Stripe& stripe : stripes_) stripe.lock.lock();
    for (size_t i = 0; i < STRIPES; ++i) stripes_[i].value.swap(fresh[i]);
    for (Stripe& stripe : stripes_) stripe.lock.unlock();
    // The old value may go here: outside the locks, as its tables can be the last to go with it.
  }

 private:
  // Held for a few instructions at a time.
  class SpinLock {
   public:
    void lock() {
      while (held_.exchange(true, std::memory_order_acquire)) {
        for (int spins = 0; held_.load(std::memory_order_relaxed); ++spins) {
          if (spins >= 100) std::this_thread::yield();
        }
      }
    }
    void unlock() { held_.store(false, std::memory_order_release); }

   private:
    std::atomic<bool> held_{false};
  };

  struct alignas(STRIPE_ALIGNMENT) Stripe {
    mutable SpinLock lock;
    std::shared_ptr<const T> value;
  };
  std::array<Stripe, STRIPES> stripes_;
};

}  // namespace peladb
