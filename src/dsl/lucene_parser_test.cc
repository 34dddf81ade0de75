/*
 * Parses query texts and compares each outcome with one expected string. Trees and refusals go
 * through the same helper: outline gives a tree a short prefix form, and a refusal its message
 * followed by the byte range it points at. The last test builds its queries by repetition, so its
 * expected numbers follow from how the text was put together.
 */
#include "dsl/lucene_parser.h"

#include <gtest/gtest.h>

#include "dsl/testing/query_outline.h"

namespace korvel::dsl::lucene {
namespace {

// Hands the result of parse over unopened, so one table can mix trees and refusals. Failures show
// 200 bytes at most, since the limit tests build texts of over 100,000.
void check(std::initializer_list<std::pair<std::string, std::string>> cases) {
  for (const auto& [query, expected] : cases) {
    EXPECT_EQ(outline(parse(query)), expected) << query.substr(0, 200);
  }
}

// AND makes the clauses on both sides required and OR leaves them optional, so in a OR b AND c
// just a stays optional. An && glued to the word before it belongs to that word, and an AND with
// no clause before it is a word too. NOT a stays a bool, which carries the exclusion, while ((a))
// shrinks to its token.
TEST(LuceneParserTest, JoinsClauses) {
  check({
      {"a", "[word=a]"},
      {"a b", "bool([word=a] [word=b])"},
      {"a OR b || c", "bool([word=a] [word=b] [word=c])"},
      {"a AND b", "bool(+[word=a] +[word=b])"},
      {"a && b", "bool(+[word=a] +[word=b])"},
      {"a &&b", "bool(+[word=a] +[word=b])"},
      {"a&&b", "[word=a&&b]"},
      {"+a + b", "bool(+[word=a] +[word=b])"},
      {"a OR b AND c", "bool([word=a] +[word=b] +[word=c])"},
      {"-a AND b", "bool(-[word=a] +[word=b])"},
      {"a AND NOT b", "bool(+[word=a] -[word=b])"},
      {"NOT a", "bool(-[word=a])"},
      {"a AND(b c)", "bool(+[word=a] +bool([word=b] [word=c]))"},
      {"a ANDROID", "bool([word=a] [word=ANDROID])"},
      {"AND and b", "bool([word=AND] [word=and] [word=b])"},
      {"((a))", "[word=a]"},
      {"pre-war a+b", "bool([word=pre-war] [word=a+b])"},
  });
}

// The ideographic space U+3000 separates words like a plain one. A backslash is kept inside
// quotes; outside them it makes a space or colon part of the word. A bracket and a brace may
// enclose the same range, as each bound has its own kind.
TEST(LuceneParserTest, ParsesPhrasesFieldsAndRanges) {
  check({
      {"\"a b\u3000c\"", "sequence_imm([word=a] [word=b] [word=c])"},
      {"\" a\\b \"", "[word=a\\b]"},
      {"title:x", "[title=x]"},
      {"title:\"x y\"", "sequence_imm([title=x] [title=y])"},
      {R"(foo\* a\\b c\ \:é d\)", "bool([word=foo*] [word=ab] [word=c :é] [word=d])"},
      {"price:[10 TO 20}", "price:=10..20"},
      {"price:{* TO 5]", "price:*..=5"},
      {"price:{\"*\"TO \"1   0\"]", "price:*..=1 0"},
      {"when:[2024-01-01T00:00:00Z TO *]", "when:=2024-01-01T00:00:00Z..*"},
  });
}

// Spans exclude their end. A dangling operator is itself pointed at, 2-5 in a AND, while a missing
// value gives an empty span where the text stops.
TEST(LuceneParserTest, RefusalsNameTheirPlace) {
  const std::string cqp = " is not supported (use the CQP grammar, e.g. [word=\"fo.*\"]) ";
  check({
      {" ", "empty query @0-0"},
      {"()", "unexpected end of input: expected a clause @1-1"},
      {")", "unexpected end of input: expected a clause @0-0"},
      {"a) b", "unexpected trailing input @1-4"},
      {"a AND", "unexpected end of input: expected a clause after the boolean operator @2-5"},
      {"(a OR )", "unexpected end of input: expected a clause after the boolean operator @3-6"},
      {"a NOT ", "unexpected end of input: expected a term, a phrase, or '(' @6-6"},
      {"(a b", "unclosed group opened here @0-4"},
      {"x \"a b", "unclosed phrase opened here @2-6"},
      {"\" \"", "expected at least one word in the phrase, found an empty string @0-3"},
      {"/fo.*/", "regex terms '/…/'" + cqp + "@0-1"},
      {"foo*", "wildcards '*' and '?'" + cqp + "@3-4"},
      {"f?o", "wildcards '*' and '?'" + cqp + "@1-2"},
      {"foo^2",
       "the boost operator '^' is not supported (scoring weights belong to the evaluation scheme) "
       "@3-4"},
      {"foo ^2", "unexpected character '^' @4-5"},
      {"\"a b\"~3",
       "fuzzy and proximity operators '~' is not supported (for proximity use the CQP grammar, "
       "e.g. "
       "[word=\"a\"] []{0,4} [word=\"b\"]) @5-6"},
      {"title: x", "unexpected character ' ' @6-6"},
      {"title :x", "unexpected character ':' @6-7"},
      {"title:", "unexpected end of input: expected a value after ':' @6-6"},
      {"a title:(x)",
       "field-scoped groups 'field:(a b)' is not supported (repeat the field, e.g. field:a "
       "field:b) "
       "@2-9"},
      {"[a TO b]", "unexpected character '[' @0-1"},
      {"price:[a TO]", "expected 'TO' between the range bounds, found 'T' @9-9"},
      {"price:[a", "expected 'TO' between the range bounds, found end of input @8-8"},
      {"price:[]", "expected a range bound (a value or '*'), found ']' @6-7"},
      {"price:[a TO  ]", "expected a range bound (a value or '*'), found ']' @6-13"},
      {"price:[a TO b c]", "unclosed range opened here @6-16"},
  });
}

TEST(LuceneParserTest, BoundsNestingAndClauses) {
  const auto too_many = [](uint64_t observed, uint64_t bound, size_t size) {
    return fmt::format(
        "operator cardinality exceeded: {} > {} (raise the setting "
        "`limits.max_operator_cardinality`) @0-{}",
        observed, bound, size);
  };
  // A row counts 257 nodes, its bool and 256 words. The block has 256 rows below one more bool:
  // 256 * 257 + 1 = 65,793, just over the limit, though no single list is too long.
  const std::string row = "(" + repeat("a ", 256) + ")";
  const std::string block = "(" + repeat(row, 256) + ")";
  // In the digest's form a nested bool takes three levels: its map, the clause array and the
  // clause map. 42 of them make 126, and the token at the bottom goes past 128. The block with
  // trailing input shows that a syntax error is reported before an excess of nodes.
  check({
      {repeat("(", 64) + "a" + repeat(")", 64), "[word=a]"},
      {repeat("(", 65) + "a" + repeat(")", 65), "query nests deeper than the limit of 64 @64-64"},
      // A valid tree, but too deep for the form that its digest covers.
      {repeat("(a ", 42) + "b" + repeat(")", 42),
       "query nests deeper than the limit of 128 @0-169"},
      {repeat("a ", 257), too_many(257, 256, 514)},
      {"\"" + repeat("a ", 257) + "\"", too_many(257, 256, 516)},
      {block + repeat("a ", 300) + ")",
       fmt::format("unexpected trailing input @{0}-{1}", block.size() + 600, block.size() + 601)},
      {block, too_many(65'793, 65'536, block.size())},
  });
  // The largest accepted neighbours of the refused cases above.
  EXPECT_TRUE(parse(repeat("(a ", 41) + "b" + repeat(")", 41)));
  EXPECT_TRUE(parse(repeat("a ", 256)));
}

}  // namespace
}  // namespace korvel::dsl::lucene
