/*
 * Pins down how many leaves a segment gets, what the two compressed codes hold for tiny vectors,
 * and which parts or dimensions an index refuses. Expected codes and factors are small enough to
 * work out by hand and are compared exactly. The refusal test piles damage on a single set of
 * parts and looks at the first error reported, so it fixes the order of the checks in from_parts()
 * as well as their messages.
 */
#include "vector/ivf/ivf_index.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "vector/ivf/i8_code.h"
#include "vector/ivf/rabitq_code.h"

namespace korvel::vector {
namespace {

TEST(IvfIndexTest, LeavesGrowWithTheRootOfTheVectors) {
  struct Case {
    uint64_t vectors;
    uint64_t min_vectors;
    uint64_t leaves;
  };
  // The first three cases surround the threshold. The root of UINT64_MAX is about 2^32 and is cut
  // to the maximum, while no vectors with a minimum of 0 give a root of 0, which is raised to 1.
  for (const auto& [vectors, min_vectors, leaves] : std::vector<Case>{{4'096, 4'096, 64},
                                                                      {4'095, 4'096, 0},
                                                                      {4'097, 4'096, 65},
                                                                      {10'000'000, 4'096, 3'163},
                                                                      {UINT64_MAX, 4'096, 65'536},
                                                                      {0, 0, 1}}) {
    EXPECT_EQ(leaf_count_for(vectors, min_vectors), leaves) << vectors;
  }
}

TEST(CodeTest, CodesAVectorAsItIs) {
  const std::vector<float> centroid = {1, 2};
  const std::vector<float> vector = {1.5F, 1};
  const std::vector<float> query = {3, -1};
  std::vector<int8_t> codes(2);
  // The residual is {0.5, -1}. Its largest magnitude, 1, maps to 127, so the scale is 1/127 and
  // 0.5 becomes 63.5, rounded to 64. Its product with the centroid is 0.5 * 1 - 1 * 2 = -1.5.
  const I8Factors factors = I8Code::encode(vector, centroid, codes);
  EXPECT_EQ(codes, (std::vector<int8_t>{64, -127}));
  EXPECT_EQ(factors.scale, 1.0F / 127);
  EXPECT_EQ(factors.residual_dot_centroid, -1.5F);

  // A vector on its centroid has an exact estimate: the centroid's own.
  const CentroidModel model{.dim = 2, .metric = VectorMetric::Dot, .seed = 4, .levels = {centroid}};
  const RabitqSpace space(model);
  // Starts with bits set, to show that encoding overwrites what an earlier vector left.
  std::vector<uint64_t> bits = {7};
  std::vector<float> unit(2);
  RabitqFactors rabitq = RabitqCode::begin_encoding(centroid, centroid, unit);
  // Takes the unit without a rotation, which would leave a residual of zeros as it is.
  RabitqCode::finish_encoding(space, unit, rabitq, bits);
  EXPECT_EQ(bits, std::vector<uint64_t>{0});
  EXPECT_EQ(rabitq, (RabitqFactors{0, 1, std::sqrt(5.0F), 0}));
  const I8Factors i8 = I8Code::encode(centroid, centroid, codes);
  EXPECT_EQ(codes, (std::vector<int8_t>{0, 0}));
  // Query less centroid: {3 - 1, -1 - 2}, whose length is the root of 4 + 9 = 13.
  const std::vector<float> residual = {2, -3};
  // The query's product with the centroid, 3 * 1 - 1 * 2 = 1, with no room for error.
  const ScoreEstimate exact{.score = 1, .bound = 0};
  EXPECT_EQ((RabitqCode{bits, rabitq}.estimate(space, {residual, std::sqrt(13.0)}, 1, 1)), exact);
  EXPECT_EQ((I8Code{codes, i8}.estimate(VectorMetric::Dot, residual, 1, 1)), exact);
  // Nothing has a direction in common with a query of length 0.
  EXPECT_EQ((I8Code{codes, i8}.estimate(VectorMetric::Cosine, residual, 1, 0)), ScoreEstimate{});
  // An estimate beyond the query itself is no distance.
  const ScoreEstimate beyond =
      I8Code{codes, i8}.estimate(VectorMetric::Euclidean, residual, 100, 1);
  EXPECT_EQ(beyond, (ScoreEstimate{.score = -0.0, .bound = 0}));
  // Comparison takes -0.0 and 0.0 for equal, so only the sign bit tells them apart.
  EXPECT_TRUE(std::signbit(beyond.score));
}

struct Parts {
  // One level of two centroids, (0, 0) and (9, 9), lying end to end.
  CentroidModel model{.dim = 2, .levels = {{0, 0, 9, 9}}};
  VectorSet records{2};
  std::vector<IvfLeaf> leaves;
};

// Four vectors, the middle two with one key, in two leaves.
Parts sample_parts() {
  Parts parts;
  for (const uint64_t document : {1, 2, 2, 3})
    parts.records.append({.identity = {0, document}, .scope = 5})[0] = 1;
  parts.leaves.assign(2, IvfLeaf(2));
  // Even records go to leaf 0 and odd ones to leaf 1, which parts the two records of the shared
  // key.
  for (uint32_t record = 0; record < 4; ++record) {
    IvfLeaf& leaf = parts.leaves[record % 2];
    leaf.entries.push_back({.key = parts.records.key(record), .record_index = record, .i8 = {}});
    leaf.rabitq.resize(leaf.size());
    leaf.i8_codes.resize(leaf.i8_codes.size() + 2);
  }
  return parts;
}

// Each case breaks one rule more than the one behind it, so that the order shows too.
TEST(IvfIndexTest, RefusesPartsThatDoNotBelongTogether) {
  struct Case {
    std::string message;
    std::function<void(Parts&)> damage;
  };
  // Damage adds up from case to case, so the list runs from the check made last to the one made
  // first. A new check in from_parts() needs its case at the matching place.
  const std::vector<Case> cases = {
      {"corrupt vector index: record is not assigned to any leaf",
       [](Parts& parts) { parts.leaves[1].entries.pop_back(); }},
      {"corrupt vector index: record is assigned to more than one leaf",
       [](Parts& parts) { parts.leaves[0].entries[1] = parts.leaves[0].entries[0]; }},
      {"corrupt vector index: leaf entry identity disagrees with its record",
       [](Parts& parts) { parts.leaves[0].entries[1].key.scope.reset(); }},
      {"corrupt vector index: leaf entry points outside the record set",
       [](Parts& parts) { parts.leaves[0].entries[1].record_index = 4; }},
      {"corrupt vector index: leaf count does not match the model",
       [](Parts& parts) { parts.leaves.emplace_back(2); }},
      {"corrupt vector index: records not in (id, scope) order",
       [](Parts& parts) {
         // Follows document 3 with scope 5; the same document without a scope sorts before it,
         // which breaks the order.
         parts.records.append({.identity = {0, 3}, .scope = {}});
       }},
      {"vector dimension 2 does not match the index dimension 4",
       [](Parts& parts) { parts.model.dim = 4; }},
  };
  // Takes a copy, which from_parts() may use up while the damaged original stays for the next
  // case.
  const auto assemble = [](Parts parts) {
    return IvfIndex::from_parts(std::move(parts.model), std::move(parts.records),
                                std::move(parts.leaves));
  };
  Parts parts = sample_parts();
  ASSERT_TRUE(assemble(parts));
  // No records and no leaves fit a model without levels, even though the dimensions differ.
  EXPECT_TRUE(assemble({.model = {.dim = 4, .levels = {}}, .records = VectorSet(2), .leaves = {}}));
  for (const auto& [message, damage] : cases) {
    damage(parts);
    const auto refused = assemble(parts);
    ASSERT_FALSE(refused) << message;
    EXPECT_EQ(refused.error().message(), message);
  }
}

TEST(IvfIndexTest, BuildRefusesADimensionOfZero) {
  EXPECT_EQ(IvfIndex::build(VectorSet(0), VectorMetric::Dot, 1, 1).error(),
            VectorError::zero_dimension());
  // Five leaves are asked for, but without vectors none is made, and that is no error.
  const auto empty = IvfIndex::build(VectorSet(3), VectorMetric::Dot, 5, 1);
  ASSERT_TRUE(empty);
  EXPECT_TRUE(empty->leaves().empty());
}

}  // namespace
}  // namespace korvel::vector
