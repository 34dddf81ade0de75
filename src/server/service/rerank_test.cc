/*
 * Tests rerank_outcome() with lambdas in place of a model. One test runs a table of depths, limits
 * and scores and compares the resulting order; the other looks at the query and texts that the
 * scorer receives, and at what becomes of its error.
 */
#include "server/service/rerank.h"

#include <cmath>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace korvel::server::service {
namespace {

using Documents = std::span<const std::string_view>;

TEST(Rerank, ReordersTheFirstHitsAndCutsToK) {
  const float nan = std::nanf("");
  // The cases cover in turn a plain swap, a tie, a depth beyond the list with a cut, one NaN, and
  // several NaNs. In the last, only B and D have scores, so they trade places around the others.
  const struct {
    uint64_t depth;
    uint64_t k;
    std::vector<float> scores;
    std::string order;
  } cases[] = {
      {2, 10, {0.1f, 0.9f}, "BACDE"},          {3, 10, {0.2f, 0.9f, 0.9f}, "BCADE"},
      {9, 2, {1, 2, 3, 4, 5}, "ED"},           {4, 10, {1, nan, 3, 2}, "CBDAE"},
      {5, 10, {nan, 1, nan, 2, nan}, "ADCBE"},
  };
  for (const auto& test : cases) {
    QueryOutcome outcome;
    for (const char id : std::string("ABCDE")) {
      // The score is the code of the letter, 65 for A, so a score that got separated from its hit
      // would show below.
      outcome.hits.push_back({.doc_id = {id}, .score = static_cast<double>(id)});
    }
    ASSERT_TRUE(rerank_outcome(
        [&](std::string_view, Documents documents) -> Result<std::vector<float>> {
          EXPECT_EQ(documents.size(), test.scores.size());
          return test.scores;
        },
        test.depth, test.k, outcome));
    std::string order;
    for (const MaterializedHit& hit : outcome.hits) {
      order += hit.doc_id;
      EXPECT_EQ(hit.score, hit.doc_id[0]);
    }
    EXPECT_EQ(order, test.order);
  }
}

TEST(Rerank, JudgesAHitByItsFirstPassageElseByTheStartOfItsTextField) {
  std::string first_512;
  // Makes 512 characters in 768 bytes, so a limit counted in bytes would give a shorter text.
  for (int i = 0; i < 256; ++i) first_512 += "aé";
  QueryOutcome outcome{
      .hits = {{.passages = {{.text = "best"}, {.text = "second"}}}, {.passages = {Passage{}}}, {}},
      .analyzed_terms = {"red", "pump"}};
  outcome.hits[0].fields.set("text", "not this");
  // The character after the limit takes two bytes, so the cut must fall exactly before its first
  // byte.
  outcome.hits[1].fields.set("text", first_512 + "émore");
  const Status reranked = rerank_outcome(
      [&](std::string_view query, Documents documents) -> Result<std::vector<float>> {
        EXPECT_EQ(query, "red pump");
        EXPECT_THAT(std::vector(documents.begin(), documents.end()),
                    ::testing::ElementsAre("best", first_512, ""));
        // Fails after the texts were checked, to show that the scorer's error reaches the caller.
        return internal_failure("rerank: broken");
      },
      3, 10, outcome);
  ASSERT_FALSE(reranked);
  EXPECT_EQ(reranked.error().message(), "internal: rerank: broken");
}

}  // namespace
}  // namespace korvel::server::service
