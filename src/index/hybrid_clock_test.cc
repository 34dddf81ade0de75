/*
 * Checks that stamps ascend when the caller's time stalls or steps back, and stay unique across
 * threads.
 */
#include "index/hybrid_clock.h"

#include <algorithm>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

namespace korvel::index {
namespace {

TEST(Hlc, StampsAscendWhateverTheWallClockDoes) {
  Hlc clock;
  // Order matters, as each stamp builds on the last: 0 does not exceed the initial (0, 0), so only
  // the counter rises.
  const std::vector<std::pair<uint64_t, HlcTimestamp>> ticks = {
      {0, {0, 1}},       {1000, {1000, 0}}, {1000, {1000, 1}},
      {1000, {1000, 2}}, {900, {1000, 3}},  {1001, {1001, 0}}};
  for (const auto& [now_ms, stamp] : ticks) EXPECT_EQ(clock.tick(now_ms), stamp);
}

TEST(Hlc, ThreadsNeverShareAStamp) {
  Hlc clock;
  std::vector<std::vector<HlcTimestamp>> stamps(4);
  {
    std::vector<std::jthread> threads;
    for (auto& own : stamps) {
      threads.emplace_back([&clock, &own] {
        // Each millisecond repeats 100 times, which forces the threads to compete for counter
        // values.
        for (uint64_t i = 0; i < 2000; ++i) own.push_back(clock.tick(i / 100));
      });
    }
  }
  std::vector<HlcTimestamp> all;
  for (const auto& own : stamps) {
    EXPECT_TRUE(std::is_sorted(own.begin(), own.end()));
    all.insert(all.end(), own.begin(), own.end());
  }
  std::sort(all.begin(), all.end());
  EXPECT_EQ(std::adjacent_find(all.begin(), all.end()), all.end());
}

}  // namespace
}  // namespace korvel::index
