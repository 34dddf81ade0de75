/*
 * Spreads the indexes below a count over the calling thread and its helpers through one shared
 * counter, and keeps the first failure recorded.
 */
#include "server/bucket/side_by_side.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <vector>

#include <fmt/core.h>

#include "base/thread.h"

namespace korvel::server {

Status run_side_by_side(const char* thread_name, size_t count, size_t width,
                        base::FunctionRef<Status(size_t)> task) {
  std::atomic<size_t> next = 0;
  std::mutex outcome_mutex;
  Status outcome;
  const auto fail = [&](Status failure) {
    // Every later draw is now at or past the count, so the workers stop after their current task.
    next = count;
    const std::lock_guard lock(outcome_mutex);
    if (outcome) outcome = std::move(failure);
  };
  const auto work = [&] {
    for (size_t i = next++; i < count; i = next++)
      if (Status done = task(i); !done) fail(std::move(done));
  };
  {
    std::vector<base::Thread> helpers;
    // The caller is a worker too: a count of 3 and a width of 4 start 2 helpers.
    while (helpers.size() + 1 < std::min(count, width)) {
      auto helper = base::Thread::start(thread_name, [&] {
        if (!base::run_reported(thread_name, work))
          fail(internal_failure(fmt::format("{} ended by an exception", thread_name)));
      });
      if (!helper) break;  // those that did start do all the work
      helpers.push_back(std::move(*helper));
    }
    work();
  }
  // Read without the mutex, so the helpers must have ended with the block above.
  return outcome;
}

}  // namespace korvel::server
