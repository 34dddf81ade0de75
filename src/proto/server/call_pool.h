// The threads that run the services' methods. Methods may block, and may wait for other nodes whose
// methods call this one: a task never waits for another to end, as long as fewer than
// `threads_max` of them block. Threads start when they are needed and end when they have been idle
// for a while.
//
// Threads: any thread may hand over tasks.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <expected>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/thread.h"

namespace korvel::proto {

// Belongs to whoever hands it over. The pool doesn't touch it once run() has begun, which may end
// its life.
class PoolTask {
 public:
  virtual void run() = 0;

 protected:
  ~PoolTask() = default;

 private:
  friend class CallPool;
  PoolTask* next_ = nullptr;
};

class CallPool {
 public:
  // `name` is a string literal. The error says why not even one thread can be started.
  static std::expected<std::unique_ptr<CallPool>, std::string> start(
      const char* name, size_t threads_max,
      std::chrono::milliseconds idle_time = std::chrono::seconds(10));
  // Runs what has been handed over, then ends all threads.
  ~CallPool();
  CallPool(const CallPool&) = delete;
  CallPool& operator=(const CallPool&) = delete;

  void run(PoolTask& task);

  size_t threads() const;

 private:
  struct Worker {
    base::Thread thread;
    std::condition_variable woken;
    bool called = false;
  };

  CallPool(const char* name, size_t threads_max, std::chrono::milliseconds idle_time)
      : name_(name), threads_max_(threads_max), idle_time_(idle_time) {}

  // All of these want the lock.
  PoolTask* take_task();
  void call_worker();
  std::expected<void, std::string> start_worker();
  bool wait_for_call(Worker& self, std::unique_lock<std::mutex>& lock);

  void work(std::list<Worker>::iterator self);

  const char* const name_;
  const size_t threads_max_;
  const std::chrono::milliseconds idle_time_;

  mutable std::mutex mutex_;
  PoolTask* first_ = nullptr;  // of the waiting tasks
  PoolTask* last_ = nullptr;
  std::list<Worker> workers_;
  std::vector<Worker*> idle_;  // the one that worked last is called first: its caches are warm
  // One thread at most is on its way to the tasks. It brings the next if it finds more than one:
  // short tasks are mostly done by then, and waking a thread for each costs more than they do.
  bool worker_is_coming_ = false;
  // The system refused the last thread. That is logged once until it gives one again, rarely enough
  // to be done under the lock.
  bool lacks_threads_ = false;
  bool stopping_ = false;
  base::Thread ended_;  // the thread that ended last; it has joined those before it
  std::condition_variable all_ended_;
};

}  // namespace korvel::proto
