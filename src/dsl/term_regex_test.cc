/*
 * Checks which terms a compiled pattern matches, how a refusal reads, and how many Unicode classes
 * one query may carry. The first two tests call compile_term_regex directly, so no limit that
 * spans a query applies. The last goes through QueryPatterns, whose counts grow with add(), so
 * there the order of calls matters.
 */
#include "dsl/term_regex.h"

#include <gtest/gtest.h>

namespace korvel::dsl {
namespace {

TEST(TermRegexTest, MatchesWholeTerms) {
  const auto matches = [](std::string_view source, bool case_insensitive, std::string_view term) {
    return re2::RE2::PartialMatch(term, *compile_term_regex(source, case_insensitive).value());
  };
  EXPECT_TRUE(matches("pump|valve", false, "valve"));
  EXPECT_FALSE(matches("pump|valve", false, "valves"));
  EXPECT_FALSE(matches("pump", false, "Pump"));
  EXPECT_TRUE(matches("é+", true, "ÉÉ"));
  EXPECT_TRUE(matches("", false, ""));
}

TEST(TermRegexTest, SaysWhatIsWrongInOneLine) {
  const std::string too_large = "Compiled regex exceeds size limit of 10485760 bytes.";
  const std::pair<std::string, std::string> cases[] = {
      {"a(", "missing ): ^(?:a()$"},
      {"\n\n(", "missing ): ^(?:"},
      {"(?=x)", "invalid perl operator: (?="},
      {"((a{100}){100}){100}", "invalid repetition size: {100}"},
      {"(\\pL{30}){30}", too_large},
      {std::string(10 << 20, '.'), too_large},
  };
  for (const auto& [source, message] : cases) {
    const auto regex = compile_term_regex(source, false);
    ASSERT_FALSE(regex) << source.substr(0, 100);
    EXPECT_EQ(regex.error(), message);
  }
}

TEST(TermRegexTest, BoundsTheUnicodeClassesOfAQuery) {
  const auto classes = [](size_t count) {
    std::string source = "\\\\p";  // a backslash and a p
    for (size_t i = 0; i < count; ++i) source += i % 2 == 0 ? "|\\pN" : "|\\PN";
    return source;
  };
  QueryPatterns patterns;
  EXPECT_TRUE(patterns.add(classes(500), false));
  // 500 + 12 makes exactly 512 classes, which still passes; the single one added next makes 513.
  // The escaped backslash at the start of each source adds none.
  EXPECT_TRUE(patterns.add(classes(12), true));
  const auto refused = patterns.add("\\pN", false);
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error(), "Compiled regex exceeds size limit of 10485760 bytes.");
  // Known since the first add(), so it is looked up without being counted again, though the count
  // is already over the limit.
  EXPECT_TRUE(patterns.compile(classes(500), false)) << "as often as it is used";
}

}  // namespace
}  // namespace korvel::dsl
