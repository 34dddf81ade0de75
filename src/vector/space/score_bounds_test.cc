// Sums in 32 bits that are as wrong as they can be: all roundings of a vector go the same way, and
// those of its rival the other.
#include "vector/space/score_bounds.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

#include <gtest/gtest.h>

#include "vector/kmeans/kmeans.h"
#include "vector/simd/simd_level.h"
#include "vector/testing/plain_reference.h"

namespace korvel::vector {
namespace {

constexpr size_t DIM = 4096;

// Once a sum has reached 1, it loses whatever is a little smaller, and counts twice what is a
// little greater.
constexpr float HALF_STEP = 0x1p-24F;
constexpr float SMALLER = 1 - 0x1p-11F;
constexpr float GREATER = 1 + 0x1p-11F;

std::vector<float> vector_of(size_t firsts, float first, float others) {
  std::vector<float> values(DIM, others);
  std::fill_n(values.begin(), firsts, first);
  return values;
}

struct Level {
  SimdLevel simd;
  size_t lanes;  // each has a sum of its own
};
constexpr Level LEVELS[] = {{SimdLevel::Baseline, 4}, {SimdLevel::Avx2, 8}, {SimdLevel::Avx512, 8}};

TEST(Shortlist, HasTheBestWhenSumsSayOtherwise) {
  for (const auto& [simd, lanes] : LEVELS) {
    const SimdLimit limit(simd);
    const auto expect_second = [&](VectorMetric metric, const std::vector<float>& query,
                                   const std::vector<float>& rival, const std::vector<float>& best,
                                   const std::vector<float>& other) {
      std::vector<float> stored = rival;
      stored.insert(stored.end(), best.begin(), best.end());
      for (int i = 0; i < 20; ++i) stored.insert(stored.end(), other.begin(), other.end());
      ASSERT_GT(score(metric, query, best), score(metric, query, rival));
      EXPECT_EQ(possible_best(metric, query, stored, 1), (std::vector<uint32_t>{0, 1}))
          << metric_name(metric) << " with " << lanes << " lanes";
    };
    // The root of HALF_STEP: the squares of these are what sums lose or count twice.
    const std::vector<float> small = vector_of(lanes, 1, 0x1p-12F * SMALLER);
    const std::vector<float> great = vector_of(lanes, 1 - 0x1p-22F, 0x1p-12F * GREATER * GREATER);
    const std::vector<float> zero(DIM);
    const std::vector<float> far = vector_of(lanes, -3, 0);
    expect_second(VectorMetric::Dot, small, great, small, far);
    expect_second(VectorMetric::Cosine, small, great, small, far);
    expect_second(VectorMetric::Euclidean, zero, vector_of(lanes, 1 + 0x1p-22F, small.back()),
                  vector_of(lanes, 1, great.back()), far);
  }
}

TEST(AssignNearest, FindsTheNearestWhenSumsSayOtherwise) {
  const std::vector<float> point = vector_of(1, 128, 0x1p-4F);
  constexpr float FIRST = 0x1.04p-7F;
  std::vector<float> centroids = vector_of(1, FIRST - 0x1p-28F, HALF_STEP * 16 * GREATER);
  const std::vector<float> nearest = vector_of(1, FIRST, HALF_STEP * 16 * SMALLER);
  centroids.insert(centroids.end(), nearest.begin(), nearest.end());
  for (const auto& [simd, lanes] : LEVELS) {
    const SimdLimit limit(simd);
    uint32_t found = 0;
    kmeans::assign_nearest(point, centroids, DIM, {&found, 1});
    EXPECT_EQ(found, 1U) << lanes << " lanes";
  }
}

// The first component makes a step of the eight-bit codes as large as 1, so that the others turn to
// 0 or 1: nearly a whole step each between points that lie close together.
TEST(Train, StartsFromTheSamePointsWhenCodesSayOtherwise) {
  constexpr uint32_t FEW = 64;
  std::vector<float> points;
  for (int i = 0; i < 90; ++i) {
    const float nearly_half = 0.46F + static_cast<float>(i) * 0.0006F;
    points.push_back(127);
    points.insert(points.end(), FEW - 1, nearly_half);
  }
  for (uint64_t seed = 0; seed < 40; seed += 2) {
    std::vector<float> expected;
    for (const auto& centroid :
         plain::train(plain::points_of(points, FEW), 6, seed, {.iterations = 0}))
      expected.insert(expected.end(), centroid.begin(), centroid.end());
    EXPECT_EQ(kmeans::train(points, FEW, 6, seed, {.iterations = 0}), expected) << seed;
  }
}

}  // namespace
}  // namespace korvel::vector
