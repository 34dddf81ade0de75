// Runs tasks that spend their time waiting, for the network or for a lock. They get threads of
// their own for the length of the call: on the fork-join pool they would keep queries from the
// processors.
#pragma once

#include <cstddef>
#include <mutex>
#include <type_traits>
#include <utility>

#include "base/function_ref.h"

namespace korvel::base {

namespace detail {
// No further task starts once one has returned false.
void run_side_by_side(const char* thread_name, size_t count, size_t width,
                      FunctionRef<bool(size_t)> task);
}  // namespace detail

// Calls task(i), which returns a std::expected<void, E>, for every i below `count`: at most `width`
// at once, one of them on the calling thread. After a failure no further task starts, and the first
// failure is returned; an exception leaves through the call. `thread_name` is a string literal.
template <typename Task>
auto run_side_by_side(const char* thread_name, size_t count, size_t width, const Task& task) {
  std::mutex outcome_mutex;
  std::invoke_result_t<const Task&, size_t> outcome;
  detail::run_side_by_side(thread_name, count, width, [&](size_t i) {
    auto done = task(i);
    if (done) return true;
    const std::lock_guard lock(outcome_mutex);
    if (outcome) outcome = std::move(done);
    return false;
  });
  return outcome;
}

}  // namespace korvel::base
