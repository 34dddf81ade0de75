#include "storage/database/slot_table.h"

#include <optional>

#include <gtest/gtest.h>

namespace korvel::storage {
namespace {

TEST(SlotTable, APinHoldsWhileThoseOfManyOtherSlotsComeAndGo) {
  SlotTable table;
  const SlotLock slot(table, {"docs", 1, 0});
  std::optional<SlotPin> pin = SlotPin::acquire(table, slot.segment()).value();
  for (uint64_t other = 1; other < 20'000; ++other) {
    ASSERT_TRUE(SlotPin::acquire(table, {"docs", 1, other}));
  }
  const auto while_pinned = ReaderExclusion::acquire(slot);
  ASSERT_FALSE(while_pinned);
  EXPECT_TRUE(is_busy(while_pinned.error()));

  pin.reset();
  EXPECT_TRUE(ReaderExclusion::acquire(slot));
}

}  // namespace
}  // namespace korvel::storage
