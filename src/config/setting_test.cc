/*
 * Tests parsing, display and constraint checks of setting values through their public functions.
 * Parsing runs over a table and compares debug forms, so that one string shows both the kind and
 * the value that came out. The other tests compare exact texts, messages included, so a change of
 * wording fails here too.
 */
#include "config/setting.h"

#include <gtest/gtest.h>

namespace korvel::config {
namespace {

// What `text` means for `kind`, in debug form, or "refused".
std::string parsed(SettingKind kind, std::string_view text) {
  const auto value = parse_value(kind, text);
  return value ? debug_form(*value) : "refused";
}

// The cases sit at the edges: the largest and smallest integers and the numbers just beyond them,
// signs, stray spaces, half-written numbers, and durations with and without a unit. The last
// duration fits a u64 as seconds but not as milliseconds.
TEST(Setting, ParsesTextByKind) {
  const struct {
    SettingKind kind;
    std::string_view text;
    std::string_view expected;
  } CASES[] = {
      {SettingKind::Bool, "on", "Bool(true)"},
      {SettingKind::Bool, "0", "Bool(false)"},
      {SettingKind::Bool, "True", "refused"},
      {SettingKind::I64, "-9223372036854775808", "I64(-9223372036854775808)"},
      {SettingKind::I64, "9223372036854775808", "refused"},
      {SettingKind::I64, "+-5", "refused"},
      {SettingKind::U64, "+5", "U64(5)"},
      {SettingKind::U64, "18446744073709551615", "U64(18446744073709551615)"},
      {SettingKind::U64, "18446744073709551616", "refused"},
      {SettingKind::U64, "-1", "refused"},
      {SettingKind::U64, " 5", "refused"},
      {SettingKind::U64, "5.0", "refused"},
      {SettingKind::U64, "", "refused"},
      {SettingKind::F64, ".5", "F64(0.5)"},
      {SettingKind::F64, "1.e2", "F64(100.0)"},
      {SettingKind::F64, "-Infinity", "F64(-inf)"},
      {SettingKind::F64, ".", "refused"},
      {SettingKind::F64, "1e", "refused"},
      {SettingKind::F64, "0x10", "refused"},
      {SettingKind::F64, "nan(1)", "refused"},
      {SettingKind::Str, "a \"b\"", "Str(\"a \\\"b\\\"\")"},
      {SettingKind::Enum, "Zstd", "Enum(\"Zstd\")"},
      {SettingKind::Duration, "250ms", "Duration(250ms)"},
      {SettingKind::Duration, "1500", "Duration(1.5s)"},
      {SettingKind::Duration, "1m", "Duration(60s)"},
      {SettingKind::Duration, "1h", "Duration(3600s)"},
      {SettingKind::Duration, "5 s", "Duration(5s)"},
      {SettingKind::Duration, "\u00a0 7 ", "Duration(7ms)"},
      {SettingKind::Duration, "ms", "refused"},
      {SettingKind::Duration, "5d", "refused"},
      {SettingKind::Duration, "-5s", "refused"},
      {SettingKind::Duration, "18446744073709551615s", "refused"},
  };
  // The kind and the text are added to the message because all cases share this one line.
  for (const auto& test : CASES)
    EXPECT_EQ(parsed(test.kind, test.text), test.expected) << name(test.kind) << " " << test.text;
}

TEST(Setting, DisplaysValuesAsPeopleWriteThem) {
  EXPECT_EQ(display(SettingDuration{1, 500'000'000}), "1500ms");
  // 0.4 ms is cut to zero, not rounded up.
  EXPECT_EQ(display(SettingDuration{0, 400'000}), "0ms");
  // The largest number of seconds, whose milliseconds no longer fit 64 bits.
  EXPECT_EQ(display(SettingDuration{~uint64_t{0}, 0}), "18446744073709551615000ms");
  EXPECT_EQ(display(SettingValue(1e21)), "1000000000000000000000");
  // 0.125 is exact in binary and lies halfway between 0.12 and 0.13; the tie goes to the even
  // digit.
  EXPECT_EQ(display(SettingValue(0.125), 2), "0.12");
  EXPECT_EQ(display(SettingValue(int64_t{-3})), "-3");
  EXPECT_EQ(display(EnumWord{"lz4"}), "lz4");
}

TEST(Setting, ChecksConstraints) {
  const Constraint range = U64Range{1, 8};
  // Static because EnumWords only holds a span of the words and does not own them.
  static constexpr std::string_view WORDS[] = {"none", "lz4"};
  const Constraint words = EnumWords{WORDS};
  // The type is spelled out so that the value becomes a U64, the one kind that a range is compared
  // with.
  EXPECT_TRUE(check(range, uint64_t{1}));
  EXPECT_TRUE(check(range, uint64_t{8}));
  EXPECT_EQ(check(range, uint64_t{9}).error(), "must be in [1, 8], got 9");
  EXPECT_TRUE(check(words, EnumWord{"lz4"}));
  EXPECT_EQ(check(words, EnumWord{"LZ4"}).error(), R"(not one of ["none", "lz4"], got LZ4)");
  // A value of the wrong kind gets a message of its own, which names the constraint and the kind
  // instead of the value.
  EXPECT_EQ(check(range, true).error(),
            "constraint U64Range { min: 1, max: 8 } does not apply to a bool value");
  // The text equals an allowed word, but free text is not an EnumWord and is refused all the same.
  EXPECT_EQ(check(words, std::string("lz4")).error(),
            R"(constraint Enum(["none", "lz4"]) does not apply to a string value)");
  EXPECT_TRUE(check(std::monostate{}, std::string("anything")));
}

}  // namespace
}  // namespace korvel::config
