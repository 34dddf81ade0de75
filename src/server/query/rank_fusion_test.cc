/*
 * Compares fusion with sums worked out by hand, for each mode and for odd weights, limits and
 * empty input, and tries normalization on both sides of the smallest spread it accepts.
 */
#include "server/query/rank_fusion.h"

#include <limits>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace korvel::server::fusion {
namespace {

using ::testing::ElementsAre;

// In ascending order, which the cases with equal sums rely on. A comes before B although its
// second number is larger.
constexpr index::DocVersionId A{1, 9};
constexpr index::DocVersionId B{2, 0};
constexpr index::DocVersionId C{2, 1};

// Normalized, `falling` gives 1, 0.5, 0 and `rising` 1, 0. With weights 2 and 0.5, C gets 2 * 1 +
// 0.5 * 0 = 2 and A gets 2 * 0 + 0.5 * 1 = 0.5. Three weights for two lists are ignored, so A and
// C tie at 1.
TEST(RankFusion, SumsWhatEachListContributes) {
  const RankedList falling = {{C, 3}, {B, 2}, {A, 1}};
  const RankedList rising = {{A, 10}, {C, 0}};
  const struct {
    std::vector<RankedList> lists;
    FusionMode mode;
    std::vector<double> weights;
    uint64_t limit;
    RankedList fused;
  } cases[] = {
      {{{{A, 0}, {B, 7}}, {{B, 1}, {C, 9}}},
       FusionMode::Rrf,
       {},
       10,
       {{B, 1.0 / 62 + 1.0 / 61}, {A, 1.0 / 61}, {C, 1.0 / 62}}},
      {{falling}, FusionMode::Dbsf, {2}, 10, {{C, 1}, {B, 0.5}, {A, 0}}},
      {{{{C, 4}, {B, 4}, {A, 4}}}, FusionMode::Dbsf, {}, 10, {{A, 1}, {B, 1}, {C, 1}}},
      {{falling, rising}, FusionMode::Convex, {2, 0.5}, 10, {{C, 2}, {B, 1}, {A, 0.5}}},
      {{falling, rising}, FusionMode::Convex, {2, 0.5, 1}, 2, {{A, 1}, {C, 1}}},
      {{falling}, FusionMode::Rrf, {}, 0, {}},
      {{}, FusionMode::Rrf, {}, 10, {}},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(fuse(test.lists, test.mode, test.weights, test.limit), test.fused)
        << "case " << &test - cases;
  }
}

// The epsilon of a double is about 2.2e-16, between the two small spreads.
TEST(RankFusion, ScoresWithoutAFiniteSpreadAllBecomeOne) {
  EXPECT_THAT(min_max_normalize({std::numeric_limits<double>::infinity(), 2}), ElementsAre(1, 1));
  EXPECT_THAT(min_max_normalize({2e-16, 0}), ElementsAre(1, 1));
  EXPECT_THAT(min_max_normalize({4e-16, 0}), ElementsAre(1, 0));
}

}  // namespace
}  // namespace korvel::server::fusion
