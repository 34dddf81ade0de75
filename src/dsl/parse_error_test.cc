/*
 * Checks how refusals look to users and where they point. Fixed queries pin down the exact
 * rendering, including line numbers and byte-based indentation. A random test then feeds scrambled
 * pieces of both query languages to both parsers and checks that the spans of the refusals can be
 * used on the text.
 */
#include "dsl/parse_error.h"

#include <algorithm>
#include <random>

#include <gtest/gtest.h>

#include "base/utf8.h"
#include "dsl/cqp_parser.h"
#include "dsl/lucene_parser.h"

namespace korvel::dsl {
namespace {

TEST(ParseErrorTest, RendersMessageLineAndCarets) {
  // Calls error() without a check, so the queries given to this helper and the next must be ones
  // that fail to parse.
  const auto lucene = [](std::string_view query) {
    return lucene::parse(query).error().render(query);
  };
  const auto cqp = [](std::string_view query) { return cqp::parse(query).error().render(query); };

  EXPECT_EQ(lucene("a AND"),
            "error: unexpected end of input: expected a clause after the boolean operator\n"
            "  a AND\n"
            "    ^^^ at byte 2 (line 1)");
  EXPECT_EQ(cqp(""), "error: empty query\n  \n  ^ at byte 0 (line 1)");
  EXPECT_EQ(cqp(" \t"), "error: empty query\n   \t\n  ^ at byte 0 (line 1)");
  // The offset counts from the start of the text, the carets from the start of their line.
  EXPECT_EQ(cqp("[]\n[]\n[] ? []\n[]"),
            "error: unexpected character '?'\n"
            "  [] ? []\n"
            "     ^ at byte 9 (line 3)");
  // Indentation counts bytes: é has two.
  EXPECT_EQ(cqp("\"é\" ~"),
            "error: unexpected character '~'\n  \"é\" ~\n       ^ at byte 5 (line 1)");
}

// Line breaks and the single quote are escaped, a double quote is not. U+0301 is a combining mark
// that would merge with the quote before it, so it appears by number.
TEST(ParseErrorTest, QuotesWhatItFound) {
  EXPECT_EQ(describe_found(std::nullopt), "end of input");
  EXPECT_EQ(describe_found('\n'), "'\\n'");
  EXPECT_EQ(describe_found('"'), "'\"'");
  EXPECT_EQ(describe_found('\''), "'\\''");
  EXPECT_EQ(describe_found(0x301), "'\\u{301}'");
}

// Whatever the text, a refusal points into it, between characters.
TEST(ParseErrorTest, SpansLieInTheText) {
  constexpr std::string_view PIECES[] = {
      "[",          "]",       "{",           "}",      "(",  ")",   "<",  ">",   "&",    "=",
      "!=",         ":",       ",",           "|",      "%c", "%",   "\"", "\\",  "1",    "0",
      " ",          "\n",      "word",        "within", "s",  "é",   "語", "AND", " OR ", "NOT",
      "containing", "TO",      "+",           "-",      "^",  "~",   "*",  "/",   "[]",   "!",
      "x:",         "\"a b\"", "[word=\"x\"", "{1,3}",  " ",  "{2}",
  };
  // The fixed seed makes a failing round repeatable.
  std::mt19937 random(1);
  int parsed = 0;
  for (int round = 0; round < 20'000; ++round) {
    std::string query;
    for (size_t pieces = 1 + random() % 12; pieces > 0; --pieces) {
      query += PIECES[random() % std::size(PIECES)];
    }
    // The end of the text counts as a boundary; a larger offset does not.
    const auto is_boundary = [&](uint64_t offset) {
      return offset == query.size() ||
             (offset < query.size() && !base::is_utf8_continuation(query[offset]));
    };
    for (const auto& result : {cqp::parse(query), lucene::parse(query)}) {
      parsed += result.has_value();
      if (result) continue;
      const Span span = result.error().span;
      ASSERT_TRUE(span.start <= span.end && is_boundary(span.start) && is_boundary(span.end))
          << query << "\n"
          << result.error().render(query);
      // Two line breaks make three lines, even for a query that has line breaks of its own,
      // because render shows a single line of it.
      ASSERT_EQ(std::ranges::count(result.error().render(query), '\n'), 2) << query;
    }
  }
  // Guards the generator: if nearly all of the 40,000 parses were refused, accepted queries would
  // hardly be covered.
  EXPECT_GT(parsed, 100);
}

}  // namespace
}  // namespace korvel::dsl
