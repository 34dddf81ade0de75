/*
 * Checks the number parsers against texts they must take, refuse or round. Doubles are compared
 * through the text debug_number gives them, because NaN equals nothing and -0.0 equals 0.0 as
 * values.
 */
#include "base/number_text.h"

#include <cmath>
#include <limits>
#include <string>

#include <gtest/gtest.h>

#include "base/text.h"

namespace korvel::base {
namespace {

TEST(NumberText, TakesWholeNumbersOnly) {
  EXPECT_EQ(parse_u64("+18446744073709551615"), UINT64_MAX);
  EXPECT_EQ(parse_i64("-9223372036854775808"), INT64_MIN);
  // Both parsers must refuse each of these, so a plain negative number can't join the list. The
  // last two are UINT64_MAX + 1 and INT64_MIN - 1.
  for (const char* text : {"", "+", "-", "+-5", "-+5", " 5", "5 ", "5.0", "0x5", "1e3",
                           "18446744073709551616", "-9223372036854775809"}) {
    EXPECT_EQ(parse_u64(text), std::nullopt) << text;
    EXPECT_EQ(parse_i64(text), std::nullopt) << text;
  }
  // Not in the list above, because parse_i64 takes it as 0.
  EXPECT_EQ(parse_u64("-0"), std::nullopt);
}

TEST(NumberText, RoundsFloatsLikeIeee) {
  // 9007199254740993 is 2^53 + 1, halfway between two doubles, and goes to the even one.
  const std::pair<const char*, const char*> cases[] = {
      {"0.1", "0.1"},      {"+.5", "0.5"},       {"1.e2", "100.0"},
      {"-1E-2", "-0.01"},  {"-inf", "-inf"},     {"+INFINITY", "inf"},
      {"NaN", "NaN"},      {"1e999", "inf"},     {"-1e999", "-inf"},
      {"-1e-999", "-0.0"}, {"1e-320", "1e-320"}, {"9007199254740993", "9007199254740992.0"},
      {"", "none"},        {".", "none"},        {"1e", "none"},
      {"0x10", "none"},    {"nan(1)", "none"},   {"+-1", "none"},
      {"1,5", "none"},     {" 1", "none"},       {"infinit", "none"},
  };
  for (const auto& [text, expected] : cases) {
    const auto value = parse_f64(text);
    EXPECT_EQ(value ? debug_number(*value) : "none", expected) << text;
  }
  EXPECT_EQ(parse_f32("0.1"), 0.1F);
  EXPECT_EQ(parse_f32("1e99"), std::numeric_limits<float>::infinity());
  EXPECT_TRUE(std::signbit(*parse_f32("-1e-99")));
}

}  // namespace
}  // namespace korvel::base
