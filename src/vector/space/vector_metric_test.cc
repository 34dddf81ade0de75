/*
 * Checks that metric names survive the trip through metric_name and parse_metric, and that score
 * returns exact doubles, the sign of zero included, for vectors of equal, unequal and no length.
 */
#include "vector/space/vector_metric.h"

#include <cmath>
#include <vector>

#include <gtest/gtest.h>

namespace korvel::vector {
namespace {

TEST(VectorMetric, ReadsItsNamesExactly) {
  for (const auto metric : {VectorMetric::Cosine, VectorMetric::Dot, VectorMetric::Euclidean})
    EXPECT_EQ(parse_metric(metric_name(metric)), metric);
  EXPECT_EQ(parse_metric("Cosine").error(),
            "unknown vector metric Cosine (expected cosine, dot, or euclidean)");
  EXPECT_FALSE(parse_metric("dot ").has_value());
}

TEST(VectorMetric, Scores) {
  using enum VectorMetric;
  using Values = std::vector<float>;
  struct Case {
    VectorMetric metric;
    Values query;
    Values stored;
    double score;
  };
  // In the fifth row only the first component is shared, so the dot product is 3, over norms of 5
  // and 1: 0.6.
  const Case cases[] = {
      {Cosine, {3, 4}, {4, 3}, 0.96},
      {Cosine, {0, 0}, {4, 3}, 0.0},
      {Cosine, {3, 4}, {0, -0.0F}, 0.0},
      {Cosine, {3, 4}, {}, 0.0},
      {Cosine, {3, 4}, {1}, 0.6},  // norms are those of whole vectors
      {Dot, {3, 4}, {4, -3}, 0.0},
      {Dot, {3, 4}, {2, 1, 9}, 10.0},
      {Dot, {}, {1}, -0.0},
      {Euclidean, {1, 5}, {4, 1}, -5.0},
      {Euclidean, {1, 5}, {1, 5}, -0.0},
      {static_cast<VectorMetric>(7), {1, 5}, {4, 1}, -5.0},
  };
  for (const Case& c : cases) {
    const double found = score(c.metric, c.query, c.stored);
    EXPECT_EQ(found, c.score) << &c - cases;
    // EXPECT_EQ takes -0.0 and 0.0 as equal, so the signs need a check of their own.
    EXPECT_EQ(std::signbit(found), std::signbit(c.score)) << &c - cases;
  }
}

}  // namespace
}  // namespace korvel::vector
