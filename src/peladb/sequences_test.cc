/*
 * Checks how reserved ranges become visible, and how snapshots and ingestions hold the compaction
 * limit down. The first tests drive a Sequences through reserving, publishing and advancing, and
 * read the visible sequence in between, where an unfinished range shows. The others put a
 * SnapshotRegistry on top, which takes both its numbers and its upper bound from there.
 */
#include "peladb/sequences.h"

#include <atomic>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "peladb/snapshot_registry.h"

namespace peladb {
namespace {

TEST(Sequences, ALaterRangeWaitsForTheEarlierOnes) {
  Sequences sequences(2);
  EXPECT_EQ(sequences.visible(), 2u);
  EXPECT_EQ(sequences.reserve(2), 3u);
  EXPECT_EQ(sequences.reserve(2), 5u);
  // Publication still stands at 3, so [5, 7) is parked. Publishing [3, 5) moves it to 5, where the
  // parked range is found and carries it on to 7: 6 is visible.
  sequences.publish(5, 7);
  EXPECT_EQ(sequences.visible(), 2u);
  sequences.publish(3, 5);
  EXPECT_EQ(sequences.visible(), 6u);
}

TEST(Sequences, AdvanceNeverLowersAndNeverPassesAnUnfinishedRange) {
  Sequences sequences(3);
  sequences.advance(0);
  sequences.advance(3);
  EXPECT_EQ(sequences.visible(), 3u);
  const uint64_t first = sequences.reserve(1);
  // 4 is still unfinished, so this claims [5, 11) and parks it; publishing 4 then makes 10 visible
  // at once.
  sequences.advance(10);
  EXPECT_EQ(sequences.next(), 11u);
  EXPECT_EQ(sequences.visible(), 3u);
  sequences.publish(first, first + 1);
  EXPECT_EQ(sequences.visible(), 10u);
  sequences.advance(7);
  EXPECT_EQ(sequences.next(), 11u);
}

TEST(Sequences, ReservedRangesArePublishedOnEveryWayOut) {
  Sequences sequences;
  try {
    ReservedSequences reserved(sequences, 3);
    EXPECT_EQ(reserved.first(), 1u);
    EXPECT_EQ(reserved.last(), 3u);
    throw 1;
  } catch (int) {
  }
  EXPECT_EQ(sequences.visible(), 3u);
}

TEST(Sequences, ManyThreadsLeaveNoGap) {
  Sequences sequences;
  std::atomic<bool> went_back = false;
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([&, thread] {
      uint64_t last = 0;
      for (int i = 0; i < 20'000; ++i) {
        ReservedSequences reserved(sequences, 1 + (i + thread) % 3);
        const uint64_t visible = sequences.visible();
        // The thread's own range is unpublished here, so the visible sequence must lie below it.
        if (visible < last || visible >= reserved.first()) went_back = true;
        last = visible;
      }
    });
  }
  // Joins the threads. Until then ranges can be open, and the last check would not hold.
  threads.clear();
  EXPECT_FALSE(went_back);
  EXPECT_EQ(sequences.visible() + 1, sequences.next());
}

TEST(SnapshotRegistry, CountsAndLimitsCompaction) {
  Sequences sequences(5);
  SnapshotRegistry registry(sequences);
  EXPECT_EQ(registry.compaction_limit(nullptr), 5u);
  const SnapshotRegistry::Snapshot first = registry.acquire();
  SnapshotRegistry::Snapshot second;
  // Another thread may use another stripe, and count() has to add up both.
  std::jthread([&] { second = registry.acquire(); }).join();
  EXPECT_EQ(first.sequence, 5u);
  EXPECT_EQ(registry.count(5), 2u);
  sequences.advance(9);
  {
    RegisteredSnapshot ahead(registry, 12);
    // Gets 9 although 12 is registered already; in a shared stripe it has to go in before it.
    RegisteredSnapshot now(registry);
    EXPECT_EQ(ahead.sequence(), 12u);
    EXPECT_EQ(now.sequence(), 9u);
    EXPECT_EQ(registry.compaction_limit(nullptr), 5u);
  }
  registry.release(first);
  EXPECT_EQ(registry.compaction_limit(nullptr), 5u);
  registry.release(second);
  EXPECT_EQ(registry.count(5), 0u);
  EXPECT_EQ(registry.compaction_limit(nullptr), 9u);
}

TEST(SnapshotRegistry, AnOpenIngestionLimitsItsOwnFamilyOnly) {
  Sequences sequences(5);
  SnapshotRegistry registry(sequences);
  // The registry only compares this pointer and never follows it.
  const auto* const family = reinterpret_cast<const ColumnFamily*>(&sequences);
  const uint64_t sequence = registry.acquire_ingestion(family);
  EXPECT_EQ(sequence, 6u);
  EXPECT_EQ(sequences.visible(), 6u);
  sequences.advance(20);
  EXPECT_EQ(registry.compaction_limit(family), 6u);
  EXPECT_EQ(registry.compaction_limit(nullptr), 20u);
  registry.release_ingestion(family, sequence);
  EXPECT_EQ(registry.compaction_limit(family), 20u);
}

}  // namespace
}  // namespace peladb
