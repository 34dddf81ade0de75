/*
 * Checks that the pool grows while tasks block, shrinks when idle and runs each task once on few
 * threads.
 */
#include "proto/server/call_pool.h"

#include <atomic>
#include <functional>
#include <latch>
#include <memory>
#include <stdexcept>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

namespace korvel::proto {
namespace {

struct Task final : PoolTask {
  void run() override { work(); }
  std::function<void()> work;
};

std::unique_ptr<CallPool> start_pool(size_t threads_max) {
  auto pool = CallPool::start("test-pool", threads_max, std::chrono::milliseconds(1));
  if (!pool) throw std::runtime_error(pool.error());
  return std::move(*pool);
}

TEST(CallPoolTest, GrowsWhileTasksBlockAndShrinksAgain) {
  constexpr int TASKS = 100;
  const auto pool = start_pool(1000);
  std::latch together(TASKS);
  std::atomic<int> done = 0;
  std::vector<Task> tasks(TASKS);
  for (Task& task : tasks) {
    task.work = [&] {
      // No task gets past this before all 100 are running, so the pool needs 100 threads at once;
      // with fewer the test would hang.
      together.arrive_and_wait();
      ++done;
    };
    pool->run(task);
  }
  while (done < TASKS || pool->threads() > 1) std::this_thread::yield();
}

TEST(CallPoolTest, RunsEveryTaskOnceOnAFewThreads) {
  constexpr int TASKS = 20'000;
  std::atomic<int> done = 0;
  std::vector<Task> tasks(TASKS);
  for (Task& task : tasks) task.work = [&done] { ++done; };
  {
    const auto pool = start_pool(3);
    std::vector<std::jthread> callers;
    for (int caller = 0; caller < 4; ++caller) {
      callers.emplace_back([&, caller] {
        // Caller 1 takes tasks 1, 5, 9 and so on: a task has a single link to the next, so it must
        // not be queued twice at once.
        for (int i = caller; i < TASKS; i += 4) pool->run(tasks[static_cast<size_t>(i)]);
      });
    }
    // Joins the callers, so that all tasks are handed over before the pool's destructor runs what
    // is left.
    callers.clear();
    EXPECT_LE(pool->threads(), 3U);
  }
  EXPECT_EQ(done, TASKS);
}

}  // namespace
}  // namespace korvel::proto
