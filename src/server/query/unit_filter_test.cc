/*
 * Checks the counting and seeking of FilterSet at its edges: ranges that include both ends, are
 * reversed or reach UINT32_MAX, and seeks past the last member or in an empty set.
 */
#include "server/query/unit_filter.h"

#include <gtest/gtest.h>

namespace korvel::server {
namespace {

TEST(FilterSet, CountsAndSeeksItsMembers) {
  const FilterSet set(Roaring::bitmapOf(4, 3, 5, 70'000, UINT32_MAX));
  EXPECT_EQ(set.count_in(3, 5), 2u);
  EXPECT_EQ(set.count_in(4, 4), 0u);
  EXPECT_EQ(set.count_in(5, 4), 0u);
  EXPECT_EQ(set.count_in(0, UINT32_MAX), 4u);
  EXPECT_EQ(set.seek(0), 3u);
  EXPECT_EQ(set.seek(5), 5u);
  EXPECT_EQ(set.seek(6), 70'000u);
  EXPECT_FALSE(FilterSet(Roaring::bitmapOf(1, 3)).seek(4));
  EXPECT_FALSE(FilterSet(Roaring()).seek(0));
}

}  // namespace
}  // namespace korvel::server
