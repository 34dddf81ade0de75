/*
 * Tests the cache against a store whose answers hang or come slowly. Hooks on the store's next
 * requests block the reader threads or move the clock, so that patience runs out without real
 * waiting. Counted requests then show how many readings were really sent. Blocked readers must be
 * released before a test ends, because the cache's destructor waits for them.
 */
#include "server/bucket/holder_cache.h"

#include <barrier>
#include <future>
#include <latch>

#include <gmock/gmock.h>

#include "server/testing/bucket_fixture.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;
using ::testing::SizeIs;

TEST_F(BucketTest, ALeaseThatIsNotAnsweredIsReadByOneForAllAndWaitedForOnce) {
  const auto node = start_node("a");
  create(*node, "known");
  create(*node, "unknown");
  std::latch released(1);
  HolderCache holders(node->leases(), clock_, 5s);
  EXPECT_EQ(must(holders.writer_holder("known")), "a");
  // The age limit is exclusive: at exactly 5 s the known writer is no longer fresh and its lease
  // is read again.
  clock_.advance(5s);

  // Runs on the reader's thread once the reading is taken, so the query finds its whole patience
  // used up at its next look.
  const auto hang = [&] {
    clock_.advance(HolderCache::PATIENCE);
    released.wait();
  };
  store_->take_requests();
  store_->before_next("get c/i/ns/known/lease", hang);
  store_->before_next("get c/i/ns/unknown/lease", hang);
  // Six queries make two requests: the later rounds join the readings that hang. "known" falls
  // back on its earlier answer, while "unknown" has none and fails.
  for (int query = 0; query < 3; ++query) {
    EXPECT_EQ(must(holders.writer_holder("known")), "a");
    EXPECT_FALSE(holders.writer_holder("unknown"));
  }
  EXPECT_THAT(store_->take_requests(), SizeIs(2));
  holders.forget_holder("unknown");
  EXPECT_EQ(must(holders.writer_holder("unknown")), "a") << "it doesn't wait for the old reading";
  released.count_down();
}

// A second later each time that somebody looks.
struct HurryingClock final : base::Clock {
  uint64_t wall_ms() const override { return 0; }
  // Two looks are at least 1 s apart, which is all of PATIENCE, so a query gives up at its first
  // check.
  std::chrono::nanoseconds monotonic() const override { return ++readings * 1s; }

  mutable std::atomic<int> readings = 0;
};

TEST_F(BucketTest, LeasesThatHangDoNotTakeAThreadEach) {
  const auto node = start_node("a");
  const HurryingClock clock;
  std::latch hanging(HolderCache::READERS_MAX);
  std::latch released(1);
  const auto hang = [&] {
    hanging.count_down();
    released.wait();
  };
  HolderCache holders(node->leases(), clock, 5s);
  for (size_t i = 0; i < HolderCache::READERS_MAX; ++i) store_->before_next("get ", hang);
  store_->take_requests();
  for (size_t i = 0; i < 2 * HolderCache::READERS_MAX; ++i)
    EXPECT_FALSE(holders.writer_holder(std::to_string(i)));
  // The queries don't wait for the readers, so the requests can be counted only once all 64 have
  // arrived.
  hanging.wait();
  EXPECT_THAT(store_->take_requests(), SizeIs(HolderCache::READERS_MAX));
  released.count_down();
}

// Each answer takes 900 ms, and all leases are asked for before the first.
TEST_F(BucketTest, WhoQueuesForALeaseWaitsAsLongAsTheOthersAreAnswered) {
  constexpr size_t LEASES = 4 * HolderCache::READERS_MAX;
  const auto node = start_node("a");
  HolderCache holders(node->leases(), clock_, 5s);
  std::latch asked(LEASES);
  // The 256 readings fill the barrier four times, with answers at 0.9, 1.8, 2.7 and 3.6 s. The
  // last 64 queue for 2.7 s, longer than PATIENCE, yet no gap between answers reaches 1 s.
  std::barrier answers(HolderCache::READERS_MAX, [&]() noexcept {
    asked.wait();
    clock_.advance(900ms);
  });
  std::vector<std::future<bool>> queries;
  for (size_t i = 0; i < LEASES; ++i) {
    store_->before_next("get ", [&] { answers.arrive_and_wait(); });
    queries.push_back(std::async(std::launch::async, [&, i] {
      asked.count_down();
      return holders.writer_holder(std::to_string(i)).has_value();
    }));
  }
  for (std::future<bool>& query : queries) EXPECT_TRUE(query.get());
}

}  // namespace
}  // namespace korvel::server
