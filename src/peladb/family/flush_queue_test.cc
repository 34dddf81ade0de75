/*
 * Checks the order of jobs and the ends of waiting in the flush and compaction queues, with no
 * database behind them. Jobs and families are bare identities, compared by address and never
 * looked into. Where a test runs on one thread, a call that blocked by mistake would hang it.
 */
#include "peladb/family/flush_queue.h"

#include <atomic>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "peladb/family/compaction_queue.h"

namespace peladb {
namespace {

// The queues never look into a family or a log; identity is all they need.
template <typename T>
std::shared_ptr<T> stand_in() {
  // The result shares ownership of a one-byte allocation and points at it as a T. Each call gives
  // an address that no other live result has, and the last owner frees a char, so T may stay
  // incomplete.
  const auto owner = std::make_shared<char>();
  return {owner, reinterpret_cast<T*>(owner.get())};
}

FlushJob job_of(std::shared_ptr<RotatingLog> log) {
  return {std::move(log), {{stand_in<ColumnFamily>(), stand_in<ImmutableMemtable>()}}};
}

TEST(FlushQueue, ALogIsFlushedOldestFirstAndOneAtATime) {
  FlushQueue queue;
  const auto a = stand_in<RotatingLog>();
  const auto b = stand_in<RotatingLog>();
  const std::vector<FlushJob> jobs{job_of(a), job_of(a), job_of(b)};
  for (const FlushJob& job : jobs) ASSERT_TRUE(queue.push(job));
  EXPECT_EQ(queue.pending(), 3u);

  const auto first = queue.take();
  ASSERT_TRUE(first);
  EXPECT_EQ(first->memtables[0].immutable, jobs[0].memtables[0].immutable);
  // The second job of `a` was pushed before the one of `b`, but is passed over while the first is
  // still out.
  const auto other = queue.take();
  ASSERT_TRUE(other);
  EXPECT_EQ(other->log, b);
  queue.finish(*other, true);
  queue.finish(*first, true);
  const auto second = queue.take();
  ASSERT_TRUE(second);
  EXPECT_EQ(second->memtables[0].immutable, jobs[1].memtables[0].immutable);
  queue.stop();
  queue.finish(*second, true);
  EXPECT_FALSE(queue.take());
  EXPECT_FALSE(queue.push(jobs[0]));
}

TEST(FlushQueue, AFailureHoldsBackTheLogsLaterJobs) {
  FlushQueue queue;
  const auto log = stand_in<RotatingLog>();
  ASSERT_TRUE(queue.push(job_of(log)));
  ASSERT_TRUE(queue.push(job_of(log)));
  const auto job = queue.take();
  queue.finish(*job, false);
  // The second job is never taken, so this returns only because the failure ended the wait for it
  // too.
  queue.wait_for_pushed();
  EXPECT_EQ(queue.pending(), 0u);
  EXPECT_FALSE(queue.push(job_of(log)));
  EXPECT_TRUE(queue.push(job_of(stand_in<RotatingLog>())));
}

// Steady writers always have one more on the way.
TEST(FlushQueue, NobodyWaitsForLaterJobs) {
  FlushQueue queue;
  const auto take_new_job = [&] {
    EXPECT_TRUE(queue.push(job_of(stand_in<RotatingLog>())));
    return *queue.take();
  };
  FlushJob running = take_new_job();
  std::atomic<bool> writing = true;
  std::jthread writer([&] {
    while (writing) {
      // The next job is pushed before the running one is finished, so pending() never falls to 0
      // and waiting for an empty queue would not end.
      FlushJob next = take_new_job();
      queue.finish(running, true);
      running = std::move(next);
    }
  });
  queue.wait_for_pushed();
  writing = false;
  writer.join();
  EXPECT_EQ(queue.pending(), 1u);
}

TEST(FlushQueue, StoppingStillHandsOutWhatWasPushed) {
  FlushQueue queue;
  std::vector<std::shared_ptr<RotatingLog>> logs;
  for (int i = 0; i < 3; ++i) logs.push_back(stand_in<RotatingLog>());
  std::atomic<int> flushed = 0;
  std::vector<std::jthread> workers;
  for (int i = 0; i < 3; ++i) {
    workers.emplace_back([&] {
      while (const auto job = queue.take()) {
        ++flushed;
        queue.finish(*job, true);
      }
    });
  }
  for (int i = 0; i < 300; ++i) {
    ASSERT_TRUE(queue.push(job_of(logs[i % 3])));
  }
  queue.stop();
  // Destroying a jthread joins it, so the count is final.
  workers.clear();
  EXPECT_EQ(flushed, 300);
}

TEST(CompactionQueue, AFamilyWaitsOnceAndComesBackAfterAFailure) {
  CompactionQueue queue;
  const auto a = stand_in<ColumnFamily>();
  const auto b = stand_in<ColumnFamily>();
  queue.request(a);
  queue.request(b);
  queue.request(a);
  // `a` was requested twice but is handed out once; the deadline of now lets the third take look
  // without waiting.
  EXPECT_EQ(queue.take(), a);
  EXPECT_EQ(queue.take(), b);
  EXPECT_EQ(queue.take(CompactionQueue::Clock::now()), nullptr);
  queue.finish(b, false);
  // `true` brings the family back after a pause: a look without waiting finds nothing, while the
  // take without a deadline waits for it.
  queue.finish(a, true);
  EXPECT_EQ(queue.take(CompactionQueue::Clock::now()), nullptr);
  EXPECT_EQ(queue.take(), a);
  queue.finish(a, true);
  queue.request(a);  // a fresh request does not sit out the pause
  EXPECT_EQ(queue.take(CompactionQueue::Clock::now()), a);
}

TEST(CompactionQueue, StoppingServesWhatIsDueOnlyWhenAsked) {
  for (const bool serve : {false, true}) {
    CompactionQueue queue;
    const auto family = stand_in<ColumnFamily>();
    queue.request(family);
    queue.stop(serve);
    EXPECT_EQ(queue.take(), serve ? family : nullptr);
    queue.request(family);
    EXPECT_EQ(queue.take(), nullptr);
  }
}

}  // namespace
}  // namespace peladb
