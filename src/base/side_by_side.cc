/*
 * Spreads the task numbers over the calling thread and its helpers, which all take the next one
 * from a shared counter. A failure or an exception sets that counter to `count`, so no thread
 * finds another task. The first exception is thrown again on the calling thread.
 */
#include "base/side_by_side.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <vector>

#include "base/thread.h"

namespace korvel::base::detail {

void run_side_by_side(const char* thread_name, size_t count, size_t width,
                      FunctionRef<bool(size_t)> task) {
  std::atomic<size_t> next = 0;
  std::atomic_flag has_thrown;
  std::exception_ptr exception;  // the first one
  const auto work = [&] {
    try {
      for (size_t i = next++; i < count; i = next++) {
        if (!task(i)) next = count;
      }
    } catch (...) {
      next = count;
      if (!has_thrown.test_and_set()) exception = std::current_exception();
    }
  };
  {
    std::vector<Thread> helpers;
    // The caller counts as one, so a width of 1 starts no helper.
    while (helpers.size() + 1 < std::min(count, width)) {
      auto helper = Thread::start(thread_name, work);
      if (!helper) break;  // those that did start do all the work
      helpers.push_back(std::move(*helper));
    }
    work();
  }
  if (exception) std::rethrow_exception(exception);
}

}  // namespace korvel::base::detail
