/*
 * Checks which ranges may be held together, that overlap follows the comparator's order, and that
 * waiting threads get in one at a time. A last test covers FailStopLatch.
 */
#include "peladb/common/key_range_lock.h"

#include <atomic>
#include <thread>

#include <gtest/gtest.h>

#include "peladb/common/fail_stop_latch.h"

namespace peladb {
namespace {

constexpr auto NONE = std::nullopt;

TEST(KeyRangeLockTest, GrantsOnlyDisjointRanges) {
  const struct {
    KeyRange held, asked;
    bool granted;
  } cases[] = {
      {{"b", "d"}, {"d", "f"}, false},   {{"b", "d"}, {"e", "f"}, true},
      {{"b", "d"}, {"a", "a"}, true},    {{"b", "d"}, {"a", "b"}, false},
      {{"b", "d"}, {NONE, NONE}, false}, {{NONE, "c"}, {"d", NONE}, true},
      {{NONE, "c"}, {"c", NONE}, false}, {{"c", NONE}, {NONE, "b"}, true},
      {{NONE, NONE}, {"a", "a"}, false},
  };
  for (const auto& [held, asked, granted] : cases) {
    const auto lock = KeyRangeLock::create(comparator_by_name("memcmp"));
    auto guard = lock->lock(held);
    EXPECT_EQ(lock->try_lock(asked).has_value(), granted)
        << held.start.value_or("-") << held.end.value_or("-") << " " << asked.start.value_or("-")
        << asked.end.value_or("-");
    // Once the held range is gone the same request must succeed, which shows that nothing else
    // stood in its way.
    guard.release();
    EXPECT_TRUE(lock->try_lock(asked).has_value());
  }
}

TEST(KeyRangeLockTest, UsesTheFamilysOrder) {
  const auto lock = KeyRangeLock::create(comparator_by_name("reverse"));
  // Under "reverse" d sorts before b, so this range runs from d down to b and contains c. The
  // range from z to e ends before d and is free.
  const auto guard = lock->lock({"d", "b"});
  EXPECT_FALSE(lock->try_lock({"c", "c"}).has_value());
  EXPECT_TRUE(lock->try_lock({"z", "e"}).has_value());
}

TEST(KeyRangeLockTest, WaitersExcludeEachOther) {
  const auto lock = KeyRangeLock::create(comparator_by_name("memcmp"));
  std::atomic<int> inside = 0;
  std::atomic<int> passes = 0;
  {
    // Covers every key, so all four threads block until it is released.
    auto guard = lock->lock({NONE, NONE});
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
        for (int pass = 0; pass < 200; ++pass) {
          const auto mine = lock->lock({"a", "b"});
          // fetch_add returns the count from before, so 0 means that no other thread was inside.
          EXPECT_EQ(inside.fetch_add(1), 0);
          inside.fetch_sub(1);
          ++passes;
        }
      });
    }
    EXPECT_EQ(passes, 0);
    guard.release();
    // Destroying a jthread joins it, so all 4 x 200 = 800 passes are counted afterwards. The guard
    // has to be released first, or the threads would wait for it and the join would never end.
    threads.clear();
  }
  EXPECT_EQ(passes, 800);
}

TEST(FailStopLatchTest, KeepsTheFirstMessage) {
  FailStopLatch latch;
  EXPECT_TRUE(latch.check().has_value());
  latch.poison("disk gone");
  latch.poison("later");
  EXPECT_EQ(latch.check().error().to_string(),
            "poisoned (fail-stop after durability failure): disk gone");
}

}  // namespace
}  // namespace peladb
