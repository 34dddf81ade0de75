/*
 * Checks tokens, their spans and the refusals through one text form. A helper lexes a query and
 * walks the cursor, so both the checking pass and the second reading are exercised, and a table
 * compares the results.
 */
#include "dsl/cqp_lexer.h"

#include <gtest/gtest.h>

namespace korvel::dsl::cqp {
namespace {

// Every token with its span, or the refusal.
std::string tokens(std::string_view query) {
  const auto lexed = lex(query);
  // A refusal replaces the whole list, even when good tokens came before the fault.
  if (!lexed) {
    const auto& [kind, text, span] = lexed.error();
    return text + " @" + std::to_string(span.start) + "-" + std::to_string(span.end);
  }
  std::string out;
  for (TokenCursor cursor = *lexed; !cursor.at_end(); cursor.advance()) {
    const auto& [start, end] = cursor.token().span;
    if (!out.empty()) out += ", ";
    out += describe_token(cursor.token()) + " " + std::to_string(start) + "-" + std::to_string(end);
  }
  return out;
}

TEST(CqpLexerTest, SplitsTextIntoTokens) {
  // Spans count bytes and exclude the end: 'é²' takes 13-17, two bytes for each character. Among
  // the edge cases are white space outside ASCII, an escape that stays in the string, the largest
  // 32-bit count and the one after it, a backslash as the last byte, and '²', which may continue a
  // name but not begin one.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", ""},
      {" \t\n\u00a0\u3000", ""},
      {"[{(<&=:,|>)}]",
       "'[' 0-1, '{' 1-2, '(' 2-3, '<' 3-4, '&' 4-5, '=' 5-6, ':' 6-7, ',' 7-8, '|' 8-9, '>' 9-10, "
       "')' 10-11, '}' 11-12, ']' 12-13"},
      {"a!=\"b\"", "identifier 'a' 0-1, '!=' 1-3, string \"b\" 3-6"},
      {R"("a\"b\\c\.d")", R"(string "a\"b\\c\\.d" 0-12)"},
      {"\"a\nb'\"", R"(string "a\nb'" 0-6)"},
      {"%cd1", "flag '%cd' 0-3, number 1 3-4"},
      {"007 4294967295", "number 7 0-3, number 4294967295 4-14"},
      {"3abc", "number 3 0-1, identifier 'abc' 1-4"},
      {"pos-tag.x _x é²[",
       "identifier 'pos-tag.x' 0-9, identifier '_x' 10-12, "
       "identifier 'é²' 13-17, '[' 17-18"},

      {"[word! =\"x\"]", "expected '=' after '!', found ' ' @5-6"},
      {"!", "expected '=' after '!', found end of input @0-1"},
      {"[\"ab\\\"", "unclosed string opened here @1-6"},
      {"\"a\\", "unclosed string opened here @0-3"},
      {"%", "expected a flag letter after '%' (e.g. %c), found end of input @0-1"},
      {"%1", "expected a flag letter after '%' (e.g. %c), found '1' @0-1"},
      {"x 4294967296", "invalid quantifier: '4294967296' does not fit in a 32-bit count @2-12"},
      {"99999999999999999999999",
       "invalid quantifier: '99999999999999999999999' does not fit in a 32-bit count @0-23"},
      {"[]*", "unexpected character '*' @2-3"},
      {"-x", "unexpected character '-' @0-1"},
      {"a ²", "unexpected character '²' @2-4"},
  };
  // The query is printed on failure, since all cases share this line.
  for (const auto& [query, expected] : cases) EXPECT_EQ(tokens(query), expected) << query;
}

}  // namespace
}  // namespace korvel::dsl::cqp
