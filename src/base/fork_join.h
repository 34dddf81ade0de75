// The data-parallel pool: a caller splits its work, waits, and goes on with all of it done. Tasks
// write to places of their own (an element per index), so results never depend on the number of
// threads or on timing.
//
// Threads: any thread may call, also from inside a task. While it waits, a caller runs only parts
// of its own work, never another caller's, so it may hold locks that its tasks do not take. An
// exception from a task stops parts that have not started and leaves through the call. Tasks must
// not block on one another.
#pragma once

#include <cstddef>
#include <memory>

#include "base/function_ref.h"

namespace korvel::base {

class ForkJoinPool {
 public:
  // `threads` counts the calling thread; at least 1.
  explicit ForkJoinPool(size_t threads);
  ~ForkJoinPool();
  ForkJoinPool(const ForkJoinPool&) = delete;
  ForkJoinPool& operator=(const ForkJoinPool&) = delete;

  // The process-wide pool, one thread for each CPU this process may run on; made on first use.
  static ForkJoinPool& shared();

  // Calls task(i) once for every i below `count`.
  void parallel_for(size_t count, FunctionRef<void(size_t)> task);

  // Calls task(begin, end) for ranges that together cover 0 to `count` once, each of at least
  // `grain` indexes where there are that many: for tasks that reuse a buffer from index to index.
  void parallel_ranges(size_t count, size_t grain, FunctionRef<void(size_t, size_t)> task);

  // Runs both and returns when both are done; `first` runs on the calling thread.
  void join(FunctionRef<void()> first, FunctionRef<void()> second);

  size_t threads() const { return threads_; }

 private:
  struct Arena;
  std::unique_ptr<Arena> arena_;
  size_t threads_;
};

// On the shared pool.
inline void parallel_for(size_t count, FunctionRef<void(size_t)> task) {
  ForkJoinPool::shared().parallel_for(count, task);
}

}  // namespace korvel::base
