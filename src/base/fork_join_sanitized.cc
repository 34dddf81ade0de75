// The fork-join pool of thread-sanitizer builds. The sanitizer cannot see the synchronisation
// inside the scheduler's library and would report every task as a race; with plain threads it
// follows each hand-over and finds the real ones. Results are the same, only slower.
#ifdef __SANITIZE_THREAD__

#include <algorithm>
#include <atomic>
#include <exception>
#include <mutex>
#include <thread>
#include <vector>

#include "base/fork_join.h"
#include "base/thread.h"

namespace korvel::base {

struct ForkJoinPool::Arena {
  explicit Arena(size_t helpers) : idle(static_cast<ptrdiff_t>(helpers)) {}

  bool take_helper() {
    if (idle.fetch_sub(1) > 0) return true;
    ++idle;
    return false;
  }

  std::atomic<ptrdiff_t> idle;
};

ForkJoinPool::ForkJoinPool(size_t threads)
    : arena_(std::make_unique<Arena>(std::max<size_t>(threads, 1) - 1)),
      threads_(std::max<size_t>(threads, 1)) {}

ForkJoinPool::~ForkJoinPool() = default;

ForkJoinPool& ForkJoinPool::shared() {
  static ForkJoinPool* const pool = new ForkJoinPool(available_cpus());
  return *pool;
}

void ForkJoinPool::parallel_for(size_t count, FunctionRef<void(size_t)> task) {
  parallel_ranges(count, std::max<size_t>(count / (8 * threads_), 1),
                  [&](size_t begin, size_t end) {
                    for (size_t i = begin; i < end; ++i) task(i);
                  });
}

void ForkJoinPool::parallel_ranges(size_t count, size_t grain,
                                   FunctionRef<void(size_t, size_t)> task) {
  grain = std::max<size_t>(grain, 1);
  std::atomic<size_t> next{0};
  std::mutex error_mutex;
  std::exception_ptr error;
  const auto work = [&] {
    try {
      while (true) {
        const size_t begin = next.fetch_add(grain);
        // A rest shorter than `grain` belongs to the piece before it.
        if (begin >= count || (begin > 0 && count - begin < grain)) return;
        task(begin, count - begin < 2 * grain ? count : begin + grain);
      }
    } catch (...) {
      next = count;
      const std::scoped_lock lock(error_mutex);
      if (!error) error = std::current_exception();
    }
  };
  std::vector<std::thread> helpers;
  while (grain * (helpers.size() + 1) < count && arena_->take_helper()) helpers.emplace_back(work);
  work();
  for (std::thread& helper : helpers) {
    helper.join();
    ++arena_->idle;
  }
  if (error) std::rethrow_exception(error);
}

void ForkJoinPool::join(FunctionRef<void()> first, FunctionRef<void()> second) {
  parallel_ranges(2, 1, [&](size_t begin, size_t) { begin == 0 ? first() : second(); });
}

}  // namespace korvel::base

#endif
