#include "coordinator/dispatch.h"

#include <atomic>
#include <chrono>
#include <cmath>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace korvel::coordinator {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;

constexpr double INF = std::numeric_limits<double>::infinity();

index::ScoredHit hit(double score, uint64_t region = 1, uint64_t position = 1) {
  return {.passages = {}, .identity = {region, position}, .score = score};
}

TEST(MergeOutcomes, RanksByScoreThenIdentityAndSumsWhatWasSearched) {
  std::vector<UnitOutcome> outcomes = {
      {.hits = {hit(0.0, 2, 0), hit(-0.0, 1, 1)},
       .vector_hits = {{{2, 0}, 0.5}},
       .omitted_bound = 0.25,
       .scored = 5,
       .frames_read = 2},
      {.hits = {hit(99)}, .skipped_bloom = true},
      {.hits = {hit(INF, 7, 7), hit(0.0, 1, 9), hit(-1)},
       .vector_hits = {{{3, 0}, 0.75}, {{1, 9}, 0.5}},
       .omitted_bound = std::nan(""),
       .scored = 3,
       .frames_skipped = 4},
  };
  const MergedHits merged = merge_outcomes(std::move(outcomes), 4);
  std::vector<std::pair<uint64_t, uint32_t>> position_and_unit;
  for (const auto& hit : merged.hits) {
    position_and_unit.emplace_back(hit.identity.log_position, hit.unit);
  }
  EXPECT_EQ(position_and_unit, (decltype(position_and_unit){{7, 2}, {9, 2}, {0, 0}, {1, 0}}));
  EXPECT_THAT(merged.vector_hits,
              ElementsAre(ChannelHit{{3, 0}, 0.75, 2}, ChannelHit{{1, 9}, 0.5, 2},
                          ChannelHit{{2, 0}, 0.5, 0}));
  EXPECT_EQ(merged.omitted_bound, 0.25);
  EXPECT_EQ(std::tuple(merged.scored, merged.frames_read, merged.frames_skipped),
            std::tuple(8u, 2u, 4u));
  EXPECT_EQ(std::pair(merged.units_searched, merged.units_skipped_bloom), std::pair(2u, 1u));
  EXPECT_EQ(merge_outcomes({}, 4).omitted_bound, -INF);
}

TEST(Dispatch, TheFloorIsTheKthScoreOfAnEarlierUnit) {
  const struct {
    std::vector<index::ScoredHit> first_unit;
    DispatchOptions options;
    std::optional<double> second_floor;
  } cases[] = {
      {{hit(5), hit(3)}, {.k = 2}, 3},
      {{hit(5)}, {.k = 2}, std::nullopt},
      {{hit(5)}, {.k = 0}, std::nullopt},
      {{hit(std::nan(""))}, {.k = 1}, std::nullopt},
      {{hit(5), hit(3)}, {.k = 2, .first_floor = 4}, 4},
  };
  for (const auto& test : cases) {
    std::optional<double> floors[2];
    execute_units(
        2,
        [&](size_t unit, std::optional<double> floor) -> UnitResult {
          floors[unit] = floor;
          return UnitOutcome{.hits = test.first_unit};
        },
        test.options);
    EXPECT_EQ(floors[0], test.options.first_floor);
    EXPECT_EQ(floors[1], test.second_floor);
  }
}

TEST(Dispatch, RunsEveryUnitOnceAndReportsInUnitOrder) {
  constexpr size_t UNITS = 300;
  std::vector<int> runs(UNITS);
  const DispatchOutcome outcome =
      run_units(UNITS,
                [&](size_t unit, std::optional<double>) -> UnitResult {
                  // Slow enough for the pool to be asked.
                  std::this_thread::sleep_for(std::chrono::microseconds(200));
                  ++runs[unit];
                  if (unit % 100 == 7)
                    return std::unexpected(DispatchError::WorkerFailed{{}, "no"});
                  if (unit % 100 == 8) return UnitOutcome{.skipped_bloom = true};
                  return UnitOutcome{.hits = {hit(static_cast<double>(unit))}, .frames_read = unit};
                },
                {.k = 2, .timed = true});
  EXPECT_THAT(runs, Each(1));
  ASSERT_EQ(outcome.failures.size(), 3u);
  EXPECT_EQ(outcome.failures[2].first, 207u);
  EXPECT_EQ(to_string(outcome.reports[107].status), "failed");
  EXPECT_EQ(to_string(outcome.reports[108].status), "skipped_bloom");
  EXPECT_EQ(to_string(outcome.reports[109].status), "searched");
  EXPECT_EQ(outcome.reports[109].frames_read, 109u);
  EXPECT_GE(outcome.reports[109].elapsed_us, 200u);
  ASSERT_EQ(outcome.merged.hits.size(), 2u);
  EXPECT_EQ(outcome.merged.hits[1].unit, 298u);
  EXPECT_EQ(outcome.merged.units_searched, 294u);
}

TEST(Dispatch, ErrorsNameTheirTermOrUnit) {
  const index::PinnedStats stats{.dfs = {{"b", 1}}};
  EXPECT_TRUE(check_pinned_terms(stats, std::vector<std::string>{"b"}));
  EXPECT_EQ(
      check_pinned_terms(stats, std::vector<std::string>{"b", "a\"\n", "c"}).error().message(),
      R"(term "a\"\n" is not in the descriptor's pinned statistics )"
      "(QX-013 refuses a local resolve)");
  EXPECT_EQ(DispatchError(DispatchError::UnitUnavailable{UnitDigest::tail(), "gone"}).message(),
            "unit Tail unavailable: gone");
  EXPECT_EQ(
      DispatchError(DispatchError::WorkerFailed{UnitDigest::sealed({{255}}), "why"}).message(),
      "worker failed on Sealed([255, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, "
      "0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0]): why");
}

}  // namespace
}  // namespace korvel::coordinator
