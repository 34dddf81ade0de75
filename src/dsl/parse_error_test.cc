#include "dsl/parse_error.h"

#include <gtest/gtest.h>

#include "dsl/cqp_parser.h"
#include "dsl/lucene_parser.h"

namespace korvel::dsl {
namespace {

TEST(ParseErrorTest, RendersMessageLineAndCarets) {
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

TEST(ParseErrorTest, QuotesWhatItFound) {
  EXPECT_EQ(describe_found(std::nullopt), "end of input");
  EXPECT_EQ(describe_found('\n'), "'\\n'");
  EXPECT_EQ(describe_found('"'), "'\"'");
  EXPECT_EQ(describe_found('\''), "'\\''");
  EXPECT_EQ(describe_found(0x301), "'\\u{301}'");
}

}  // namespace
}  // namespace korvel::dsl
