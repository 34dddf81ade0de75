// Guards the quality of searches: how many of the ten nearest vectors a probe of few leaves finds.
#include <algorithm>
#include <cstdint>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include <gtest/gtest.h>

#include "vector/ivf/ivf_index.h"
#include "vector/ivf/ivf_probe.h"
#include "vector/space/flat_index.h"
#include "vector/testing/memory_probe.h"
#include "vector/testing/sample_vectors.h"

namespace korvel::vector {
namespace {

constexpr uint32_t DIM = 64;
constexpr uint64_t VECTORS = 8'000;
constexpr uint64_t QUERIES = 100;
constexpr uint64_t K = 10;

// Builds the index once and probes it under each metric, with and without a filter, counting the
// hits that an exact search of the same records also returns.
TEST(Recall, StaysAboveItsFloors) {
  const SampleVectors vectors(DIM);
  const IvfIndex index =
      IvfIndex::build(vectors.records(VECTORS), VectorMetric::Cosine, leaf_count_for(VECTORS, 0), 7)
          .value();
  const VectorSet& records = index.records();
  for (const auto metric : {VectorMetric::Cosine, VectorMetric::Dot, VectorMetric::Euclidean}) {
    CentroidModel model = index.model();  // partition and codes don't depend on the metric
    model.metric = metric;
    // The prober takes over a changed copy of the model, so the index keeps its own metric for the
    // next round.
    const IvfProber prober(std::move(model));
    for (const bool is_filtered : {false, true}) {
      const FlatVectorIndex exact = exact_index(records, metric, is_filtered);
      std::optional<IvfProber::Filter> filter;
      if (is_filtered) filter.emplace(one_in_ten);

      // Starts empty for each metric and filter setting, so each of the six combinations must
      // reach the floors by itself and can't be carried by a better one.
      std::map<uint64_t, int64_t> found;  // by the number of leaves
      for (uint64_t i = 0; i < QUERIES; ++i) {
        const std::vector<float> query = vectors.vector(VECTORS + i);
        const auto nearest = exact.search(query, K, ScopeSelector::Any).value();
        for (const uint64_t leaves : {4, 16, 90}) {
          const IvfProbeResult result =
              probe_memory(prober, index.leaves(), records, query, K, ScopeSelector::Any, filter,
                           {.nprobe = leaves});
          for (const VectorCandidate& hit : result.hits) {
            // Whole candidates are compared, so a hit counts only if all that their equality
            // covers agrees with the exact result.
            found[leaves] += std::ranges::count(nearest, hit);
          }
        }
      }
      SCOPED_TRACE(testing::Message() << metric_name(metric) << (is_filtered ? ", filtered" : ""));
      // Counts are totals over 100 queries with ten places each: 430 of 1000 means 4.3 of the ten
      // nearest on average. A missed floor doesn't keep the other ones from being checked.
      EXPECT_GE(found[4], 430) << "of " << K * QUERIES;
      EXPECT_GE(found[16], 800) << "of " << K * QUERIES;
      EXPECT_GE(found[90], 990) << "of " << K * QUERIES;
    }
  }
}

}  // namespace
}  // namespace korvel::vector
