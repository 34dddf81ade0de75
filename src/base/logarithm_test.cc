/*
 * Compares the project's logarithms with the C library's long double versions, rounded to double.
 * Random and stepped inputs may differ slightly from the reference, while chosen values must match
 * exactly.
 */
#include "base/logarithm.h"

#include <bit>
#include <cmath>
#include <cstdint>
#include <random>

#include <gtest/gtest.h>

namespace korvel::base {
namespace {

TEST(Logarithm, RoundsAsTheExactValueDoes) {
  std::mt19937_64 random(3);
  int differences = 0;
  for (int i = 0; i < 200'000; ++i) {
    // The 53 random bits scaled by 2^-60 stay below 2^-7, so x lies from 1 to just under 1.0078.
    const double near_one = 1 + static_cast<double>(random() >> 11) * 0x1p-60;
    // The shift clears the sign and the top exponent bit, and the OR sets the lowest one: x is
    // positive, normal and below 2.
    const double any = std::bit_cast<double>(random() >> 2 | 0x0010'0000'0000'0000);
    for (const double x : {near_one, any}) {
      const auto expected = static_cast<double>(std::log(static_cast<long double>(x)));
      const double found = natural_log(x);
      ASSERT_NEAR(found, expected, std::abs(expected) * 0x1p-52) << x;
      differences += found != expected;
    }
  }
  EXPECT_LT(differences, 1000);

  for (int exponent = -1000; exponent < 1000; ++exponent) {
    EXPECT_EQ(binary_log(std::ldexp(1.0, exponent)), exponent);
  }
  EXPECT_DOUBLE_EQ(binary_log(10), 3.321928094887362);
  EXPECT_EQ(natural_log(1), 0.0);
  EXPECT_EQ(natural_log(0), -INFINITY);
  EXPECT_TRUE(std::isnan(binary_log(-1)));
  EXPECT_EQ(std::bit_cast<uint64_t>(natural_log(2)), 0x3FE62E42FEFA39EF);
}

TEST(Logarithm, OfOnePlusASmallNumberKeepsItsBits) {
  // Small steps cross 0.4, where natural_log_1p() changes its method.
  for (double x = 1e-45; x < 1e38; x *= 1.003) {
    const auto expected = static_cast<double>(std::log1p(static_cast<long double>(x)));
    ASSERT_NEAR(natural_log_1p(x), expected, expected * 0x1p-52) << x;
  }
  EXPECT_EQ(natural_log_1p(0), 0.0);
  EXPECT_EQ(natural_log_1p(INFINITY), INFINITY);
}

}  // namespace
}  // namespace korvel::base
