/*
 * Pins down which texts parse under each field kind, what they parse to, when two texts are equal
 * and which texts a range admits. Most tests are tables of rows that go through a shared loop or
 * helper, with failures naming the text at fault. Since stored documents are filtered by these
 * rules, an expectation that has to change means that existing data would be read differently.
 */
#include "schema/typed_value.h"

#include <limits>
#include <vector>

#include <gmock/gmock.h>

#include "schema/typed_range.h"

namespace korvel::schema {
namespace {

using enum FieldKind;

// Compared against wherever a text must be refused; parse_value reports that as a value and not as
// an error.
constexpr TypedValue UNPARSABLE_VALUE{TypedValue::Unparsable{}};

TypedValue integer(int64_t value) { return {TypedValue::Int{value}}; }
TypedValue number(double value) { return {TypedValue::Double{value}}; }
TypedValue truth(bool value) { return {TypedValue::Bool{value}}; }
TypedValue instant(int64_t nanoseconds) { return {TypedValue::Timestamp{nanoseconds}}; }

struct ValueCase {
  FieldKind kind;
  std::string_view text;
  TypedValue expected;
};

void expect_values(const std::vector<ValueCase>& cases) {
  for (const ValueCase& c : cases) {
    // EXPECT_TRUE shows neither value, so the kind and the text are added to tell which row
    // failed. The rows after it still run.
    EXPECT_TRUE(parse_value(c.kind, c.text) == c.expected)
        << display_name(c.kind) << " \"" << c.text << '"';
  }
}

TEST(ParseValue, StringsStayAsTheyAre) {
  // Text isn't trimmed, and the empty text is a value of its own, not an unparsable one.
  expect_values({{Text, " a\n", {TypedValue::Str{" a\n"}}}, {Text, "", {TypedValue::Str{""}}}});
}

TEST(ParseValue, Integers) {
  // Trimming covers more than ASCII: U+00A0 is the no-break space. Both ends of the 64-bit range
  // parse, and one past the upper end is refused rather than wrapped or clamped.
  expect_values({
      {Integer, "\u00A0 42\t", integer(42)},
      {Integer, "+42", integer(42)},
      {Integer, "-007", integer(-7)},
      {Integer, "9223372036854775807", integer(INT64_MAX)},
      {Integer, "-9223372036854775808", integer(INT64_MIN)},
      {Integer, "9223372036854775808", UNPARSABLE_VALUE},
  });
  // At most one sign is taken, and no inner space, fraction, hexadecimal prefix or digit
  // separator.
  for (const auto text : {"", " ", "+", "-", "+-1", "-+1", "--1", "4 2", "42.0", "0x1", "1_000"}) {
    EXPECT_TRUE(parse_value(Integer, text) == UNPARSABLE_VALUE) << text;
  }
}

TEST(ParseValue, Doubles) {
  constexpr double INFINITE = std::numeric_limits<double>::infinity();
  // Unlike integers, doubles out of range still parse: too large gives an infinity, too small
  // gives a zero, each with the sign of the text. Double compares by bits, so a lost sign on -0
  // would fail here.
  expect_values({
      {Float, " 1e3 ", number(1000)},
      {Float, "+.5", number(0.5)},
      {Float, "5.", number(5)},
      {Float, "-0", number(-0.0)},
      {Float, "2.5E-3", number(0.0025)},
      {Float, "0.1", number(0.1)},
      {Float, "4.9e-324", number(std::numeric_limits<double>::denorm_min())},
      {Float, "1e999", number(INFINITE)},
      {Float, "-1e999", number(-INFINITE)},
      {Float, "1e-999", number(0)},
      {Float, "-1e-999", number(-0.0)},
      {Float, "iNf", number(INFINITE)},
      {Float, "-Infinity", number(-INFINITE)},
  });
  // Digits are needed in the mantissa and after an "e", and the whole text has to be used up: "1f"
  // isn't 1, and "infinit" isn't an infinity.
  for (const auto text : {"", ".", "-", "e5", "1e", "1e+", "nan", "-NaN", "nan(1)", "infinit",
                          "0x1p3", "1,5", "1_0", "+-1", "1 2", "1f"}) {
    EXPECT_TRUE(parse_value(Float, text) == UNPARSABLE_VALUE) << text;
  }
}

TEST(ParseValue, Bools) {
  // " True " shows that white space is trimmed for this kind as well.
  for (const auto text : {"1", "true", "TRUE", " True "}) {
    EXPECT_TRUE(parse_value(Bool, text) == truth(true)) << text;
  }
  for (const auto text : {"0", "false", "FALSE", "False"}) {
    EXPECT_TRUE(parse_value(Bool, text) == truth(false)) << text;
  }
  // Spellings are matched as texts, not as numbers or regardless of case, so "01" isn't 1.
  for (const auto text : {"", "yes", "tRUE", "01"}) {
    EXPECT_TRUE(parse_value(Bool, text) == UNPARSABLE_VALUE) << text;
  }
}

TEST(ParseValue, Timestamps) {
  // A 64-bit type, so that products such as 2024 * SECOND don't overflow an int.
  constexpr int64_t SECOND = 1'000'000'000;
  constexpr int64_t DAY = 86400 * SECOND;
  // An offset is subtracted from the written time: 05:30:00.5+05:30 is half a second past midnight
  // UTC, and 19:00:00-05 is midnight of the next day. A fraction counts forward even before the
  // epoch, so 23:59:59.25 on the last day of 1969 is -1 + 0.25 = -0.75 seconds. Digits after the
  // ninth are dropped. The day counts include leap days: 2000-03-01 is 30 * 365 + 7 + 31 + 29 =
  // 11017.
  expect_values({
      // Numbers are seconds, whatever they look like.
      {Timestamp, "0", instant(0)},
      {Timestamp, "-1", instant(-SECOND)},
      {Timestamp, "2024", instant(2024 * SECOND)},
      {Timestamp, "20240101", instant(20240101 * SECOND)},
      {Timestamp, "9223372036", instant(9223372036 * SECOND)},
      {Timestamp, "9223372037", UNPARSABLE_VALUE},
      {Timestamp, "1970-01-01", instant(0)},
      {Timestamp, "1969-12-31", instant(-DAY)},
      {Timestamp, "2000-03-01", instant(11017 * DAY)},
      {Timestamp, "2024-02-29", instant(19782 * DAY)},
      {Timestamp, "1970-+1-+2", instant(DAY)},
      {Timestamp, " 1970-01-01T00:00:00Z ", instant(0)},
      {Timestamp, "1970-01-01t00:00:00z", instant(0)},
      {Timestamp, "1970-01-01T23:59:59", instant(DAY - SECOND)},
      {Timestamp, "1970-01-01 00:00:00.5", instant(SECOND / 2)},
      {Timestamp, "1970-01-01T00:00:00.000000001Z", instant(1)},
      {Timestamp, "1970-01-01T00:00:00.1234567899", instant(123456789)},
      {Timestamp, "1969-12-31T23:59:59.25", instant(-SECOND * 3 / 4)},
      {Timestamp, "1970-01-01T01:00:00+01:00", instant(0)},
      {Timestamp, "1970-01-01T05:30:00.5+05:30", instant(SECOND / 2)},
      {Timestamp, "1969-12-31T19:00:00-05", instant(0)},
      {Timestamp, "2262-04-11T23:47:16.854775807Z", instant(INT64_MAX)},
      {Timestamp, "2262-04-11T23:47:16.854775808Z", UNPARSABLE_VALUE},
      {Timestamp, "1677-09-21T00:12:44Z", instant(-9223372036 * SECOND)},
      {Timestamp, "-044-03-15", UNPARSABLE_VALUE},
      {Timestamp, "9999-12-31", UNPARSABLE_VALUE},
  });
  // Days are checked against the calendar, so 2023 has no February 29. A time needs its seconds,
  // hour 24 and second 60 are refused, minutes in an offset need a colon and two digits, and
  // nothing may follow the zone.
  for (const auto text : {"",
                          "2024-13-01",
                          "2024-00-01",
                          "2024-01-00",
                          "2024-01-32",
                          "2023-02-29",
                          "2024-1-01",
                          "2024-01-1",
                          "2024/01/01",
                          "24-01-01",
                          "2024-01-01T",
                          "2024-01-01X00:00:00",
                          "2024-01-01T00:00",
                          "1970-01-01T24:00:00",
                          "1970-01-01T00:60:00",
                          "1970-01-01T00:00:60",
                          "1970-01-01T00-00-00",
                          "1970-01-01T-1:00:00",
                          "1970-01-01T00:00:00.",
                          "1970-01-01T00:00:00.Z",
                          "1970-01-01T00:00:00,5",
                          "1970-01-01T00:00:00Zulu",
                          "1970-01-01T00:00:00+",
                          "1970-01-01T00:00:00+0530",
                          "1970-01-01T00:00:00+05:3",
                          "1970-01-01T00:00:00+24:00",
                          "1970-01-01T00:00:00+05:300",
                          "1970-01-01T00:00:00 UTC",
                          "1970-01-01T00:00:00.5x"}) {
    EXPECT_TRUE(parse_value(Timestamp, text) == UNPARSABLE_VALUE) << text;
  }
}

TEST(ValuesEqual, ComparesWhatTheTextsSay) {
  struct Case {
    FieldKind kind;
    std::string_view a, b;
    bool equal;
  };
  // "86400" and "1970-01-02" are the same instant, one day after the epoch. Unparsable texts are
  // equal only when they match to the byte, so a trailing space sets "abc " apart from "abc".
  for (const Case& c : std::vector<Case>{
           {Integer, " 42 ", "+42", true},
           {Integer, "42", "43", false},
           {Integer, "abc", "abc", true},
           {Integer, "abc", "abc ", false},
           {Integer, "0", "abc", false},
           {Float, "1e0", "1.0", true},
           {Float, "-0", "0", false},
           {Float, "nan", "NaN", false},
           {Bool, "TRUE", "1", true},
           {Bool, "yes", "1", false},
           {Timestamp, "86400", "1970-01-02", true},
           {Text, "a", " a", false},
           {Text, "1", "1.0", false},
       }) {
    // Both orders are tried because values_equal checks only its first text for a missing key;
    // equality still has to be symmetric.
    EXPECT_EQ(values_equal(c.kind, c.a, c.b), c.equal) << c.a << " and " << c.b;
    EXPECT_EQ(values_equal(c.kind, c.b, c.a), c.equal) << c.b << " and " << c.a;
  }
}

// Bounds in interval notation: [ and ] include, ( and ) exclude; an empty bound is missing.
TypedRange range(FieldKind kind, char open, std::string_view lower, std::string_view upper,
                 char close) {
  // An empty text stands for a missing bound only in this helper, while "*" is passed on for
  // parse_range to interpret.
  const auto bound = [](std::string_view text, bool inclusive) {
    return text.empty() ? std::nullopt : std::optional(RawBound{text, inclusive});
  };
  const auto made = value::parse_range({.name = "f", .kind = kind}, bound(lower, open == '['),
                                       bound(upper, close == ']'));
  // The message is built only when the check fails, so error() isn't called on a range that was
  // made.
  EXPECT_TRUE(made) << made.error().message();
  return *made;
}

TEST(TypedRange, AdmitsInTheOrderOfTheKind) {
  struct Case {
    TypedRange range;
    std::vector<std::string_view> admitted, refused;
  };
  // Order follows the value, not the spelling: as texts "10" comes before "9", yet [*, 9) refuses
  // it. 00:30 at +01:00 on January 2 is 23:30 UTC on January 1 and so lies inside, while "2024" is
  // an instant in 1970. Text compares by unsigned bytes, which puts "B" before "b" and the two
  // bytes C3 A4 after it.
  for (const Case& c : std::vector<Case>{
           {range(Integer, '(', "10", "20", ']'), {"11", " 20 "}, {"10", "21", "9", "x", ""}},
           {range(Integer, '[', "*", "9", ')'), {"-100", "8"}, {"9", "10", "x"}},
           {range(Integer, '[', "", "*", ']'), {"0"}, {"x"}},
           {range(Float, '[', "0", "", ']'), {"0", "1e999"}, {"-0", "nan", "-1"}},
           {range(Float, '(', "-inf", "-0", ']'), {"-1e308", "-0"}, {"-inf", "0"}},
           {range(Bool, '(', "false", "", ']'), {"1"}, {"0"}},
           {range(Timestamp, '[', "2024-01-01", "2024-01-02", ')'),
            {"2024-01-01T00:00:00Z", "2024-01-02T00:30:00+01:00"},
            {"2023-12-31", "2024-01-02", "2024"}},
           {range(Text, '[', "b", "", ']'), {"b", "ba", "c", "\xC3\xA4"}, {"a", "B", "", " b"}},
           {range(Text, '(', "b", "*", ']'), {"b\x01"}, {"b"}},
       }) {
    for (const auto text : c.admitted) EXPECT_TRUE(c.range.admits(text)) << text;
    for (const auto text : c.refused) EXPECT_FALSE(c.range.admits(text)) << text;
  }
}

TEST(TypedRange, KeepsTheFieldAndRefusesBadBounds) {
  const SchemaField price{.name = "price", .number = 3, .repeated = true, .kind = Integer};
  const auto made = value::parse_range(price, RawBound{"5", true}, std::nullopt);
  // Ends the test on failure, since the next check dereferences the result.
  ASSERT_TRUE(made);
  // The whole range is compared, so a missing upper bound has to equal a default TypedBound. The
  // extra parentheses keep the commas inside the braces from splitting the macro's argument.
  EXPECT_TRUE((*made == TypedRange{.lower = {TypedBound::Type::Inclusive, integer(5)},
                                   .upper = {},
                                   .field = "price",
                                   .repeated = true,
                                   .kind = Integer}));
  // Both bounds are bad; the message checked below names only x, the lower one.
  const auto refused = value::parse_range(price, RawBound{"x", true}, RawBound{"y", true});
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().message(), "range on field price: the bound x does not parse as int64");
}

}  // namespace
}  // namespace korvel::schema
