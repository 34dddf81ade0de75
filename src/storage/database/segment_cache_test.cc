/*
 * Tests the two caches of decoded segment data by what a caller can see: which finds succeed and
 * how many bytes are counted. Both are held to the same rules: they stay useful when more is asked
 * for than fits, and an eviction also binds readers that began before it. The bases are never read
 * and have sizes chosen by the test, so budgets can be small; for terms, one test derives its
 * budget from the cache's own count.
 */
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "storage/database/lane_cache.h"
#include "storage/database/segment_base_cache.h"

namespace korvel::storage {
namespace {

// The cache never looks into what it holds.
std::shared_ptr<const SegmentBase> stand_in() {
  // Each call allocates anew, so the address tells bases apart. The result shares ownership of the
  // byte and must not be dereferenced.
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
  // 80 - 40 + 60 is exactly the budget of 100, so 3 stays. This find also marks 3 as used, and so
  // 1 goes when the budget falls.
  EXPECT_NE(cache.find(segment(3)), nullptr);

  cache.set_budget(50);
  EXPECT_NE(cache.find(segment(3)), nullptr);
  EXPECT_EQ(cache.find(segment(1)), nullptr);

  // Larger than the budget, but alone.
  cache.evict(segment(3));
  const auto huge = insert(4, 1000);
  EXPECT_EQ(cache.find(segment(4)), huge);
}

TEST(SegmentBaseCache, ServesWhatItHoldsToThoseWhoWantMore) {
  constexpr uint64_t SEGMENTS = 60;
  constexpr int ROUNDS = 100;
  SegmentBaseCache cache;
  cache.set_budget(SEGMENTS / 2);
  // Returns how often the segments from `first` on were there.
  const auto ask = [&](uint64_t first, int rounds) {
    uint64_t hits = 0;
    for (int round = 0; round < rounds; ++round) {
      for (uint64_t slot = first; slot < first + SEGMENTS; ++slot) {
        if (cache.find(segment(slot)) != nullptr) {
          ++hits;
        } else {
          cache.insert(segment(slot), stand_in(), 1, cache.generation());
        }
      }
    }
    return hits;
  };
  // Asked in a cycle with room for half, a strict least-recently-used order would drop each
  // segment before its next turn and never hit. Here more than 2000 of the 6000 finds must
  // succeed.
  EXPECT_GT(ask(0, ROUNDS), ROUNDS * SEGMENTS / 3);
  // Others take their place once these are no longer asked for.
  ask(SEGMENTS, 20);
  EXPECT_GT(ask(SEGMENTS, ROUNDS), ROUNDS * SEGMENTS / 3);
}

TEST(SegmentBaseCache, LetsGoOfABaseForEveryThread) {
  SegmentBaseCache cache;
  std::shared_ptr<const SegmentBase> base = stand_in();
  const std::weak_ptr watched = base;
  cache.insert(segment(1), std::move(base), 1, cache.generation());
  // The threads run one after another, and their finds can leave shortcuts in different stripes.
  // One that evict() missed would keep the base alive.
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

TermEntry entry_of(uint32_t term_id) { return {.term_id = term_id, .document_frequency = 1}; }

TEST(LaneCache, RemembersWhatWasLearntOfATerm) {
  LaneCache cache;
  const auto terms = cache.open(segment(1));
  EXPECT_EQ(cache.open(segment(1)), terms);
  EXPECT_FALSE(terms->find("a", TermPart::All));
  terms->count_miss();
  const auto add_bounds = [](TermEntry& entry) {
    entry.bound_blocks_read = true;
    entry.bound_blocks = std::make_shared<std::vector<index::BoundBlock>>(3);
  };
  terms->extend("a", add_bounds);
  // extend() adds to a known entry and does not create one, so the term is still not found.
  EXPECT_FALSE(terms->find("a", TermPart::All));
  terms->learn("a", entry_of(7));
  terms->extend("a", add_bounds);
  const auto entry = terms->find("a", TermPart::All);
  ASSERT_TRUE(entry);
  EXPECT_EQ(entry->term_id, 7U);
  EXPECT_EQ(entry->bound_blocks->size(), 3U);
  const LaneCacheStats stats = cache.stats();
  EXPECT_GT(stats.bytes, 0U);
  // The one hit is the find that succeeded. The two that failed are not counted: the miss comes
  // from count_miss().
  EXPECT_EQ(stats, (LaneCacheStats{.bytes = stats.bytes, .segments = 1, .hits = 1, .misses = 1}));
}

// Whether in one large segment or in many small ones.
TEST(LaneCache, ServesWhatItHoldsToThoseWhoWantMore) {
  constexpr uint32_t TERMS = 4'000;
  for (const uint32_t segments : {1, 200}) {
    SCOPED_TRACE(segments);
    LaneCache cache;
    std::vector<std::shared_ptr<SegmentTerms>> terms;
    for (uint32_t slot = 0; slot < segments; ++slot) terms.push_back(cache.open(segment(slot)));
    // Returns how many of the terms were there in the last round.
    const auto ask = [&](const std::string& name, uint32_t count, int rounds) {
      uint32_t hits = 0;
      for (int round = 0; round < rounds; ++round) {
        hits = 0;
        for (uint32_t i = 0; i < count; ++i) {
          // With 200 segments, each gets 20 of the 4000 terms: i = 401 is term 2 of segment 1.
          SegmentTerms& asked = *terms[i % segments];
          const std::string term = name + std::to_string(i / segments);
          if (asked.find(term, TermPart::All)) {
            ++hits;
          } else {
            asked.learn(term, entry_of(i));
          }
        }
      }
      return hits;
    };
    EXPECT_EQ(ask("old", TERMS, 2), TERMS);
    const uint64_t budget = cache.stats().bytes / 2;
    cache.set_budget(budget);
    EXPECT_GT(ask("old", TERMS, 20), TERMS / 3);
    EXPECT_LE(cache.stats().bytes, budget);
    // Others take their place once these are no longer asked for, and soon if they fit.
    EXPECT_GT(ask("new", TERMS, 40), TERMS / 3);
    // 1600 terms fit in a budget that is half of what 4000 take, so more than nine in ten must be
    // there in the eighth round.
    EXPECT_GT(ask("few", TERMS * 2 / 5, 8), TERMS * 2 / 5 * 9 / 10);
    EXPECT_GT(ask("old", TERMS, 20), TERMS / 3);
    EXPECT_LE(cache.stats().bytes, budget);

    cache.set_budget(0);
    EXPECT_EQ(cache.stats().bytes, 0U);
  }
}

TEST(LaneCache, ReadersOfAPurgedSegmentNoLongerCache) {
  LaneCache cache;
  const auto old_terms = cache.open(segment(1));
  old_terms->learn("b", entry_of(1));
  cache.evict(segment(1));
  // The handle outlives the eviction, but what it learns is discarded and what it knew is gone.
  // Otherwise a reader of purged content could pass it to those who open the slot again.
  old_terms->learn("a", {.absent = true});
  EXPECT_FALSE(old_terms->find("a", TermPart::None));
  EXPECT_FALSE(old_terms->find("b", TermPart::None));
  EXPECT_FALSE(cache.open(segment(1))->find("a", TermPart::None));
  EXPECT_EQ(cache.stats().bytes, 0U);
}

TEST(LaneCache, CountsBytesUnderConcurrentUse) {
  LaneCache cache;
  cache.set_budget(3000);
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([&cache, thread] {
      for (uint64_t i = 0; i < 2000; ++i) {
        const uint64_t slot = (i * 7 + thread) % 5;
        // 99 * 7 leaves 3 when divided by 5 and 700 leaves nothing, so each thread keeps evicting
        // one slot: 3, 4, 0 and 1 for threads 0 to 3.
        if (i % 100 == 99) cache.evict(segment(slot));
        const auto terms = cache.open(segment(slot));
        const std::string term = std::to_string(i % 60);
        terms->learn(term, entry_of(i % 60));
        // The id is the term's number whoever learnt it, so a shared entry must match. A miss is
        // allowed, as another thread may evict in between.
        if (const auto entry = terms->find(term, TermPart::All)) {
          EXPECT_EQ(entry->term_id, i % 60);
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // Bytes counted twice, or not given back because of a race, would remain after this.
  for (uint64_t slot = 0; slot < 5; ++slot) cache.evict(segment(slot));
  EXPECT_EQ(cache.stats().bytes, 0U);
}

}  // namespace
}  // namespace korvel::storage
