/*
 * Checks k-means training, leaf ranking, the rotation and the agreement of SIMD levels. Small
 * inputs with results worked out by hand cover sampling, duplicates and ties. The last test runs
 * training, assignment, rotation and scoring on one set of random points at three levels and
 * compares the results.
 */
#include "vector/kmeans/centroid_model.h"

#include <cstdint>
#include <random>
#include <vector>

#include <gtest/gtest.h>

#include "vector/ivf/rotation.h"
#include "vector/simd/simd_level.h"
#include "vector/space/vector_metric.h"

namespace korvel::vector {
namespace {

std::vector<float> random_values(size_t count) {
  std::mt19937_64 random(17);
  std::normal_distribution<float> normal;
  std::vector<float> values(count);
  for (float& value : values) value = normal(random);
  return values;
}

TEST(CentroidModel, TrainsOnEvenlySpreadPoints) {
  // Every third point is looked at; the others lie far off.
  std::vector<float> points;
  for (int i = 0; i < 30; ++i) points.push_back(i % 3 == 0 ? static_cast<float>(i % 2) : 1e6F);
  const std::vector<float> centroids = kmeans::train(points, 1, 2, 1, {.max_sample = 10});
  // The sample holds five 0s and five 1s. Which centroid comes first depends on the seed, so the
  // sum is checked.
  EXPECT_EQ(centroids[0] + centroids[1], 1);
  // 99 is cut to the ten sampled points, although these hold just two different values.
  EXPECT_EQ(kmeans::train(points, 1, 99, 1, {.max_sample = 10}).size(), 10U);

  // Four equal points: after the first choice all distances are 0, so the other two centroids
  // become copies of it.
  const std::vector<float> equal(12, 2.5F);
  EXPECT_EQ(kmeans::train(equal, 3, 3, 1, {}), std::vector<float>(9, 2.5F));
  EXPECT_TRUE(kmeans::train({}, 3, 3, 1, {}).empty());
  EXPECT_EQ(CentroidModel::train(VectorSet(0), VectorMetric::Dot, 4, 1, {}).error(),
            VectorError::zero_dimension());
}

TEST(CentroidModel, RanksEquallyNearLeavesByNumber) {
  const CentroidModel model{.dim = 1,
                            .levels = {{7}, {9, 2, 4, 2, 3}}};  // only the last level has leaves
  const std::vector<float> query = {3};
  // Squared distances are 36, 1, 1, 1 and 0: leaf 4 leads, leaves 1 to 3 tie and stay in ascending
  // order, leaf 0 is last.
  EXPECT_EQ(model.nearest_leaves(query), (std::vector<uint32_t>{4, 1, 2, 3, 0}));
  EXPECT_EQ(model.nearest_leaves(query, 2), (std::vector<uint32_t>{4, 1}));
  EXPECT_TRUE(CentroidModel().nearest_leaves(query).empty());
}

// Stored codes rely on the rotation that their seed gives.
TEST(Rotation, NeverChanges) {
  const Rotation rotation(19, 42);
  EXPECT_EQ(rotation.at(0, 0), -0x1.2309e2p-2F);
  EXPECT_EQ(rotation.at(18, 18), 0x1.06c6acp-3F);
  EXPECT_EQ(Rotation(19, 43).at(7, 3), rotation.at(7, 3));

  for (size_t row = 0; row < 19; ++row) {
    for (size_t other = 0; other <= row; ++other) {
      double dot = 0;
      for (size_t i = 0; i < 19; ++i) dot += rotation.at(row, i) * rotation.at(other, i);
      // Rows are orthonormal: `row == other` converts to 1 for a row with itself and to 0 for two
      // different rows.
      EXPECT_NEAR(dot, row == other, 1e-6);
    }
  }
}

TEST(SimdLevel, MakesNoDifference) {
  constexpr uint32_t DIM = 77;  // fills no vector register
  // Not a multiple of the 12 points that a centroid search multiplies side by side: 125 * 12 + 1.
  constexpr size_t COUNT = 1'501;
  const std::vector<float> points = random_values(COUNT * DIM);
  struct Results {
    std::vector<float> centroids;
    std::vector<uint32_t> nearest = std::vector<uint32_t>(COUNT);
    std::vector<float> rotated = std::vector<float>(COUNT * DIM);
    std::vector<double> scores = std::vector<double>(3 * COUNT);
    bool operator==(const Results&) const = default;
  };
  const auto results_at = [&](SimdLevel level) {
    const SimdLimit limit(level);
    Results results;
    results.centroids = kmeans::train(points, DIM, 45, 3, {.iterations = 5});
    kmeans::assign_nearest(points, results.centroids, DIM, results.nearest);
    Rotation(DIM, 9).apply(points, results.rotated);
    for (const size_t metric : {0, 1, 2}) {
      score_all(static_cast<VectorMetric>(metric), std::span(points).first(DIM), points,
                std::span(results.scores).subspan(metric * COUNT, COUNT));
    }
    return results;
  };
  const Results baseline = results_at(SimdLevel::Baseline);
  // No tolerance: a level that rounds differently would make trained centroids depend on the
  // machine.
  EXPECT_TRUE(results_at(SimdLevel::Avx2) == baseline);
  EXPECT_TRUE(results_at(SimdLevel::Avx512) == baseline);
}

}  // namespace
}  // namespace korvel::vector
