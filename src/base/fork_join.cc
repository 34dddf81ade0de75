// Thread-sanitizer builds have a pool of their own: fork_join_sanitized.cc.
#ifndef __SANITIZE_THREAD__

#include "base/fork_join.h"

#include <algorithm>
#include <utility>

#include <tbb/blocked_range.h>
#include <tbb/parallel_for.h>
#include <tbb/partitioner.h>
#include <tbb/task_arena.h>
#include <tbb/task_group.h>

#include "base/thread.h"

namespace korvel::base {

namespace {

// The pool whose task this thread is running, if any.
thread_local const ForkJoinPool* current_pool = nullptr;

class InsidePool {
 public:
  explicit InsidePool(const ForkJoinPool* pool) : outer_(std::exchange(current_pool, pool)) {}
  ~InsidePool() { current_pool = outer_; }
  InsidePool(const InsidePool&) = delete;
  InsidePool& operator=(const InsidePool&) = delete;

 private:
  const ForkJoinPool* outer_;
};

}  // namespace

struct ForkJoinPool::Arena {
  explicit Arena(size_t threads) : arena(static_cast<int>(threads)) {}

  // Isolation keeps a waiting thread from picking up another caller's tasks, which might want a
  // lock that this caller holds. Calls from inside a task belong to the outermost caller's work
  // already; a region of their own would only keep idle threads from helping.
  template <typename Work>
  void enter(const ForkJoinPool* pool, const Work& work) {
    if (current_pool == pool) {
      work();
      return;
    }
    arena.execute([&] {
      tbb::this_task_arena::isolate([&] {
        const InsidePool inside(pool);
        work();
      });
    });
  }

  tbb::task_arena arena;
};

ForkJoinPool::ForkJoinPool(size_t threads)
    : arena_(std::make_unique<Arena>(std::max<size_t>(threads, 1))),
      threads_(std::max<size_t>(threads, 1)) {}

ForkJoinPool::~ForkJoinPool() = default;

ForkJoinPool& ForkJoinPool::shared() {
  // Never destroyed: threads that still run at exit may use it.
  static ForkJoinPool* const pool = new ForkJoinPool(available_cpus());
  return *pool;
}

void ForkJoinPool::parallel_for(size_t count, FunctionRef<void(size_t)> task) {
  if (count == 1 || threads_ == 1) {
    for (size_t i = 0; i < count; ++i) task(i);
    return;
  }
  const auto run_range = [&](const tbb::blocked_range<size_t>& range) {
    const InsidePool inside(this);
    for (size_t i = range.begin(); i != range.end(); ++i) task(i);
  };
  arena_->enter(this, [&] {
    const tbb::blocked_range<size_t> all(0, count);
    // Few indexes are likely to be large and uneven pieces of work: hand them out one by one.
    if (count <= 16 * threads_)
      tbb::parallel_for(all, run_range, tbb::simple_partitioner());
    else
      tbb::parallel_for(all, run_range, tbb::auto_partitioner());
  });
}

void ForkJoinPool::parallel_ranges(size_t count, size_t grain,
                                   FunctionRef<void(size_t, size_t)> task) {
  if (count == 0) return;
  grain = std::max<size_t>(grain, 1);
  if (count <= grain || threads_ == 1) {
    task(0, count);
    return;
  }
  arena_->enter(this, [&] {
    tbb::parallel_for(tbb::blocked_range<size_t>(0, count, grain),
                      [&](const tbb::blocked_range<size_t>& range) {
                        const InsidePool inside(this);
                        task(range.begin(), range.end());
                      });
  });
}

void ForkJoinPool::join(FunctionRef<void()> first, FunctionRef<void()> second) {
  if (threads_ == 1) {
    first();
    second();
    return;
  }
  arena_->enter(this, [&] {
    tbb::task_group group;
    group.run([&] {
      const InsidePool inside(this);
      second();
    });
    group.run_and_wait([&] { first(); });
  });
}

}  // namespace korvel::base

#endif
