/*
 * Tests exact search through a small hand-made index, the refusal of wrong dimensions, and
 * BestScores against a stable sort of the same scores. The search test compares lists of document
 * and scope, so that order counts as well as membership.
 */
#include "vector/space/flat_index.h"

#include <algorithm>
#include <cstdint>
#include <optional>
#include <random>
#include <tuple>
#include <vector>

#include <gtest/gtest.h>

namespace korvel::vector {
namespace {

TEST(FlatVectorIndex, SettlesEqualScoresByKey) {
  const std::vector<float> east = {1, 0};
  const std::vector<float> north = {0, 1};
  VectorSet records(2);
  const auto add = [&](uint64_t document, std::optional<uint32_t> scope,
                       const std::vector<float>& values) {
    ASSERT_TRUE(records.append({{1, document}, scope}, values).has_value());
  };
  add(7, 3, east);
  add(7, 1, east);
  add(5, 0, east);
  add(5, std::nullopt, east);  // ranks with scope 0 and is stored before it
  // Scores 0 against the query east, where the other four score 1, so its score alone puts it
  // last.
  add(9, std::nullopt, north);
  const FlatVectorIndex index = FlatVectorIndex::create(records, VectorMetric::Dot).value();

  using Found = std::vector<std::pair<uint64_t, std::optional<uint32_t>>>;
  const auto search = [&](uint64_t k, ScopeSelector selector) {
    Found found;
    const std::vector<VectorCandidate> hits = index.search(east, k, selector).value();
    for (const VectorCandidate& hit : hits)
      found.emplace_back(hit.key.identity.log_position, hit.key.scope);
    return found;
  };
  const Found all = {{5, std::nullopt}, {5, 0}, {7, 1}, {7, 3}, {9, std::nullopt}};
  // With k far above the five records, possible_best returns them all and BestScores caps its
  // limit at UINT32_MAX.
  EXPECT_EQ(search(UINT64_MAX, ScopeSelector::Any), all);
  EXPECT_EQ(search(3, ScopeSelector::Any), Found(all.begin(), all.begin() + 3));
  EXPECT_EQ(search(9, ScopeSelector::Unscoped), (Found{{5, std::nullopt}, {9, std::nullopt}}));
  // Three east records have a scope; (7, 3) is the one that k = 2 cuts.
  EXPECT_EQ(search(2, ScopeSelector::Scoped), (Found{{5, 0}, {7, 1}}));
}

TEST(FlatVectorIndex, RefusesOtherDimensions) {
  EXPECT_EQ(FlatVectorIndex::create(VectorSet(0), VectorMetric::Dot).error(),
            VectorError::zero_dimension());
  VectorSet records(4);
  const auto refused = records.append({}, std::vector<float>(3));
  EXPECT_EQ(refused.error().message(), "vector dimension 3 does not match the index dimension 4");

  // The refused append leaves the set empty, but its dimension of 4 still applies to queries.
  const FlatVectorIndex index = FlatVectorIndex::create(records, VectorMetric::Dot).value();
  // Even k = 0 gets the mismatch, since the length is checked first.
  EXPECT_EQ(index.search(std::vector<float>(5), 0, ScopeSelector::Any).error(),
            VectorError::dimension_mismatch(4, 5));
  EXPECT_TRUE(index.search(std::vector<float>(4), 10, ScopeSelector::Any)->empty());
}

TEST(BestScores, KeepsWhatAStableSortWouldPutFirst) {
  std::mt19937_64 random(11);
  // Limits 1 and 40 cut at 66 and 144 entries, while offers still come in. About 1,500 offers stay
  // below the 2,064 of limit 1,000, so there only take() cuts; the largest limit never does.
  for (const uint64_t limit :
       {uint64_t{0}, uint64_t{1}, uint64_t{40}, uint64_t{1'000}, UINT64_MAX}) {
    BestScores best(limit);
    std::vector<std::pair<double, uint32_t>> expected;
    for (uint32_t number = 0; number < 3'000; number += 1 + random() % 3) {
      // Only 50 different scores, -25 to 24, so ties are plentiful.
      const double score = static_cast<double>(random() % 50) - 25;
      best.offer(score, number);
      expected.emplace_back(score, number);
    }
    std::ranges::stable_sort(expected, std::greater(),
                             [](const auto& entry) { return entry.first; });
    expected.resize(std::min<uint64_t>(limit, expected.size()));
    std::vector<std::pair<double, uint32_t>> found;
    for (const BestScores::Entry& entry : std::move(best).take())
      found.emplace_back(entry.score(), entry.number);
    EXPECT_EQ(found, expected) << limit;
  }
}

}  // namespace
}  // namespace korvel::vector
