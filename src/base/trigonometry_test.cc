/*
 * Compares sine_cosine with the long double functions of the standard library at random angles,
 * then with exact constants at whole quarter turns. The generator has a fixed seed, so each run
 * sees the same angles.
 */
#include "base/trigonometry.h"

#include <cmath>
#include <random>

#include <gtest/gtest.h>

namespace korvel::base {
namespace {

TEST(Trigonometry, RoundsAsTheExactValuesDo) {
  std::mt19937_64 random(7);
  int differences = 0;
  const auto check = [&](double found, long double expected) {
    ASSERT_NEAR(found, static_cast<double>(expected),
                std::abs(static_cast<double>(expected)) * 0x1p-52);
    differences += found != static_cast<double>(expected);
  };
  for (int i = 0; i < 1'000'000; ++i) {
    // The upper 53 bits, scaled by 2^-53, give an even spread from 0 to just below 1, then
    // stretched to one turn.
    const double angle = static_cast<double>(random() >> 11) * 0x1p-53 * 6.283185307179586;
    const auto [sine, cosine] = sine_cosine(angle);
    check(sine, std::sin(static_cast<long double>(angle)));
    check(cosine, std::cos(static_cast<long double>(angle)));
  }
  // Of two million results, fewer than one in a thousand may round differently from the reference.
  EXPECT_LT(differences, 2000);
}

// Where nearly all digits of the angle cancel out.
TEST(Trigonometry, KeepsItsDigitsNearWholeQuarters) {
  // The double nearest to a quarter turn falls short of it by about 6.1e-17. The cosine there is
  // that shortfall and not 0, so it shows whether the reduction kept its digits.
  constexpr double QUARTER = 0x1.921fb54442d18p+0;
  EXPECT_EQ(sine_cosine(0).sine, 0);
  EXPECT_EQ(sine_cosine(0).cosine, 1);
  EXPECT_EQ(sine_cosine(QUARTER).sine, 1);
  EXPECT_EQ(sine_cosine(QUARTER).cosine, 0x1.1a62633145c07p-54);
  EXPECT_EQ(sine_cosine(2 * QUARTER).sine, 0x1.1a62633145c07p-53);
  EXPECT_EQ(sine_cosine(2 * QUARTER).cosine, -1);
  EXPECT_EQ(sine_cosine(3 * QUARTER).cosine, -0x1.a79394c9e8a0ap-53);
  EXPECT_EQ(sine_cosine(4 * QUARTER).sine, -0x1.1a62633145c07p-52);
}

}  // namespace
}  // namespace korvel::base
