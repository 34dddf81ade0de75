// The fast code of the vector index against its rules as plain loops, on inputs that tempt
// shortcuts into error.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <iterator>
#include <limits>
#include <numeric>
#include <optional>
#include <random>
#include <span>
#include <string>
#include <tuple>
#include <vector>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/fork_join.h"
#include "peladb/testing/test_environment.h"
#include "vector/ivf/ivf_index.h"
#include "vector/ivf/ivf_probe.h"
#include "vector/ivf/rotation.h"
#include "vector/kmeans/kmeans.h"
#include "vector/simd/simd_level.h"
#include "vector/space/flat_index.h"
#include "vector/space/vector_metric.h"
#include "vector/testing/memory_probe.h"
#include "vector/testing/plain_reference.h"

namespace korvel::vector {
namespace {

// Passed as k, nprobe, sample size or multiplier, it makes a product or sum wrap round in code
// that doesn't cap it first.
constexpr uint64_t NO_LIMIT = std::numeric_limits<uint64_t>::max();
constexpr std::array METRICS = {VectorMetric::Cosine, VectorMetric::Dot, VectorMetric::Euclidean};

// A new shape also needs a case in Source::component and an entry in SHAPES; without the entry the
// parameterised tests don't run it.
enum class Shape {
  Scattered,
  Clustered,
  FewDistinct,
  AllEqual,
  SignedZeros,
  SmallIntegers,  // most distances are equal to others
  LastBitApart,   // differences that 32-bit sums don't see
  FarFromOrigin,  // the common part takes most of the digits
  MixedLengths,
  MixedMagnitudes,    // some vectors make the others vanish
  MixedComponents,    // some components make the others vanish
  SquaresOverflow,    // in 32 bits
  ResidualsOverflow,  // in 32 bits: sums become infinite or no numbers
  Denormal,
  SomeInfinite,
  SomeNotNumbers,
};
// The name becomes part of a test's name, where googletest takes just letters, digits and
// underscores.
struct NamedShape {
  Shape shape;
  const char* name;
};
constexpr NamedShape SHAPES[] = {
    {Shape::Scattered, "Scattered"},
    {Shape::Clustered, "Clustered"},
    {Shape::FewDistinct, "FewDistinct"},
    {Shape::AllEqual, "AllEqual"},
    {Shape::SignedZeros, "SignedZeros"},
    {Shape::SmallIntegers, "SmallIntegers"},
    {Shape::LastBitApart, "LastBitApart"},
    {Shape::FarFromOrigin, "FarFromOrigin"},
    {Shape::MixedLengths, "MixedLengths"},
    {Shape::MixedMagnitudes, "MixedMagnitudes"},
    {Shape::MixedComponents, "MixedComponents"},
    {Shape::SquaresOverflow, "SquaresOverflow"},
    {Shape::ResidualsOverflow, "ResidualsOverflow"},
    {Shape::Denormal, "Denormal"},
    {Shape::SomeInfinite, "SomeInfinite"},
    {Shape::SomeNotNumbers, "SomeNotNumbers"},
};

// Random vectors of one shape.
class Source {
 public:
  // The centers are drawn before all else, so for one seed and dimension they are the same for
  // every shape. What follows depends on the order of the draws: one more or one fewer changes the
  // later values.
  Source(Shape shape, uint32_t dim, uint64_t seed) : shape_(shape), dim_(dim), random_(seed) {
    for (std::vector<float>& center : centers_) {
      for (uint32_t i = 0; i < dim; ++i) center.push_back(normal());
    }
  }

  // `bound` must not be 0. The remainder favours small numbers by a trace, which does no harm
  // here.
  uint64_t below(uint64_t bound) { return random_() % bound; }

  template <typename Value>
  Value one_of(std::initializer_list<Value> values) {
    // A value listed twice comes up twice as often. The list must not be empty.
    return values.begin()[below(values.size())];
  }

  // One center and one size hold for the whole vector, and both are drawn whether the shape uses
  // them or not. `values` may be no longer than the source's dimension, since the center is read
  // at the same places.
  void fill(std::span<float> values) {
    const std::vector<float>& center = centers_[below(centers_.size())];
    // 10 to the power of 37 still leaves room below the largest float, about 3.4e38, for a normal
    // number as factor.
    const float size = power_of_10(shape_ == Shape::MixedMagnitudes ? 37 : 2);
    for (size_t i = 0; i < values.size(); ++i)
      values[i] = component(center[i], centers_[0][i], size);
  }
  std::vector<float> next() {
    std::vector<float> values(dim_);
    fill(values);
    return values;
  }

  // Documents recur, in no order, with and without scopes.
  VectorSet records(size_t count) {
    VectorSet records(dim_);
    for (size_t i = 0; i < count; ++i) {
      // Braces evaluate their items from left to right, so the draws come in the same order with
      // every compiler.
      const index::DocVersionId identity{below(3), below(count)};
      fill(records.append({identity, scope()}));
    }
    return records;
  }

 private:
  std::optional<uint32_t> scope() {
    // One key in four has no scope; the others share 0, 1 and 2.
    if (below(4) == 0) return std::nullopt;
    return static_cast<uint32_t>(below(3));
  }

  float normal() { return normal_(random_); }
  float power_of_10(float most) {
    // Evenly spread exponents make each order of magnitude equally likely; evenly spread sizes
    // would nearly all be close to the largest.
    return std::pow(10.0F, std::uniform_real_distribution<float>(-most, most)(random_));
  }

  // `center` belongs to the center picked for this vector, `first` to center 0, which is the same
  // for all vectors of the source.
  float component(float center, float first, float size) {
    constexpr float MOST = std::numeric_limits<float>::max();
    switch (shape_) {
      case Shape::Scattered:
        return normal();
      case Shape::Clustered:
        return center + 0.2F * normal();
      case Shape::FewDistinct:
        // With five centers there are at most five distinct vectors, so equal scores are common.
        return center;
      case Shape::AllEqual:
        return first;
      case Shape::SignedZeros:
        // The two zeros compare equal, but `same` tells them apart, so a wrong sign of a sum shows
        // up.
        return below(2) == 0 ? 0.0F : -0.0F;
      case Shape::SmallIntegers:
        return static_cast<float>(below(3)) - 1;
      case Shape::LastBitApart:
        // About one component in eight is the next larger float; the rest equal center 0.
        return below(8) == 0 ? std::nextafter(first, MOST) : first;
      case Shape::FarFromOrigin:
        return 1'000 * first + normal();
      case Shape::MixedLengths:
      case Shape::MixedMagnitudes:
        return normal() * size;
      case Shape::MixedComponents:
        return normal() * power_of_10(18);
      case Shape::SquaresOverflow:
        // The squares, near 1e60, are beyond 32 bits but well within a double.
        return normal() * 1e30F;
      case Shape::ResidualsOverflow:
        // The difference of two opposite values is twice the largest float and so infinite in 32
        // bits; infinities of opposite sign then add up to NaN.
        return below(2) == 0 ? MOST : -MOST;
      case Shape::Denormal:
        // Normal floats end near 1.2e-38. Code that takes smaller ones for 0 would lose these
        // values.
        return normal() * 1e-41F;
      case Shape::SomeInfinite:
        // On average one component in 20 vectors, whatever the dimension, so most vectors stay
        // finite.
        return below(20 * dim_) == 0 ? std::numeric_limits<float>::infinity() : normal();
      case Shape::SomeNotNumbers:
        return below(20 * dim_) == 0 ? std::numeric_limits<float>::quiet_NaN() : normal();
    }
    return 0;
  }

  Shape shape_;
  uint32_t dim_;
  std::mt19937_64 random_;
  std::normal_distribution<float> normal_;
  std::array<std::vector<float>, 5> centers_;
};

// To the last bit, but that any NaN equals any other.
template <typename Number>
bool same(Number a, Number b) {
  if (std::isnan(a) || std::isnan(b)) return std::isnan(a) && std::isnan(b);
  // == takes 0.0 and -0.0 for equal, so the sign is compared as well.
  return a == b && std::signbit(a) == std::signbit(b);
}

template <typename Number>
testing::AssertionResult same(std::span<const Number> actual, std::span<const Number> expected) {
  if (actual.size() != expected.size()) {
    return testing::AssertionFailure() << actual.size() << " numbers for " << expected.size();
  }
  for (size_t i = 0; i < actual.size(); ++i) {
    if (same(actual[i], expected[i])) continue;
    // Hexadecimal floats show every bit, so two numbers that differ in the last one don't look
    // alike.
    return testing::AssertionFailure()
           << fmt::format("number {} is {:a}, expected {:a}", i, actual[i], expected[i]);
  }
  return testing::AssertionSuccess();
}
// Naming the type lets vectors and arrays turn into spans; a template can't deduce Number from
// them.
testing::AssertionResult same_values(std::span<const float> a, std::span<const float> b) {
  return same<float>(a, b);
}

std::string describe(const VectorKey& key) {
  return fmt::format("{}:{}/{}", key.identity.region_id, key.identity.log_position,
                     key.scope ? std::to_string(*key.scope) : "-");
}

// Compares the order too, so hits with equal scores must also come in the same sequence.
testing::AssertionResult same_hits(const std::vector<VectorCandidate>& actual,
                                   const std::vector<VectorCandidate>& expected) {
  if (actual.size() != expected.size()) {
    return testing::AssertionFailure() << actual.size() << " hits for " << expected.size();
  }
  for (size_t i = 0; i < actual.size(); ++i) {
    if (actual[i].key == expected[i].key && same(actual[i].score, expected[i].score)) continue;
    return testing::AssertionFailure()
           << fmt::format("hit {} is {} {:a}, expected {} {:a}", i, describe(actual[i].key),
                          actual[i].score, describe(expected[i].key), expected[i].score);
  }
  return testing::AssertionSuccess();
}

// ASSERT ends just this function, not its caller, which goes on unless it asks HasFatalFailure.
void expect_same_records(const VectorSet& actual, const VectorSet& expected) {
  ASSERT_EQ(actual.size(), expected.size());
  for (size_t i = 0; i < actual.size(); ++i) {
    ASSERT_EQ(actual.key(i), expected.key(i)) << i;
    ASSERT_TRUE(same_values(actual.values(i), expected.values(i))) << i;
  }
}

void expect_same_leaf(const IvfLeaf& actual, const IvfLeaf& expected) {
  ASSERT_EQ(actual.dim, expected.dim);
  ASSERT_EQ(actual.size(), expected.size());
  for (size_t i = 0; i < actual.size(); ++i) {
    SCOPED_TRACE(fmt::format("entry {}", i));
    // Both leaves give their factors in one order, and same_values compares them bit by bit:
    // ASSERT_EQ would fail on NaN in both and pass 0.0 for -0.0.
    const auto factors = [i](const IvfLeaf& leaf) {
      const RabitqFactors rabitq = leaf.rabitq.factors(i);
      const I8Factors& i8 = leaf.entries[i].i8;
      return std::array{rabitq.residual_norm,         rabitq.code_dot, rabitq.vector_norm,
                        rabitq.residual_dot_centroid, i8.scale,        i8.vector_norm,
                        i8.residual_dot_centroid};
    };
    ASSERT_EQ(actual.entries[i].key, expected.entries[i].key);
    ASSERT_EQ(actual.entries[i].record_index, expected.entries[i].record_index);
    ASSERT_TRUE(same_values(factors(actual), factors(expected)));
    ASSERT_EQ(actual.rabitq.words(i), expected.rabitq.words(i));
  }
  ASSERT_EQ(actual.i8_codes, expected.i8_codes);
}

void expect_same_index(const IvfIndex& actual, const plain::Index& expected) {
  EXPECT_EQ(actual.model().dim, expected.model.dim);
  EXPECT_EQ(actual.model().metric, expected.model.metric);
  EXPECT_EQ(actual.model().seed, expected.model.seed);
  EXPECT_EQ(actual.model().reserved, 0U);
  ASSERT_EQ(actual.model().levels.size(), 1U);
  ASSERT_TRUE(same_values(actual.model().levels[0], expected.model.levels[0]));
  expect_same_records(actual.records(), expected.records);
  ASSERT_EQ(actual.leaves().size(), expected.leaves.size());
  for (size_t i = 0; i < expected.leaves.size(); ++i) {
    SCOPED_TRACE(fmt::format("leaf {}", i));
    expect_same_leaf(actual.leaves()[i], expected.leaves[i]);
  }
}

struct Probe {
  std::vector<float> query;
  uint64_t k = 10;
  ScopeSelector selector = ScopeSelector::Any;
  bool is_filtered = false;
  IvfSearchParams params;
};

// Runs one query through the prober and through the plain rules on the same index, then compares
// hits and counts. It uses EXPECT alone, so one difference doesn't hide the next, and it keeps its
// state to itself, so that many threads may call it at once.
void expect_same_result(const IvfProber& prober, const plain::Index& index, const Probe& probe) {
  const auto& [query, k, selector, is_filtered, params] = probe;
  SCOPED_TRACE(fmt::format("k {} selector {} filter {} nprobe {} refine {} i8 {} bound {}", k,
                           static_cast<int>(selector), is_filtered, params.nprobe,
                           params.refine_multiplier, params.i8_multiplier, params.bound_refine));
  // Declared outside the branch, so it lives until both probes are over even if Filter just refers
  // to it.
  const auto is_odd = [](const index::DocVersionId& id) { return id.log_position % 2 == 1; };
  std::optional<IvfProber::Filter> filter;
  std::function<bool(const index::DocVersionId&)> plain_filter;
  if (is_filtered) {
    filter.emplace(is_odd);
    plain_filter = is_odd;
  }
  const IvfProbeResult found =
      probe_memory(prober, index.leaves, index.records, query, k, selector, filter, params);
  const IvfProbeResult wanted = plain::probe(index, query, k, selector, plain_filter, params);
  EXPECT_EQ(found.leaves_probed, wanted.leaves_probed);
  EXPECT_EQ(found.candidates, wanted.candidates);
  EXPECT_EQ(found.i8_rescored, wanted.i8_rescored);
  // Vectors that can't be hits need not be read.
  EXPECT_LE(found.exact_rescored, wanted.exact_rescored);
  // Each hit carries an exact score, so there can't be fewer of these than hits.
  EXPECT_GE(found.exact_rescored, wanted.hits.size());
  EXPECT_TRUE(same_hits(found.hits, wanted.hits));
}

constexpr SimdLevel SIMD_LEVELS[] = {SimdLevel::Baseline, SimdLevel::Avx2, SimdLevel::Avx512};

// Runs a test for one shape at one SIMD level. seed_ stands before trace_, which needs it, as
// members are set up in the order they are declared. The trace and the limit are members so that
// both hold for the whole test.
class Reference : public testing::TestWithParam<std::tuple<NamedShape, SimdLevel>> {
 protected:
  Shape shape() const { return std::get<NamedShape>(GetParam()).shape; }

  const uint64_t seed_ = peladb::test_seed();
  const testing::ScopedTrace trace_{__FILE__, __LINE__,
                                    "KORVEL_TEST_SEED=" + std::to_string(seed_)};
  const SimdLimit limit_{std::get<SimdLevel>(GetParam())};
};

TEST_P(Reference, Scores) {
  // The lengths lie on and next to 8 and 64, where loops over whole registers or words begin to
  // leave a rest.
  for (const uint32_t dim : {1, 2, 7, 8, 63, 64, 65, 384}) {
    Source source(shape(), dim, seed_ + dim);
    const VectorSet records = source.records(source.below(40));
    std::vector<float> stored;
    for (size_t i = 0; i < records.size(); ++i) {
      stored.insert(stored.end(), records.values(i).begin(), records.values(i).end());
    }
    const std::vector<float> query = source.next();
    for (const VectorMetric metric : METRICS) {
      SCOPED_TRACE(fmt::format("dim {} {}", dim, metric_name(metric)));
      std::vector<double> expected;
      for (size_t i = 0; i < records.size(); ++i) {
        expected.push_back(plain::score(metric, query, records.values(i)));
        EXPECT_TRUE(same(score(metric, query, records.values(i)), expected.back()));
      }
      std::vector<double> scores(records.size());
      // Held against the scores of single vectors, to the last bit: a batch may not round
      // differently.
      score_all(metric, query, stored, scores);
      EXPECT_TRUE(same<double>(scores, expected));

      const std::span longer(query);
      // Lengths that differ: either side may be the shorter one, down to no values at all. For
      // dimension 1 both lengths are 0.
      for (const size_t length : {size_t{0}, dim / size_t{2}}) {
        const std::span shorter = longer.first(length);
        EXPECT_TRUE(same(score(metric, longer, shorter), plain::score(metric, longer, shorter)));
        EXPECT_TRUE(same(score(metric, shorter, longer), plain::score(metric, shorter, longer)));
      }
    }
  }
}

TEST_P(Reference, SearchesExactly) {
  for (const uint32_t dim : {1, 3, 16, 65, 384}) {
    Source source(shape(), dim, seed_ + dim);
    // Fewer records for longer vectors keep the work even: up to 2'438 of dimension 1, but 234 of
    // dimension 384.
    const VectorSet records = source.records(source.below(100'000 / (dim + 40)));
    for (const VectorMetric metric : METRICS) {
      const FlatVectorIndex index = FlatVectorIndex::create(records, metric).value();
      for (int search = 0; search < 3; ++search) {
        const std::vector<float> query = source.next();
        const auto k = source.one_of<uint64_t>({0, 1, 2, 10, 10, 100, NO_LIMIT});
        const auto selector = static_cast<ScopeSelector>(source.below(3));
        SCOPED_TRACE(fmt::format("{} records of dim {}, {}, selector {}, k {}", records.size(), dim,
                                 metric_name(metric), static_cast<int>(selector), k));
        EXPECT_TRUE(same_hits(index.search(query, k, selector).value(),
                              plain::search(records, metric, query, k, selector)));
      }
    }
  }
}

TEST_P(Reference, Trains) {
  for (const uint32_t dim : {1, 7, 32, 65}) {
    Source source(shape(), dim, seed_ + dim);
    // From 1 to 400 points, so never none; k and the sample size may still exceed their number.
    std::vector<float> points(dim * (1 + source.below(400)));
    for (size_t at = 0; at < points.size(); at += dim)
      source.fill(std::span(points).subspan(at, dim));
    const KmeansConfig config{.iterations = source.one_of<uint64_t>({0, 1, 15}),
                              .max_sample = source.one_of<uint64_t>({0, 1, 70, 65'536, NO_LIMIT})};
    const uint64_t k = source.one_of<uint64_t>({0, 1, 9, 40, NO_LIMIT});
    SCOPED_TRACE(fmt::format("{} points of dim {}, k {}, {} iterations, {} sampled",
                             points.size() / dim, dim, k, config.iterations, config.max_sample));

    const plain::Points expected = plain::train(plain::points_of(points, dim), k, seed_, config);
    std::vector<float> centroids;
    for (const auto& centroid : expected) {
      centroids.insert(centroids.end(), centroid.begin(), centroid.end());
    }
    ASSERT_TRUE(same_values(kmeans::train(points, dim, k, seed_, config), centroids));

    // Without centroids there is no nearest one to ask for.
    if (centroids.empty()) continue;
    std::vector<uint32_t> nearest(points.size() / dim);
    kmeans::assign_nearest(points, centroids, dim, nearest);
    for (size_t i = 0; i < nearest.size(); ++i) {
      const std::span point = std::span(points).subspan(i * dim, dim);
      // Compares numbers, not distances, so among equally near centroids both must pick the same
      // one.
      ASSERT_EQ(nearest[i], plain::nearest(expected, point)) << "point " << i;
    }

    const CentroidModel model{.dim = dim, .levels = {centroids}};
    for (const size_t most : {1, 8, 400}) {
      const std::vector<float> query = source.next();
      std::vector<uint32_t> leaves = plain::nearest_leaves(model, query);
      // The plain list isn't given a limit, so it is cut here. min keeps resize from growing it,
      // which would add leaf 0 over and over.
      leaves.resize(std::min(leaves.size(), most));
      ASSERT_EQ(model.nearest_leaves(query, most), leaves) << most;
    }
  }
}

// The queries run on all threads at once, as they do in a node.
TEST_P(Reference, BuildsAndProbes) {
  for (const uint32_t dim : {1, 7, 64, 65, 130}) {
    Source source(shape(), dim, seed_ + dim);
    const VectorSet records = source.records(source.below(600));
    const VectorMetric metric = METRICS[source.below(3)];
    const uint64_t nlist = source.one_of<uint64_t>({1, 5, 24});
    SCOPED_TRACE(fmt::format("{} records of dim {}, {}, nlist {}", records.size(), dim,
                             metric_name(metric), nlist));
    // The empty config has to equal what IvfIndex::build takes when it is given none, as below.
    plain::Index expected = plain::build(records, metric, nlist, seed_, {});
    const auto built = IvfIndex::build(records, metric, nlist, seed_);
    ASSERT_TRUE(built.has_value()) << built.error().message();
    expect_same_index(*built, expected);
    // A failed ASSERT in expect_same_index ends that function alone; without this line the test
    // would go on to probe.
    if (HasFatalFailure()) return;

    // This comes after the comparison, since it alters about one entry in 50 of the expected
    // index. Both kinds of probe read the altered leaves, so they still have to agree.
    for (IvfLeaf& leaf : expected.leaves) {
      for (size_t i = 0; i < leaf.size(); ++i) {  // factors that others may have stored
        RabitqFactors factors = leaf.rabitq.factors(i);
        if (source.below(50) == 0) factors.code_dot = source.one_of({0.0F, 1e-7F, 1.5F});
        leaf.rabitq.set_factors(i, factors);
      }
    }
    // All draws are made before the threads start: each one changes the source, and the values
    // would depend on which thread came first.
    std::vector<Probe> probes(60);
    for (Probe& probe : probes) {
      probe = {.query = source.next(),
               .k = source.one_of<uint64_t>({0, 1, 2, 10, 100, NO_LIMIT}),
               .selector = static_cast<ScopeSelector>(source.below(3)),
               .is_filtered = source.below(2) == 0,
               .params = {.nprobe = source.one_of<uint64_t>({0, 1, 3, 8, NO_LIMIT}),
                          .refine_multiplier = source.one_of<uint64_t>({0, 1, 3, 16, NO_LIMIT}),
                          .i8_multiplier = source.one_of<uint64_t>({0, 1, 5, 64, NO_LIMIT}),
                          .bound_refine = source.below(3) == 0}};
      // Without records the first condition ends the check before below(0) could divide by 0.
      // Otherwise about one query in three is replaced by a stored vector, which then meets its
      // exact copy.
      if (!records.size() || source.below(3) != 0) continue;
      std::ranges::copy(records.values(source.below(records.size())), probe.query.begin());
    }
    const IvfProber prober(expected.model);
    base::parallel_for(probes.size(), [&](size_t i) {
      // Traces belong to the thread that sets them, so each probe names itself.
      SCOPED_TRACE(fmt::format("probe {}", i));
      expect_same_result(prober, expected, probes[i]);
    });
  }
}

INSTANTIATE_TEST_SUITE_P(Shapes, Reference,
                         testing::Combine(testing::ValuesIn(SHAPES),
                                          testing::ValuesIn(SIMD_LEVELS)),
                         [](const auto& instance) {
                           // googletest needs a distinct name for each instance; shape and level
                           // together are unique.
                           return fmt::format("{}Simd{}", std::get<0>(instance.param).name,
                                              static_cast<int>(std::get<1>(instance.param)));
                         });

TEST(RotationReference, EveryMachineMakesTheSame) {
  // With the lowest bit cleared, adding 1 for odd dimensions changes that bit alone: 6 becomes 7,
  // while 7 would carry over to 8.
  const uint64_t seed = peladb::test_seed() & ~uint64_t{1};
  SCOPED_TRACE("KORVEL_TEST_SEED=" + std::to_string(seed));
  for (const uint32_t dim : {1, 2, 7, 63, 64, 65, 200}) {
    SCOPED_TRACE(fmt::format("dim {}", dim));
    const plain::Points expected = plain::rotation(dim, seed);
    for (const SimdLevel level : SIMD_LEVELS) {
      // The limit must be in place before the rotation is made, and it ends with the loop's body,
      // before the next level.
      const SimdLimit limit(level);
      const Rotation rotation(dim, seed + dim % 2);  // the lowest bit makes no difference
      for (size_t row = 0; row < dim; ++row) {
        for (size_t column = 0; column < dim; ++column) {
          ASSERT_TRUE(same(rotation.at(row, column), expected[row][column]))
              << row << " " << column;
        }
      }
    }
    // One matrix serves all levels below, so a difference between them comes from apply and not
    // from how the matrix was made.
    const Rotation rotation(dim, seed);
    for (const Shape shape : {Shape::Scattered, Shape::SignedZeros, Shape::SquaresOverflow}) {
      Source source(shape, dim, seed);
      std::vector<float> vectors(dim * source.below(20));
      std::vector<float> wanted;
      for (size_t at = 0; at < vectors.size(); at += dim) {
        const std::span values = std::span(vectors).subspan(at, dim);
        source.fill(values);
        std::ranges::copy(plain::rotate(expected, values), std::back_inserter(wanted));
      }
      for (const SimdLevel level : SIMD_LEVELS) {
        const SimdLimit limit(level);
        std::vector<float> rotated(vectors.size());
        rotation.apply(vectors, rotated);
        EXPECT_TRUE(same_values(rotated, wanted));
      }
    }
  }
}

// Large enough that all threads take part, and that most vectors are ruled out early.
TEST(IndexReference, SizeAndOrderMakeNoDifference) {
  constexpr uint32_t DIM = 48;
  const uint64_t seed = peladb::test_seed();
  SCOPED_TRACE("KORVEL_TEST_SEED=" + std::to_string(seed));
  Source source(Shape::Clustered, DIM, seed);
  std::vector<uint32_t> order(5'000);
  std::iota(order.begin(), order.end(), 0);
  VectorSet records(DIM);
  // Each record has its own number as position, so no two keys are equal and the shuffled set
  // holds the same records.
  for (const uint32_t number : order) source.fill(records.append({{1, number}, std::nullopt}));
  std::ranges::shuffle(order, std::mt19937_64(seed));
  VectorSet shuffled(DIM);
  for (const uint32_t number : order) {
    std::ranges::copy(records.values(number), shuffled.append(records.key(number)).begin());
  }
  // A sample of 2'000 out of 5'000 makes training choose, and the choice must not depend on the
  // order of arrival.
  const KmeansConfig config{.iterations = 4, .max_sample = 2'000};
  const plain::Index expected = plain::build(records, VectorMetric::Dot, 71, seed, config);
  expect_same_index(IvfIndex::build(records, VectorMetric::Dot, 71, seed, config).value(),
                    expected);
  // Held against the index of the unshuffled records: centroids, leaves and the order of the
  // stored records must all come out alike.
  expect_same_index(IvfIndex::build(shuffled, VectorMetric::Dot, 71, seed, config).value(),
                    expected);

  const IvfProber prober(expected.model);
  // Numbers that recur get a new query each time; 71 is the nlist the index was built with.
  for (const uint64_t leaves : {1, 8, 8, 30, 30, 71}) {
    expect_same_result(prober, expected,
                       {.query = source.next(), .params = {.nprobe = leaves, .i8_multiplier = 30}});
  }
}

}  // namespace
}  // namespace korvel::vector
