/*
 * Tests two caches with a byte budget: one holds a base per segment, the other entries by segment
 * and term. Both let go of the least recently used segment first, and refuse an insert whose
 * generation was read before an eviction. Values are told apart by pointer alone, so placeholders
 * serve.
 */
#include "storage/segment_cache.h"

#include <gtest/gtest.h>

namespace korvel::storage {
namespace {

// The caches never look into what they hold.
template <typename T>
std::shared_ptr<const T> stand_in() {
  const auto bytes = std::make_shared<char>();
  // The aliasing constructor shares ownership of the byte while pointing at it as a T; the pointer
  // is compared, never dereferenced.
  return {bytes, reinterpret_cast<const T*>(bytes.get())};
}

SegmentRef segment(uint64_t slot) { return {"docs", 1, slot}; }

TEST(SegmentBaseCache, DropsTheLeastRecentlyUsed) {
  SegmentBaseCache cache;
  cache.set_budget(100);
  const auto insert = [&](uint64_t slot, uint64_t bytes) {
    auto base = stand_in<SegmentBase>();
    cache.insert(segment(slot), base, bytes, cache.generation());
    return base;
  };
  const auto first = insert(1, 40);
  insert(2, 40);
  EXPECT_EQ(cache.find(segment(1)), first);
  // Three times 40 exceeds 100, so segment 2 goes: the find above made segment 1 the more recent.
  insert(3, 40);
  EXPECT_EQ(cache.find(segment(2)), nullptr);
  EXPECT_EQ(cache.find(segment(1)), first);

  // Replacing an entry charges the difference only.
  insert(1, 60);
  EXPECT_NE(cache.find(segment(3)), nullptr);

  // The most recently used entry stays even above the budget: here segment 3, later the 1000 bytes
  // of segment 4.
  cache.set_budget(0);
  EXPECT_NE(cache.find(segment(3)), nullptr);
  EXPECT_EQ(cache.find(segment(1)), nullptr);
  const auto huge = insert(4, 1000);
  EXPECT_EQ(cache.find(segment(4)), huge);
  EXPECT_EQ(cache.find(segment(3)), nullptr);
}

TEST(SegmentBaseCache, RefusesWhatWasReadBeforeAnEviction) {
  SegmentBaseCache cache;
  const uint64_t before = cache.generation();
  cache.evict(segment(1));
  cache.insert(segment(1), stand_in<SegmentBase>(), 1, before);
  EXPECT_EQ(cache.find(segment(1)), nullptr);
}

TEST(LaneCache, EvictsWholeSegmentsAndCounts) {
  LaneCache cache;
  cache.set_budget(100);
  const auto insert = [&](uint64_t slot, std::string_view term, uint64_t bytes) {
    auto entry = stand_in<TermEntry>();
    cache.insert(segment(slot), term, entry, bytes, cache.generation());
    return entry;
  };
  insert(1, "a", 30);
  const auto b = insert(1, "b", 30);
  insert(2, "a", 30);
  EXPECT_EQ(cache.get(segment(1), "b"), b);
  EXPECT_EQ(cache.get(segment(1), "c"), nullptr);
  cache.count_miss();
  // Replacing 30 bytes with 10 takes the total from 90 to 70.
  insert(1, "a", 10);
  EXPECT_EQ(cache.stats(),
            (LaneCacheStats{.bytes = 70, .segments = 2, .hits = 1, .misses = 1, .evictions = 0}));

  // This makes 110 bytes, so segment 2 goes with its 30, which leaves 80.
  insert(3, "a", 40);
  EXPECT_EQ(cache.get(segment(2), "a"), nullptr);
  EXPECT_EQ(cache.get(segment(1), "b"), b);
  EXPECT_EQ(cache.stats(),
            (LaneCacheStats{.bytes = 80, .segments = 2, .hits = 2, .misses = 1, .evictions = 1}));

  const uint64_t before = cache.generation();
  cache.evict(segment(1));
  cache.insert(segment(1), "a", stand_in<TermEntry>(), 1, before);
  EXPECT_EQ(cache.get(segment(1), "a"), nullptr);
  EXPECT_EQ(cache.stats().bytes, 40U);
}

}  // namespace
}  // namespace korvel::storage
