/*
 * Checks the integer keys against one ascending list that holds the special values of a
 * floating-point type, for double and float alike. Neighbours are compared in both directions, and
 * keys of double are turned back into their numbers.
 */
#include "base/total_order.h"

#include <limits>

#include <gtest/gtest.h>

namespace korvel::base {
namespace {

template <typename Float>
void expect_total_order() {
  using Limits = std::numeric_limits<Float>;
  const Float ascending[] = {-Limits::quiet_NaN(),
                             -Limits::infinity(),
                             Limits::lowest(),
                             Float{-1},
                             -Limits::denorm_min(),
                             Float{-0.0},
                             Float{0},
                             Limits::denorm_min(),
                             Float{1},
                             Limits::max(),
                             Limits::infinity(),
                             Limits::quiet_NaN()};
  // Under the plain < operator, the pairs with a NaN and the pair of -0 and +0 would fail. The
  // reverse comparison rules out an order that calls both sides less.
  for (size_t i = 1; i < std::size(ascending); ++i) {
    EXPECT_TRUE(total_order_less(ascending[i - 1], ascending[i])) << i;
    EXPECT_FALSE(total_order_less(ascending[i], ascending[i - 1])) << i;
  }
}

TEST(TotalOrder, PlacesZerosInfinitiesAndNaNs) {
  expect_total_order<double>();
  expect_total_order<float>();
  EXPECT_EQ(double_of_total_order_key(total_order_key(-2.5)), -2.5);
  EXPECT_EQ(double_of_total_order_key(total_order_key(2.5)), 2.5);
}

}  // namespace
}  // namespace korvel::base
