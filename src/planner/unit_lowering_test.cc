/*
 * Lowers queries over small units in memory and checks which documents match, which captures come
 * out, or with what message the query is refused. The fixture builds one segment from a list of
 * texts, and the numbers that a test expects are indexes into that list. Queries pass through the
 * CQP or Lucene parser, or are put together as nodes by hand, and then take the same way through
 * lower_unit_query(). A derived fixture swaps the texts for one document of over a thousand words,
 * which brings pattern expansion to its limits.
 */
#include "planner/unit_lowering.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "dsl/cqp_parser.h"
#include "dsl/lucene_parser.h"
#include "index/index_segment.h"
#include "planner/doc_set.h"

namespace korvel::planner {
namespace {

using dsl::OpKind;
using dsl::QueryNode;
using testing::ElementsAre;

// unit_ is bound to segment_ before the constructor's body fills the segment, so segment_ has to
// be declared first and the reader has to see what is assigned to it later.
class UnitLowering : public testing::Test {
 protected:
  // The empty text at index 1 is there on purpose: no query of these tests may find it, and it
  // keeps document numbers apart from a count of non-empty documents.
  explicit UnitLowering(std::vector<std::string> texts = {
                            "The pump stands. The old pump leaks.",
                            "",
                            "An old steam pump",
                            "Steam! Steam and water.",
                        }) {
    std::vector<index::IndexDocument> documents(texts.size());
    for (size_t i = 0; i < texts.size(); ++i) {
      documents[i].text = texts[i];
      documents[i].identity = {1, i};
    }
    segment_ = index::SegmentBuilder::build(std::move(documents), 4);
  }

  std::vector<uint32_t> search(const QueryNode& query) {
    const auto lowered = lower_unit_query(unit_, query);
    EXPECT_TRUE(lowered) << lowered.error().message();
    return doc_set::collect_docnos(*lowered->stream);
  }
  std::vector<uint32_t> cqp(std::string_view query) { return search(*dsl::cqp::parse(query)); }
  std::vector<uint32_t> lucene(std::string_view query) {
    return search(*dsl::lucene::parse(query));
  }

  // Success gives a plain word instead of a message, so a query that is lowered against
  // expectation shows up as an unequal string, and error() is not asked for an error that isn't
  // there.
  std::string refusal(const QueryNode& query) {
    const auto lowered = lower_unit_query(unit_, query);
    return lowered ? "lowered" : lowered.error().message();
  }

  index::IndexSegment segment_;
  index::MemoryUnitReader unit_{segment_};
};

// Makes the node without a parser, so the text reaches the lowering exactly as given.
QueryNode word(std::string text) {
  return {dsl::TokenConstraint{{{"word", dsl::AttrOp::Equals, dsl::Literal{std::move(text)}}}}};
}

TEST_F(UnitLowering, EmptyDocumentsHoldNoPosition) {
  EXPECT_THAT(cqp("[]"), ElementsAre(0, 2, 3));
  EXPECT_THAT(cqp(R"([word!="steam"])"), ElementsAre(0, 2, 3));
  // Document 3 consists of these three words alone, so no position is left that differs from them;
  // document 2 still has `an`, `old` and `pump`.
  EXPECT_THAT(cqp(R"([word!="steam|and|water"])"), ElementsAre(0, 2));
  EXPECT_THAT(search({dsl::TokenConstraint{}}), ElementsAre(0, 2, 3));
}

TEST_F(UnitLowering, APatternThatClosesItsGroupIsSearchedInAllTerms) {
  // A pattern is put between `^(?:` and `)$`, so this one becomes `^(?:leaks)|(ter)$`: a term that
  // starts with `leaks` or one that ends in `ter`, such as `water`. Looking only at terms with the
  // prefix `leaks` would lose document 3.
  EXPECT_THAT(cqp(R"q([word="leaks)|(ter"])q"), ElementsAre(0, 3)) << "leaks..., or ...ter";
  // With balanced groups both anchors hold for both branches, and `water` is not the whole term
  // `ter`.
  EXPECT_THAT(cqp(R"q([word="(leaks)|(ter)"])q"), ElementsAre(0));
}

TEST_F(UnitLowering, ClausesThatShouldMatchSelectOnlyByThemselves) {
  EXPECT_THAT(lucene("steam pump"), ElementsAre(0, 2, 3));
  // Once a clause is required, the optional one no longer selects: document 0 has `pump` but not
  // `steam`, and drops out.
  EXPECT_THAT(lucene("+steam pump"), ElementsAre(2, 3));
  EXPECT_THAT(lucene("steam pump -water"), ElementsAre(0, 2));
}

TEST_F(UnitLowering, NamesCapturesInTheOrderMet) {
  const auto lowered = lower_unit_query(
      unit_, *dsl::cqp::parse(R"(b:[word="old"] []{0,2} a:[word="pump"] within s)"));
  EXPECT_THAT(lowered->capture_names, ElementsAre("b", "a"));
  auto& stream = *lowered->stream;
  // Document 0 matches too, with no word between `old` and `pump`, but the search starts at 1. In
  // `An old steam pump` the captures cover the second and the fourth word; ids follow the order in
  // the query, so `b` is 0 and `a` is 1.
  ASSERT_EQ(stream.seek_doc(1), 2u);
  const auto captures = stream.captures();
  EXPECT_THAT(std::vector(captures.begin(), captures.end()),
              ElementsAre(algebra::Capture{2, 2, 0}, algebra::Capture{4, 4, 1}));
}

TEST_F(UnitLowering, AlternativesOfAGapStayInsideTheScope) {
  // In document 0 `stands the` fills the gap of two, across the end of a sentence. The scopes
  // below must therefore reject it for every gap length tried, also when one scope is nested in
  // another.
  EXPECT_THAT(cqp(R"([word="pump"] []{1,2} [word="old"])"), ElementsAre(0));
  EXPECT_THAT(cqp(R"([word="pump"] []{1,2} [word="old"] within sentence)"), ElementsAre());
  EXPECT_THAT(cqp(R"(x:([word="pump"] []{1,2} [word="old"] within s) within sentence)"),
              ElementsAre());
  // Document 0 has `old pump` with nothing between, which is less than the gap asks for.
  EXPECT_THAT(cqp(R"([word="old"] []{1,2} [word="pump"] within sentence)"), ElementsAre(2));
}

// 62,500 streams with windows of their own would take gigabytes.
TEST_F(UnitLowering, RepeatedElementsShareTheirWindows) {
  // One budget serves all three queries, so what they take adds up, and it must not be over after
  // the last of them.
  base::MemoryPurse purse(0);
  base::RequestBudget budget(purse);  // one free step
  dsl::QueryPatterns patterns(budget);
  TermExpander expander(patterns);
  for (const std::string_view text :
       {R"(([word!="pump"]{250}){250})", R"(([word!="pump"]{250}){250} within sentence)",
        R"((([word="s.*"] []{0,3} [word="s.*"]){100}){200})"}) {
    const auto lowered = lower_unit_query(unit_, *dsl::cqp::parse(text), expander);
    ASSERT_TRUE(lowered) << lowered.error().message();
    // No text has more than seven words, so none can hold a run this long; the point is that
    // evaluation gets through at all.
    EXPECT_THAT(doc_set::collect_docnos(*lowered->stream), ElementsAre());
  }
  EXPECT_FALSE(budget.is_over());

  EXPECT_THAT(cqp(R"([word!="pump"]{2})"), ElementsAre(0, 2, 3));
  // Four words in a row without `pump`: documents 0 and 2 have runs of three at most, document 3
  // has exactly four.
  EXPECT_THAT(cqp(R"(([word!="pump"]{2}){2})"), ElementsAre(3));
  EXPECT_THAT(cqp(R"(x:([word="steam"]){2} [word="and"])"), ElementsAre(3));
}

TEST_F(UnitLowering, Refusals) {
  // Wraps a node in a `containing s` scope by hand, to reach the refusal that is about its child
  // being a token.
  const auto over = [](QueryNode child) {
    return QueryNode{dsl::Scope{dsl::ScopeKind::Containing, {"s"}, std::move(child)}};
  };
  QueryNode deep = word("pump");
  // The token is one level and each of the 64 variables adds another, which makes 65, the first
  // depth over the limit.
  for (int i = 0; i < 64; ++i) deep = {dsl::Var{"x", std::move(deep)}};
  const std::pair<QueryNode, std::string_view> cases[] = {
      {*dsl::cqp::parse(R"([lemma="pump"])"),
       "token attribute `lemma` has no posting family (only `word` is indexed; design/05 §2)"},
      {word("?"), "literal `?` analyzes to zero tokens under analyzer v4"},
      {{dsl::TokenConstraint{{{"word", dsl::AttrOp::Equals, dsl::Regex{"a(", false}}}}},
       "cannot compile regex `a(`: missing ): ^(?:a()$"},
      {*dsl::cqp::parse(R"([word="pump"] within p)"),
       "unknown structure type `p` (known: s, sec, section, div, sent, sentence, pat, pattern; "
       "design/05 §5)"},
      {over(word("pump")),
       "`containing s` over a token cannot lower: `containing` selects structure regions rather "
       "than filtering positions, so it belongs to the passage layer (design/05 §5)"},
      {*dsl::lucene::parse("year:[1 TO 2]"),
       "range filter on `year` needs the attribute-filter bitmap layer (design/07 §6), which is "
       "not implemented"},
      {*dsl::lucene::parse("-pump"),
       "boolean query has only negative clauses; a MUST_NOT needs something to subtract from"},
      {{dsl::Bool{}}, "boolean query has no clauses"},
      {{dsl::Cut{{"s"}}},
       "invalid query AST: cut 's' is only legal as argument 0 of a _struct operator"},
      {deep,
       "invalid query AST: query AST depth exceeded: 65 > 64 (fixed by the format constant "
       "`MAX_AST_DEPTH`; raising it requires a feature epoch)"},
  };
  for (const auto& [query, message] : cases) EXPECT_EQ(refusal(query), message);
}

// One document with the terms a0 to a1024, one more than a single pattern may expand to.
class WideVocabulary : public UnitLowering {
 protected:
  WideVocabulary() : UnitLowering({many_words()}) {}

  // Static because it runs to make the argument of the base constructor, before there is an
  // object.
  static std::string many_words() {
    std::string text = "b0 key:value";
    for (int i = 0; i < 1025; ++i) text += " a" + std::to_string(i);
    return text;
  }
};

TEST_F(WideVocabulary, BoundsWhatAPatternExpandsTo) {
  EXPECT_EQ(refusal(*dsl::cqp::parse(R"([word="a.*"])")),
            "regex/wildcard expansion exceeded: 1025 > 1024 (raise the setting "
            "`limits.max_regex_expansion`)");
  // The pattern leaves out just `a4`: `[^4]` rejects its digit and `4.+` wants another character
  // after it. That makes 1024 terms, exactly the limit.
  EXPECT_THAT(cqp(R"q([word="a([^4].*|4.+)"])q"), ElementsAre(0)) << "all but one";
  EXPECT_THAT(cqp(R"q(([word="a([^4].*|4.+)"]{250}){250})q"), ElementsAre())
      << "a repeated pattern counts once";

  std::string mentions;
  // Each written mention counts, unlike a repetition: 128 + 127 + 2 = 257 mentions of 1024 terms
  // are 263168. The first two groups alone, with 261120, would still fit, so the sum has to run
  // across groups.
  for (const int count : {128, 127, 2}) {
    mentions += "(";
    for (int i = 0; i < count; ++i) mentions += R"q([word="a([^4].*|4.+)"] "b0" )q";
    mentions += ")";
  }
  EXPECT_THAT(refusal(*dsl::cqp::parse(mentions)),
              testing::StartsWith("regex/wildcard expansion exceeded: 263168 > 262144"));
}

TEST_F(WideVocabulary, EndsASearchForTermsThatTakesTooLong) {
  // None of the words contains an x, so the visitor is never called and the result depends on the
  // time limit and the budget alone.
  const dsl::Regex pattern{.source = "a.*x"};
  const auto search = [&](TermExpander& expander) {
    const auto found = expander.visit_matching_terms(unit_, pattern, [](auto) { return true; });
    return found ? "searched" : found.error().message();
  };
  dsl::QueryPatterns patterns;
  TermExpander patient(patterns);
  EXPECT_EQ(search(patient), "searched");
  // A negative limit has run out before the search begins, so the outcome doesn't depend on the
  // speed of the machine.
  TermExpander hasty(patterns, std::chrono::nanoseconds(-1));
  EXPECT_EQ(search(hasty), "regex `a.*x` takes too long to compare with the words of the index");

  base::MemoryPurse purse(0);
  base::RequestBudget budget(purse);
  dsl::QueryPatterns unwanted(budget);
  TermExpander pointless(unwanted);
  EXPECT_EQ(search(pointless), "searched");
  // The same expander succeeded just before, so the end of the request has to be noticed during a
  // search, not only when the expander is made.
  budget.abandon();
  EXPECT_EQ(search(pointless), "the request has ended before its query was lowered");
}

TEST_F(WideVocabulary, TermsWithAColonAreNotAnalyzed) {
  // The slash goes through the analyzer, which leads to the words indexed for `key:value`. The
  // literal with a colon is looked up as it stands and finds nothing, although the text contains
  // that very string.
  EXPECT_THAT(search(word("key/value")), ElementsAre(0));
  EXPECT_THAT(search(word("key:value")), ElementsAre());
}

}  // namespace
}  // namespace korvel::planner
