// Short queries that ask for a lot. Each is answered, or refused, at the price of an ordinary one:
// a budget of a few MiB must do.
#include <string>
#include <string_view>
#include <vector>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/request_budget.h"
#include "server/testing/unit_fixture.h"
#include "storage/testing/sample_segment.h"

namespace korvel::server::query {
namespace {

using base::RequestBudget;

std::string repeated(std::string_view text, size_t count) {
  std::string all;
  for (size_t i = 0; i < count; ++i) all += text;
  return all;
}

class CostlyQueriesTest : public storage::SharedStorageTest {
 protected:
  // The unit in which the purses below are measured.
  static constexpr uint64_t STEP = RequestBudget::STEP_BYTES;

  // Some short documents, and one of 60,000 words.
  CostlyQueriesTest() {
    std::vector<index::IndexDocument> documents;
    // Documents 1 to 39 have 23 words each: three shared ones and 20 of their own, such as w7x0 to
    // w7x19. Document 40 has 12,000 times five words, and its own 20.
    for (size_t i = 1; i <= 40; ++i) {
      std::string text = i == 40 ? repeated("red oil. A blue valve, ", 12'000) : "A red pump. ";
      for (size_t word = 0; word < 20; ++word) text += fmt::format("w{}x{} ", i, word);
      documents.push_back(test_document(i, fmt::format("d{}", i), text));
    }
    fixture_.add_segment(documents);
    // The first three are in the tail as well, so that queries run on both kinds of unit.
    fixture_.set_tail(std::span(documents).first(3));
  }

  // The number of matches, or why there are none.
  std::string ask(QueryParams params, RequestBudget& budget) {
    // `params` is a copy, so the caller's own keeps its budget.
    params.budget = &budget;
    const auto outcome = fixture_.run(params);
    return outcome ? fmt::format("{} matches", outcome->receipt.candidates_examined)
                   : outcome.error().message();
  }

  UnitFixture fixture_{*db_};
};

TEST_F(CostlyQueriesTest, AreAnsweredOrRefusedAtAFairPrice) {
  constexpr std::string_view TOO_LARGE = "Compiled regex exceeds size limit of 10485760 bytes.";
  const auto pattern = [](std::string_view source) { return fmt::format("[word=\"{}\"]", source); };
  struct Case {
    std::string query;
    std::string_view answer;
  };
  // Only document 40 has 250 words in a row without "pump". Nested, 250 * 250 asks for 62,500
  // words, more than its 60,020, while 200 * 250 = 50,000 fit. The fourth pattern needs twelve
  // successive words that begin with w, the eleventh with w1: documents 1 and 10 to 19 have them,
  // and document 1 counts again in the tail, which makes 12. The last two are refused for the size
  // of their regex.
  for (const auto& [query, answer] : std::initializer_list<Case>{
           {R"([word!="pump"]{250})", "1 matches"},
           {R"(([word!="pump"]{250}){250})", "0 matches"},
           {R"(([word!="pump"]{200}){250} within section)", "1 matches"},
           {R"([word="w.*"]{10} [word="w1.*"] [word="w.*"])", "12 matches"},
           {pattern(repeated(R"(\pL|)", 10'000) + "a"), TOO_LARGE},
           {repeated(pattern(R"(\pZ\pZ\pZ\pZ\pZ\pZ\pZ\pZ)"), 65), TOO_LARGE},
       }) {
    SCOPED_TRACE(query.substr(0, 80));
    base::MemoryPurse purse(20 * STEP);
    RequestBudget budget(purse);
    // The query runs a second time only if the check fails, to print its answer.
    EXPECT_TRUE(ask({.query = query}, budget).contains(answer)) << ask({.query = query}, budget);
    // A refusal must come from the limit on the pattern, not from a purse that ran out.
    EXPECT_EQ(budget.end(), RequestBudget::End::None);
  }

  // Whether it is refused depends on the machine.
  const std::string slow = ask({.query = pattern(R"(\pL{400})")}, RequestBudget::unlimited());
  EXPECT_TRUE(slow == "0 matches" || slow.contains("takes too long")) << slow;

  // Repeated, these make queries of 2,000, 4,000 and 12,000 words.
  for (const std::string_view words : {"pump ", "w7x1 red ", "red oil w7x1 w7x2 w7x3 w7x9 "}) {
    SCOPED_TRACE(words);
    base::MemoryPurse purse(5 * STEP);
    RequestBudget budget(purse);
    EXPECT_TRUE(ask({.terms = {repeated(words, 2'000)}}, budget).ends_with(" matches"));
    EXPECT_EQ(budget.end(), RequestBudget::End::None);
  }

  using coordinator::SelectionKind;
  // A single step of memory has to do for 250 copies of one word, under each of these selections.
  for (const SelectionKind kind :
       {SelectionKind::Phrase, SelectionKind::SameSection, SelectionKind::SameSentence}) {
    base::MemoryPurse purse(STEP);
    RequestBudget budget(purse);
    EXPECT_EQ(ask({.terms = {repeated("red ", 250)}, .selection = kind}, budget), "0 matches");
    EXPECT_EQ(budget.end(), RequestBudget::End::None);
  }
}

// No two neighbours are alike, so each of 62,000 elements needs windows of its own.
TEST_F(CostlyQueriesTest, EndWhenTheirMemoryIsUsedUp) {
  // Each group has 124 pairs and a closing word of its own, 249 elements; 250 groups make 62,250.
  std::string query;
  for (size_t i = 0; i < 250; ++i) {
    query += "(" + repeated(R"([word!="pump"] [word!="w1x1"] )", 124) + fmt::format("\"w{}\")", i);
  }
  base::MemoryPurse purse(20 * STEP);
  {
    // Ends with the inner block, so that what it took is back in the purse before that is
    // measured.
    RequestBudget budget(purse);
    ask({.query = query}, budget);
    EXPECT_EQ(budget.end(), RequestBudget::End::OutOfMemory);
  }
  EXPECT_EQ(purse.left(), 20 * STEP);
}

TEST_F(CostlyQueriesTest, EndWhenNobodyWaitsForTheAnswer) {
  // Abandoned before the first query starts. The cases take different ways through the search, and
  // none may come to a count of matches.
  base::MemoryPurse purse(0);
  RequestBudget budget(purse);
  budget.abandon();
  for (const QueryParams& params : std::initializer_list<QueryParams>{
           {.terms = {"pump"}},
           {.query = R"([word="pump"])"},
           {.query = R"("red pump")"},
           {.query = R"([word="w.*"] [] [word="w.*"])"},
           {.terms = {"red", "pump"}, .selection = coordinator::SelectionKind::SameSentence}}) {
    EXPECT_FALSE(ask(params, budget).ends_with(" matches")) << params.query;
  }
}

}  // namespace
}  // namespace korvel::server::query
