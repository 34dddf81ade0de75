#include "peladb/family/flush_queue.h"

#include <atomic>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "peladb/family/compaction_queue.h"

namespace peladb {
namespace {

// The queues never look into a family or a memtable; identity is all they need.
template <typename T>
std::shared_ptr<T> stand_in() {
  const auto owner = std::make_shared<char>();
  return {owner, reinterpret_cast<T*>(owner.get())};
}

TEST(FlushQueue, AFamilyIsFlushedOldestFirstAndOneAtATime) {
  FlushQueue queue;
  const auto a = stand_in<ColumnFamily>();
  const auto b = stand_in<ColumnFamily>();
  std::vector<std::shared_ptr<ImmutableMemtable>> memtables;
  for (int i = 0; i < 3; ++i) memtables.push_back(stand_in<ImmutableMemtable>());
  ASSERT_TRUE(queue.push({a, memtables[0]}));
  ASSERT_TRUE(queue.push({a, memtables[1]}));
  ASSERT_TRUE(queue.push({b, memtables[2]}));
  EXPECT_EQ(queue.pending(), 3u);

  const auto first = queue.take();
  ASSERT_TRUE(first);
  EXPECT_EQ(first->memtable, memtables[0]);
  const auto other = queue.take();
  ASSERT_TRUE(other);
  EXPECT_EQ(other->family, b);
  queue.finish(*other, true);
  queue.finish(*first, true);
  const auto second = queue.take();
  ASSERT_TRUE(second);
  EXPECT_EQ(second->memtable, memtables[1]);
  queue.stop();
  queue.finish(*second, true);
  EXPECT_FALSE(queue.take());
  EXPECT_FALSE(queue.push({a, memtables[0]}));
}

TEST(FlushQueue, AFailureHoldsBackTheFamilysLaterMemtables) {
  FlushQueue queue;
  const auto family = stand_in<ColumnFamily>();
  ASSERT_TRUE(queue.push({family, stand_in<ImmutableMemtable>()}));
  ASSERT_TRUE(queue.push({family, stand_in<ImmutableMemtable>()}));
  const auto job = queue.take();
  queue.finish(*job, false);
  queue.wait_for_pushed();
  EXPECT_EQ(queue.pending(), 0u);
  EXPECT_FALSE(queue.push({family, stand_in<ImmutableMemtable>()}));
  EXPECT_TRUE(queue.push({stand_in<ColumnFamily>(), stand_in<ImmutableMemtable>()}));
}

// Steady writers always have one more on the way.
TEST(FlushQueue, NobodyWaitsForLaterJobs) {
  FlushQueue queue;
  const auto take_new_job = [&] {
    EXPECT_TRUE(queue.push({stand_in<ColumnFamily>(), stand_in<ImmutableMemtable>()}));
    return *queue.take();
  };
  FlushJob running = take_new_job();
  std::atomic<bool> writing = true;
  std::jthread writer([&] {
    while (writing) {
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
  std::vector<std::shared_ptr<ColumnFamily>> families;
  for (int i = 0; i < 3; ++i) families.push_back(stand_in<ColumnFamily>());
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
    ASSERT_TRUE(queue.push({families[i % 3], stand_in<ImmutableMemtable>()}));
  }
  queue.stop();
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
  EXPECT_EQ(queue.take(), a);
  EXPECT_EQ(queue.take(), b);
  EXPECT_EQ(queue.take(CompactionQueue::Clock::now()), nullptr);
  queue.finish(b, false);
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
