// Thread-sanitizer builds have a pool of their own: fork_join_sanitized.cc.
#ifndef __SANITIZE_THREAD__

#include "base/fork_join.h"

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <utility>

#include <tbb/blocked_range.h>
#include <tbb/parallel_for.h>
#include <tbb/partitioner.h>
#include <tbb/task_arena.h>
#include <tbb/task_group.h>

#include "base/thread.h"

namespace korvel::base {

namespace {

constexpr size_t PIECES_PER_THREAD = 16;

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
  // As many callers at once as there are threads have room of their own beside the helpers.
  explicit Arena(size_t threads)
      : arena(static_cast<int>(2 * threads - 1), static_cast<unsigned>(threads)),
        room(static_cast<ptrdiff_t>(threads)) {}

  // Runs `work`, which hands out tasks, or returns false when there is no room for another caller.
  // Waiting for room could take for ever: the caller may hold a lock that the tasks in its way
  // want.
  //
  // Isolation keeps a waiting thread from picking up another caller's tasks, which might want such
  // a lock too. Calls from inside a task belong to the outermost caller's work already; a region of
  // their own would only keep idle threads from helping.
  template <typename Work>
  bool enter(const ForkJoinPool* pool, const Work& work) {
    if (current_pool == pool) {
      work();
      return true;
    }
    const Room taken(room);
    if (!taken.is_there) return false;
    arena.execute([&] {
      tbb::this_task_arena::isolate([&] {
        const InsidePool inside(pool);
        work();
      });
    });
    return true;
  }

  struct Room {
    explicit Room(std::atomic<ptrdiff_t>& left) : left(left), is_there(left.fetch_sub(1) > 0) {}
    ~Room() { ++left; }
    Room(const Room&) = delete;
    Room& operator=(const Room&) = delete;

    std::atomic<ptrdiff_t>& left;
    const bool is_there;
  };

  tbb::task_arena arena;
  std::atomic<ptrdiff_t> room;  // for further callers; below 0 while some find none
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
  parallel_ranges(count, 1, [&](size_t begin, size_t end) {
    for (size_t i = begin; i != end; ++i) task(i);
  });
}

void ForkJoinPool::parallel_ranges(size_t count, size_t grain,
                                   FunctionRef<void(size_t, size_t)> task) {
  if (count == 0) return;
  // Enough pieces to even out their lengths, and few enough to cost nothing beside the work.
  grain = std::max({grain, count / (PIECES_PER_THREAD * threads_), size_t{1}});
  if (count < 2 * grain || threads_ == 1) {
    task(0, count);
    return;
  }
  // A range is halved while it is longer than its limit: halves of this one have `grain` at least.
  const tbb::blocked_range<size_t> all(0, count, 2 * grain - 1);
  const bool shared = arena_->enter(this, [&] {
    tbb::parallel_for(
        all,
        [&](const tbb::blocked_range<size_t>& range) {
          const InsidePool inside(this);
          task(range.begin(), range.end());
        },
        tbb::simple_partitioner());
  });
  if (!shared) task(0, count);
}

void ForkJoinPool::join(FunctionRef<void()> first, FunctionRef<void()> second) {
  const bool shared = threads_ > 1 && arena_->enter(this, [&] {
    tbb::task_group group;
    group.run([&] {
      const InsidePool inside(this);
      second();
    });
    group.run_and_wait([&] { first(); });
  });
  if (shared) return;
  first();
  second();
}

}  // namespace korvel::base

#endif
