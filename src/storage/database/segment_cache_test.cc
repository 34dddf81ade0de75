#include <algorithm>
#include <thread>

#include <gtest/gtest.h>

#include "storage/database/kept_postings.h"
#include "storage/database/lane_cache.h"
#include "storage/database/segment_base_cache.h"

namespace korvel::storage {
namespace {

// The cache never looks into what it holds.
std::shared_ptr<const SegmentBase> stand_in() {
  const auto bytes = std::make_shared<char>();
  return {bytes, reinterpret_cast<const SegmentBase*>(bytes.get())};
}

SegmentRef segment(uint64_t slot) { return {"docs", 1, slot}; }

TEST(SegmentBaseCache, DropsTheLeastRecentlyUsed) {
  SegmentBaseCache cache;
  cache.set_budget(100);
  const auto insert = [&](uint64_t slot, uint64_t bytes) {
    auto base = stand_in();
    cache.insert(segment(slot), base, bytes, cache.generation());
    return base;
  };
  const auto first = insert(1, 40);
  insert(2, 40);
  EXPECT_EQ(cache.find(segment(1)), first);
  insert(3, 40);
  EXPECT_EQ(cache.find(segment(2)), nullptr);
  EXPECT_EQ(cache.find(segment(1)), first);

  // Replacing an entry charges the difference only.
  insert(1, 60);
  EXPECT_NE(cache.find(segment(3)), nullptr);

  cache.set_budget(0);
  EXPECT_NE(cache.find(segment(3)), nullptr);
  EXPECT_EQ(cache.find(segment(1)), nullptr);
  const auto huge = insert(4, 1000);
  EXPECT_EQ(cache.find(segment(4)), huge);
  EXPECT_EQ(cache.find(segment(3)), nullptr);
}

TEST(SegmentBaseCache, LetsGoOfABaseForEveryThread) {
  SegmentBaseCache cache;
  std::shared_ptr<const SegmentBase> base = stand_in();
  const std::weak_ptr watched = base;
  cache.insert(segment(1), std::move(base), 1, cache.generation());
  for (int i = 0; i < 3; ++i)
    std::thread([&] { EXPECT_NE(cache.find(segment(1)), nullptr); }).join();
  cache.evict(segment(1));
  EXPECT_TRUE(watched.expired());
}

TEST(SegmentBaseCache, RefusesWhatWasReadBeforeAnEviction) {
  SegmentBaseCache cache;
  const uint64_t before = cache.generation();
  cache.evict(segment(1));
  cache.insert(segment(1), stand_in(), 1, before);
  EXPECT_EQ(cache.find(segment(1)), nullptr);
}

class LaneCacheTest : public ::testing::Test {
 protected:
  // A term of `bytes` in all.
  void learn(SegmentTerms& terms, char term, size_t bytes) {
    terms.update(std::string(bytes - 40, term), [](TermEntry& entry) { entry.term_id = 7; });
  }
  static bool knows(SegmentTerms& terms, char term, size_t bytes) {
    return terms.find(std::string(bytes - 40, term)).has_value();
  }

  LaneCache cache_;
};

TEST_F(LaneCacheTest, RemembersWhatWasLearntOfATerm) {
  const auto terms = cache_.open(segment(1));
  EXPECT_EQ(cache_.open(segment(1)), terms);
  EXPECT_FALSE(terms->find("a"));
  terms->count_miss();
  terms->update("a", [](TermEntry& entry) { entry.term_id = 7; });
  terms->update("a", [](TermEntry& entry) {
    entry.bound_blocks_read = true;
    entry.bound_blocks = std::make_shared<std::vector<index::BoundBlock>>(3);
  });
  const auto entry = terms->find("a");
  ASSERT_TRUE(entry);
  EXPECT_EQ(entry->term_id, 7U);
  EXPECT_EQ(entry->bound_blocks->size(), 3U);
  EXPECT_EQ(cache_.stats(),
            (LaneCacheStats{.bytes = 101, .segments = 1, .hits = 1, .misses = 1, .evictions = 0}));
}

TEST_F(LaneCacheTest, ForgetsTheSegmentsUsedLeastRecently) {
  cache_.set_budget(320);
  const auto first = cache_.open(segment(1));
  const auto second = cache_.open(segment(2));
  const auto third = cache_.open(segment(3));
  learn(*first, 'a', 100);
  learn(*second, 'a', 100);
  EXPECT_TRUE(knows(*first, 'a', 100));
  learn(*third, 'a', 100);
  learn(*third, 'b', 50);
  EXPECT_TRUE(knows(*first, 'a', 100));
  EXPECT_FALSE(knows(*second, 'a', 100));
  EXPECT_EQ(cache_.stats().evictions, 1U);
  EXPECT_EQ(cache_.stats().bytes, 250U);

  // A forgotten segment learns again.
  learn(*second, 'a', 45);
  EXPECT_TRUE(knows(*second, 'a', 45));

  cache_.set_budget(0);
  EXPECT_EQ(cache_.stats(),
            (LaneCacheStats{.bytes = 45, .segments = 1, .hits = 3, .misses = 0, .evictions = 3}));
}

TEST_F(LaneCacheTest, TermsAskedForOnceMakeRoomForPostingsInUse) {
  cache_.set_budget(10'000);
  std::vector<std::shared_ptr<SegmentTerms>> segments;
  for (uint64_t slot = 0; slot < 10; ++slot) {
    segments.push_back(cache_.open(segment(slot)));
    learn(*segments.back(), 'a', 900);
  }
  const std::vector<uint32_t> words(21, 1);
  const auto postings = std::make_shared<KeptPostings>(std::span(words).first(20), words, 20);
  int reads = 0;
  for (int round = 0; round < 10; ++round) {
    reads = 0;
    for (const auto& terms : segments) {
      if (terms->find("pump").value_or(TermEntry()).postings != nullptr) continue;
      ++reads;
      terms->update("pump", [&](TermEntry& entry) { entry.postings = postings; });
    }
  }
  EXPECT_EQ(reads, 0);
}

// A merged segment has millions of terms, and many nodes have only one such segment.
TEST_F(LaneCacheTest, ASegmentAloneDoesNotGrowForEver) {
  const auto terms = cache_.open(segment(1));
  const auto blocks = std::make_shared<std::vector<index::BoundBlock>>(1'000'000);
  uint64_t most = 0;
  for (int term = 0; term < 10; ++term) {
    terms->update(std::to_string(term), [&](TermEntry& entry) { entry.bound_blocks = blocks; });
    most = std::max(most, cache_.stats().bytes);
  }
  EXPECT_GT(most, LaneCache::DEFAULT_BUDGET_BYTES);
  EXPECT_LE(most, 3 * LaneCache::DEFAULT_BUDGET_BYTES);
}

TEST_F(LaneCacheTest, ReadersOfAPurgedSegmentNoLongerCache) {
  const auto old_terms = cache_.open(segment(1));
  cache_.evict(segment(1));
  old_terms->update("a", [](TermEntry& entry) { entry.absent = true; });
  EXPECT_FALSE(old_terms->find("a"));
  EXPECT_FALSE(cache_.open(segment(1))->find("a"));
  EXPECT_EQ(cache_.stats().bytes, 0U);
}

TEST_F(LaneCacheTest, CountsBytesUnderConcurrentUse) {
  cache_.set_budget(3000);
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([this, thread] {
      for (uint64_t i = 0; i < 2000; ++i) {
        const uint64_t slot = (i * 7 + thread) % 5;
        if (i % 100 == 99) cache_.evict(segment(slot));
        learn(*cache_.open(segment(slot)), static_cast<char>('a' + i % 26), 41 + i % 60);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  for (uint64_t slot = 0; slot < 5; ++slot) cache_.evict(segment(slot));
  EXPECT_EQ(cache_.stats().bytes, 0U);
}

}  // namespace
}  // namespace korvel::storage
