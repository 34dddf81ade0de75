/*
 * Feeds query strings to the CQP parser and compares one-line outlines of what comes back, so
 * accepted trees and refusals go through the same comparison. check() runs tables of such pairs,
 * while too_many() and TOO_DEEP supply long refusal texts that several cases share. Refusals end
 * in @begin-end, offsets into the query, so a change to the length of a query in a table moves its
 * offsets as well. The later tests push nesting, pattern size and repetition past their limits and
 * pin down which of several possible refusals is given.
 */
#include "dsl/cqp_parser.h"

#include <random>

#include <gtest/gtest.h>

#include "dsl/cqp_sequence.h"
#include "dsl/parsed_node.h"
#include "dsl/testing/query_outline.h"

namespace korvel::dsl::cqp {
namespace {

struct Case {
  std::string query;
  std::string expected;
};

// outline() turns a tree or a refusal into text, so one expected string serves both. The failure
// message is cut to 200 bytes because some queries here are over a megabyte long.
void check(std::initializer_list<Case> cases) {
  for (const auto& [query, expected] : cases) {
    EXPECT_EQ(outline(parse(query)), expected) << query.substr(0, 200);
  }
}

// The span runs from 0 to the end of the query, since this refusal concerns the finished tree and
// not one place in the text.
std::string too_many(std::string_view observed, uint64_t bound, size_t query_size) {
  return fmt::format(
      "operator cardinality exceeded: {} > {} (raise the setting "
      "`limits.max_operator_cardinality`) @0-{}",
      observed, bound, query_size);
}

// Ends where the end offset goes: the user of the constant appends the size of the query.
constexpr std::string_view TOO_DEEP =
    "query AST depth exceeded: 65 > 64 (fixed by the format constant `MAX_AST_DEPTH`; raising it "
    "requires a feature epoch) @0-";

// A value without regex characters comes out as plain text, while %c, an empty value or a
// character such as the dot makes it a pattern between slashes. Inside a phrase a no-break space
// separates words just as a blank does.
TEST(CqpParserTest, ParsesConstraintsAndPhrases) {
  check({
      {"[]", "[]"},
      {R"([word="house"])", "[word=house]"},
      {R"([word="house" %c])", "[word=/house/i]"},
      {R"([word="house" %c%c])", "[word=/house/i]"},
      {R"([word!="a.b"])", "[word!=/a.b/]"},
      {R"([word=""])", "[word=//]"},
      {R"([word="pre-war_é²"])", "[word=pre-war_é²]"},
      {R"([word="x" & pos="N"])", "[word=x & pos=N]"},
      {R"("big")", "[word=big]"},
      {"\" the big\u00a0ho.se \"", "sequence_imm([word=the] [word=big] [word=/ho.se/])"},
      {R"([word="a"] "b" [])", "sequence_imm([word=a] [word=b] [])"},
      {R"(([word="x"]))", "[word=x]"},
      {R"(a:[pos="N"])", "a:[pos=N]"},
      {R"(within:[word="x"])", "within:[word=x]"},
      // The value is part of the whole expression, which it may close early.
      {R"([word="a)|(?:b"])", "[word=/a)|(?:b/]"},
  });
}

// With a gap that may be empty, the innermost `within` becomes the first argument of the window,
// written <s>. It does not add to the range: two tokens and a gap of up to 2 give 2 + 2 - 1 = 3.
// With a minimum of one the sequence expands to a union, and the structure stays an operator
// around it.
TEST(CqpParserTest, ParsesStructureRelations) {
  check({
      {R"([word="x"] within s)", "in-s([word=x])"},
      {R"([word="x"] within <s> within p)", "in-p(in-s([word=x]))"},
      {R"([word="x"] []{0,2} [word="y"] within s)", "sequence_struct:3(<s> [word=x] [word=y])"},
      {R"([word="x"] []{0,2} [word="y"] within s within p)",
       "in-p(sequence_struct:3(<s> [word=x] [word=y]))"},
      {R"([word="x"] []{1,2} [word="y"] within s)",
       "in-s(union(sequence_imm([word=x] [] [word=y]) sequence_imm([word=x] [] [] [word=y])))"},
      {R"(<s> containing [word="x"] within p)", "around-s(in-p([word=x]))"},
      {R"(<s> containing <p> containing "x")", "around-s(around-p([word=x]))"},
  });
}

// The range of a window is the number of tokens plus the gap maxima minus one: three tokens with
// gaps of 2 and 5 give 3 + 7 - 1 = 9, and larger sums stop at 2147483647. A non-zero minimum
// expands instead, and equal alternatives are kept: []{1,2} []{0,1} gives the lengths 1, 2, 2 and
// 3. Two gaps of {1,6} would make 36 alternatives, more than 32, and the refusal points at the
// first gap.
TEST(CqpParserTest, QuantifiersRepeatAndWiden) {
  check({
      {R"([word="a"]{3})", "sequence_imm([word=a] [word=a] [word=a])"},
      {R"([word="a"]{1})", "[word=a]"},
      {R"([word="a"]{0} "b")", "[word=b]"},
      {R"([word="a"]{0})",
       "operator sequence_imm: illegal arity 0 (expects at least one argument) @0-13"},
      {R"("a" []{2} "b")", "sequence_imm([word=a] [] [] [word=b])"},
      {R"("a" []{0,3} "b")", "sequence:4([word=a] [word=b])"},
      {R"("a" []{0,2} "b" []{0,5} "c")", "sequence:9([word=a] [word=b] [word=c])"},
      {R"("a" []{0,3})", "[word=a]"},
      {R"("a" []{0,4294967295} "b" []{0,4294967295})", "sequence:2147483647([word=a] [word=b])"},
      {R"("a" []{1,3} "b")",
       "union(sequence_imm([word=a] [] [word=b]) sequence_imm([word=a] [] [] [word=b]) "
       "sequence_imm([word=a] [] [] [] [word=b]))"},
      {R"("a" []{1,2} []{0,1} "b")",
       "union(sequence_imm([word=a] [] [word=b]) sequence_imm([word=a] [] [] [word=b]) "
       "sequence_imm([word=a] [] [] [word=b]) sequence_imm([word=a] [] [] [] [word=b]))"},
      {"[]{1,2}", "union([] sequence_imm([] []))"},

      {"[]{0,3}",
       "quantifier {0,3} is not expressible: a gap needs at least one neighbouring token "
       "constraint "
       "@0-7"},
      {R"("a" []{1,6} "b" []{1,6})",
       "quantifier {1,6} is not expressible: expanding a non-zero-minimum quantifier exceeds the "
       "alternative cap @4-11"},
      {R"("b" a:[]{1,2})",
       "quantifier {1,2} is not expressible: a variable quantifier is only supported on '[]' "
       "@4-13"},
      {R"([]{1,9} []{1,9} "a b"{0,1})",
       "quantifier {0,1} is not expressible: a variable quantifier is only supported on '[]' "
       "@16-26"},
  });
  // Exactly at the cap: the lengths 1 to 32 make 32 alternatives.
  const auto widest = parse(R"("a" []{1,32})");
  EXPECT_EQ(std::get<Op>(widest.value().value).args.size(), 32);
}

// End of input is placed behind the last token, not behind trailing blanks: `[word  ` is refused
// at 5-5 although it is 7 bytes long. Where an unexpected token is in the way, the span covers
// that token, as 10-13 does for `pos`.
TEST(CqpParserTest, RefusalsNameTheirPlace) {
  const std::string element = "a token constraint, a quoted phrase, or '('";
  check({
      {" \n", "empty query @0-0"},
      {R"([word="x" | pos="N"])",
       "alternation '|' inside a token constraint is not supported (write the alternatives as a "
       "regex, e.g. [word=\"a|b\"]) @10-11"},
      {R"([word="x" %d])",
       "the %d / %l normalisation flags is not supported (only %c (case-insensitive) is supported) "
       "@10-12"},
      {R"([word="x" %cd])", "expected the flag '%c', found flag '%cd' @10-13"},
      {R"([word="x")", "unclosed token constraint opened here @0-1"},
      {R"([word="x" pos])", "expected '&' or ']', found identifier 'pos' @10-13"},
      {"[word  ", "expected '=' or '!=', found end of input @5-5"},
      {"[word=x]", "expected a quoted value, found identifier 'x' @6-7"},
      {"[  ", "expected an attribute name (e.g. word, lemma, pos), found end of input @1-1"},
      {"\"  \"", "expected at least one word in the phrase, found an empty string @0-4"},
      {"\"a (\"", "invalid regular expression: missing ): ^(?:()$ @0-5"},
      {R"(a:b:[pos="N"])", "expected " + element + ", found identifier 'b' @2-3"},
      {"a: ", "expected " + element + ", found end of input @2-2"},
      {"<s> containing", "unexpected end of input: expected " + element + " @14-14"},
      {R"(<s> [word="x"])", "expected " + element + ", found '<' @0-1"},
      {"()", "expected " + element + ", found ')' @1-2"},
      {"([] ", "unexpected end of input: expected ')' closing the group @3-3"},
      {"([] ]", "expected ')' closing the group, found ']' @4-5"},
      {"[] <s>", "unexpected trailing input @3-4"},
      {"[] foo", "unexpected trailing input @3-6"},
      {"[] within", "expected a structure name after 'within', found end of input @9-9"},
      {"[] within 3", "expected a structure name after 'within', found number 3 @10-11"},
      {"[] within < >", "expected a structure name after '<', found '>' @12-13"},
      {"[] within <s", "unexpected end of input: expected '>' closing the structure name @12-12"},
      {"[]{2,}",
       "an unbounded quantifier '{m,}' is not supported (give an explicit maximum, e.g. {1,5}) "
       "@2-6"},
      {"[]{3,1}", "invalid quantifier: maximum 1 is below minimum 3 @2-7"},
      {"[]{a}", "invalid quantifier: expected a count, found identifier 'a' @3-4"},
      {"[]{2", "unexpected end of input: expected '}' closing the quantifier @4-4"},
      {"[]{", "unclosed quantifier opened here @2-3"},
  });
}

// Three limits meet here: 64 open groups in the text, 64 levels in the tree, and 128 levels in the
// form under the digest. Parentheses alone add no level to the tree, so 64 of them around [] still
// give a bare [].
TEST(CqpParserTest, BoundsNesting) {
  const auto groups = [](size_t count, std::string_view inner) {
    return repeat("(", count) + std::string(inner) + repeat(")", count);
  };
  // Each level of these is an operator around the last one.
  const auto operators = [](size_t count) {
    // One parenthesis in front and three bytes behind per level, around a phrase of three bytes,
    // make 4 * count + 3 bytes. That is the end offset expected below.
    return repeat("(", count) + "\"a\"" + repeat("[])", count);
  };
  // The [] is a level of its own, so 63 `within` reach the limit of 64 and one more makes 65. Each
  // ` within s` has 9 bytes, hence the end offset 2 + 9 * 64.
  check({
      {groups(64, "[]"), "[]"},
      {groups(65, "[]"), "query nests deeper than the limit of 64 @64-65"},
      {"[]" + repeat(" within s", 63), repeat("in-s(", 63) + "[]" + repeat(")", 63)},
      {"[]" + repeat(" within s", 64), fmt::format("{}{}", TOO_DEEP, 2 + 9 * 64)},
      // Valid as a tree, but too deep for the form that its digest covers.
      {operators(62), fmt::format("query nests deeper than the limit of 128 @0-{}", 62 * 4 + 3)},
      {repeat("a:[] ", 64) + "b:[]",
       "query captures exceeded: 65 > 64 (raise the setting `limits.max_query_captures`) @0-324"},
  });
  // One level less than the refused case above, which puts the limit exactly between 61 and 62.
  EXPECT_TRUE(parse(operators(61)));

  // Long chains neither overflow the stack nor change the refusal.
  const std::string within = "[]" + repeat(" within s", 200'000);
  // `within` wraps what stands before it and `containing` what follows it, so the two chains grow
  // the tree from opposite ends. The bracket appended in the last case shows that a syntax error
  // is reported ahead of the depth.
  const std::string containing = repeat("<s> containing ", 200'000) + "[]";
  check({
      {within, fmt::format("{}{}", TOO_DEEP, within.size())},
      {containing, fmt::format("{}{}", TOO_DEEP, containing.size())},
      {containing + "]",
       fmt::format("unexpected trailing input @{0}-{1}", containing.size(), containing.size() + 1)},
  });
}

// Patterns of a few bytes can take half a second to compile.
TEST(CqpParserTest, BoundsThePatternsOfAQueryTogether) {
  // One such pattern passes even beside a larger one, but 250 of them do not: the size limit holds
  // for the query as a whole, even when the patterns are equal.
  const std::string pattern = "[word=\"\\\\pL{100}\"]";
  EXPECT_TRUE(parse(pattern + " \"\\\\pL{400}\""));
  const std::string refused = outline(parse(repeat(pattern, 250)));
  EXPECT_TRUE(
      refused.starts_with("invalid regular expression: The patterns of the query together "
                          "exceed the size limit of 10485760 bytes. @"))
      << refused;
  // 256 regex words, as many as one sequence may have arguments, stay within the limit when the
  // patterns are small.
  EXPECT_TRUE(parse("\"" + repeat("wom.n ", 256) + "\""));
}

// A few bytes can ask for more nodes than any memory holds.
TEST(CqpParserTest, RefusesHugeRepetitionsWithoutBuildingThem) {
  // 300 arguments exceed the bound of 256 without any quantifier, once as words of a phrase and
  // once as separate elements.
  const std::string phrase = "\"" + repeat("w ", 300) + "\"";
  const std::string elements = repeat("[] ", 300);
  // Counts go beyond 32 bits: two repetitions of 4294967295 add up to 8589934590. For []{250,280}
  // the first alternative that is too long is reported: "a" and 256 tokens make 257. Nested {256}
  // count nodes, one for the operator plus 256 times its argument: 257, 65793, 16843009, then
  // 4311810305. A part repeated {0} times is dropped with its size, and trailing input is reported
  // ahead of the excess.
  check({
      {"[]{256}{", "unexpected trailing input @7-8"},
      {"[]{257}", too_many("257", 256, 7)},
      {"[]{4294967295}[]{4294967295}", too_many("8589934590", 256, 28)},
      {"\"a\" []{4294967290,4294967295}", too_many("4294967291", 256, 29)},
      {"\"a\" []{250,280}", too_many("257", 256, 15)},
      {phrase, too_many("300", 256, phrase.size())},
      {elements, too_many("300", 256, elements.size())},
      // The boundary takes the place of one argument.
      {repeat("[]", 256) + "[]{0,1} within s", too_many("257", 256, 528)},
      {repeat("[]", 300) + "[]{0,1} within s", too_many("301", 256, 616)},

      {"((([]{256}){256}){256}){256}", too_many("4311810305", 65'536, 28)},
      {"(([]{256}){256}){0} \"a\"", "[word=a]"},
      {"((([]{256}){256}){256}){256} ]", "unexpected trailing input @29-30"},
      // Too many arguments are what counts wherever they stand, the first ones first.
      {"(([]{300}){256}){256}", too_many("300", 256, 21)},
      {"((([]{256}){256}){255} ([]{300})) ([]{400})", too_many("300", 256, 43)},
  });

  // Just under the bound on nodes: 1 + 255 * (1 + 255) = 65281, against 65536.
  EXPECT_TRUE(parse("([]{255}){255}"));

  // A level copies the one inside it into 32 alternatives, so 25 levels stand for more than 32^25
  // = 2^125 nodes, beyond what 64 bits can count. The number in the refusal is therefore not
  // compared.
  std::string gaps = "[]";
  for (int i = 0; i < 25; ++i) gaps = "(" + gaps + "[]{1,32})";
  EXPECT_TRUE(outline(parse(gaps)).starts_with("operator cardinality exceeded: "));

  // Copies of one long text count by its length.
  const std::string long_text = "((\"" + std::string(1 << 20, 'a') + "\"){256}){255}";
  // The text adds one node per 1024 bytes, so the token weighs 1 + 1024 = 1025, and 1 + 255 * (1 +
  // 256 * 1025) = 66912256.
  EXPECT_EQ(outline(parse(long_text)), too_many("66912256", 65'536, long_text.size()));
}

}  // namespace
}  // namespace korvel::dsl::cqp
