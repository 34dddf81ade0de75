/*
 * Checks that exclusions yield to pins and locks that are already there, and keep new ones out
 * while they last.
 */
#include "storage/database/slot_table.h"

#include <atomic>
#include <chrono>
#include <optional>
#include <thread>

#include <gtest/gtest.h>

namespace korvel::storage {
namespace {

TEST(SlotTable, APinHoldsWhileThoseOfManyOtherSlotsComeAndGo) {
  SlotTable table;
  const SlotLock slot(table, {"docs", 1, 0});
  std::optional<SlotPin> pin = SlotPin::acquire(table, slot.segment()).value();
  // Each of these pins ends at once and leaves a count of 0, so the stripe passes 4096 counts and
  // is swept several times. The count of the first pin is 1 and has to survive.
  for (uint64_t other = 1; other < 20'000; ++other) {
    ASSERT_TRUE(SlotPin::acquire(table, {"docs", 1, other}));
  }
  const auto while_pinned = ReaderExclusion::acquire(slot);
  ASSERT_FALSE(while_pinned);
  EXPECT_TRUE(is_busy(while_pinned.error()));

  pin.reset();
  EXPECT_TRUE(ReaderExclusion::acquire(slot));
}

TEST(SlotTable, ARangeIsExcludedOnceNobodyUsesAnyOfIt) {
  SlotTable table;
  const SegmentRef first{"docs", 1, 5};
  const SegmentRef inside{"docs", 2, 0};
  const SegmentRef last{"docs", 3, 7};
  const SegmentRef outside{"docs", 3, 8};
  const auto exclude = [&] { return SlotRangeExclusion::acquire(table, first, last); };
  {
    const SlotPin pin = SlotPin::acquire(table, last).value();
    // A failed attempt must lift its exclusion, or the next one would trip the assertion in
    // exclude.
    EXPECT_TRUE(is_busy(exclude().error()));
  }
  {
    const SlotLock lock(table, inside);
    EXPECT_TRUE(is_busy(exclude().error()));
  }
  // One past the last slot, so this pin must not hinder the exclusion.
  const SlotPin elsewhere = SlotPin::acquire(table, outside).value();
  std::atomic<bool> has_lock = false;
  std::jthread writer;
  {
    const auto exclusion = exclude();
    ASSERT_TRUE(exclusion);
    EXPECT_FALSE(SlotPin::acquire(table, first));
    EXPECT_TRUE(SlotPin::acquire(table, outside));
    const SlotLock free(table, outside);
    writer = std::jthread([&] {
      const SlotLock lock(table, inside);
      has_lock = true;
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_FALSE(has_lock);
  }
  // Only after the exclusion's scope has ended, since the writer waits for that.
  writer.join();
  EXPECT_TRUE(has_lock);
  EXPECT_TRUE(SlotPin::acquire(table, first));
}

}  // namespace
}  // namespace korvel::storage
