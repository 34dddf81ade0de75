// Locks with a name that remember when a holder left by an exception. What such a lock guards may
// be half changed: from then on every attempt to take it is refused with "<name> poisoned", and the
// caller fails its own operation with that text instead of working on damaged state.
//
//   KORVEL_TRY(guard, views_lock_.lock());   // LockPoisoned converts to the caller's error
//
// The name is a string literal. Readers of a NamedSharedMutex change nothing and never poison it.
#pragma once

#include <atomic>
#include <exception>
#include <expected>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <utility>

namespace korvel::base {

struct LockPoisoned {
  const char* name;

  std::string message() const { return std::string(name) + " poisoned"; }
};

namespace detail {

template <typename Mutex>
class NamedLock {
 public:
  // Holds the lock until it goes out of scope.
  class [[nodiscard]] Guard {
   public:
    Guard(Guard&&) noexcept = default;
    Guard& operator=(Guard&&) = delete;
    ~Guard() {
      if (held_.owns_lock() && std::uncaught_exceptions() > exceptions_at_entry_) [[unlikely]]
        lock_->poisoned_.store(true, std::memory_order_relaxed);
    }

    // For waiting on a condition variable, and for unlocking early.
    std::unique_lock<Mutex>& native() { return held_; }
    // Another holder may have failed while this one waited on a condition variable.
    bool poisoned() const { return lock_->poisoned_.load(std::memory_order_relaxed); }

   private:
    friend NamedLock;
    Guard(NamedLock* lock, std::unique_lock<Mutex> held)
        : lock_(lock), held_(std::move(held)), exceptions_at_entry_(std::uncaught_exceptions()) {}

    NamedLock* lock_;
    std::unique_lock<Mutex> held_;
    int exceptions_at_entry_;
  };

  explicit NamedLock(const char* name) : name_(name) {}
  NamedLock(const NamedLock&) = delete;
  NamedLock& operator=(const NamedLock&) = delete;

  std::expected<Guard, LockPoisoned> lock() {
    std::unique_lock<Mutex> held(mutex_);
    if (poisoned_.load(std::memory_order_relaxed)) [[unlikely]]
      return std::unexpected(LockPoisoned{name_});
    return Guard(this, std::move(held));
  }

  const char* name() const { return name_; }

 protected:
  // The guard holds nothing when the lock is busy.
  std::expected<Guard, LockPoisoned> try_lock_now() {
    std::unique_lock<Mutex> held(mutex_, std::try_to_lock);
    if (poisoned_.load(std::memory_order_relaxed)) [[unlikely]]
      return std::unexpected(LockPoisoned{name_});
    return Guard(this, std::move(held));
  }

  Mutex mutex_;
  std::atomic<bool> poisoned_{false};
  const char* name_;
};

}  // namespace detail

class NamedMutex : public detail::NamedLock<std::mutex> {
 public:
  using NamedLock::NamedLock;

  // Does not wait: guard->native().owns_lock() tells whether the lock was free.
  std::expected<Guard, LockPoisoned> try_lock() { return try_lock_now(); }
};

class NamedSharedMutex : public detail::NamedLock<std::shared_mutex> {
 public:
  using NamedLock::NamedLock;

  std::expected<std::shared_lock<std::shared_mutex>, LockPoisoned> lock_shared() {
    std::shared_lock<std::shared_mutex> held(mutex_);
    if (poisoned_.load(std::memory_order_relaxed)) [[unlikely]]
      return std::unexpected(LockPoisoned{name_});
    return held;
  }
};

}  // namespace korvel::base
