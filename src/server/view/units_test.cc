/*
 * Checks how often opening a view's units prints a line about a segment that is not there. One
 * Units object lives through the whole test, so what it remembers from one call of the helper
 * decides what the next call prints.
 */
#include "server/view/units.h"

#include <gtest/gtest.h>

#include "storage/testing/sample_segment.h"

namespace korvel::server {
namespace {

class UnitsTest : public storage::SharedStorageTest {
 protected:
  // How many segments are reported when these are opened, none of which is there.
  size_t reports_for(std::initializer_list<uint64_t> slots) {
    NamespaceView view{.name = "docs"};
    std::vector<SealedSegment> sealed;
    for (const uint64_t slot : slots) sealed.push_back({.record = {.segment = {"docs", 31, slot}}});
    view.set_sealed(std::move(sealed));

    ::testing::internal::CaptureStderr();
    EXPECT_EQ(units_.open_units(view)->dropped.size(), slots.size());
    const std::string printed = ::testing::internal::GetCapturedStderr();
    size_t reports = 0;
    for (size_t at = 0; (at = printed.find("absent: docs segment ", at)) != printed.npos; ++at)
      ++reports;
    return reports;
  }

  Units units_{*db_, vector::VectorMetric::Cosine};
};

TEST_F(UnitsTest, AnAbsentSegmentIsReportedOnceAndForgottenWhenItIsNoLongerListed) {
  EXPECT_EQ(reports_for({1, 2}), 2u);
  EXPECT_EQ(reports_for({1, 2}), 0u);
  EXPECT_EQ(reports_for({2, 3}), 1u);
  // Slot 2 is listed in every round and stays silent, so the one report is for the new slot.
  for (uint64_t slot = 4; slot < 8; ++slot) EXPECT_EQ(reports_for({2, slot}), 1u);
  EXPECT_EQ(reports_for({2}), 0u);
  // Slot 1 was last listed in the second call, so it counts as new again.
  EXPECT_EQ(reports_for({1}), 1u);
}

}  // namespace
}  // namespace korvel::server
