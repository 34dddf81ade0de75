#include "server/query/prober_cache.h"

#include <atomic>
#include <latch>
#include <thread>

#include <gtest/gtest.h>

#include "vector/ivf/ivf_leaf.h"
#include "vector/space/flat_index.h"

namespace korvel::server {
namespace {

constexpr uint64_t MIB = 1 << 20;

// Of a little more than one MiB.
VectorSearcher large_searcher() {
  vector::VectorSet records(MIB / sizeof(float));
  records.append(vector::VectorKey{});
  return {.exact = std::make_shared<vector::FlatVectorIndex>(
              *vector::FlatVectorIndex::create(std::move(records), vector::VectorMetric::Cosine))};
}

bool had_to_load(ProberCache& cache, uint8_t generation) {
  bool loaded = false;
  EXPECT_TRUE(cache.searcher({{generation}}, [&]() -> Result<VectorSearcher> {
    loaded = true;
    return large_searcher();
  }));
  return loaded;
}

TEST(ProberCache, EvictsTheGenerationUsedLeastRecently) {
  ProberCache cache(5 * MIB / 2);
  EXPECT_TRUE(had_to_load(cache, 'A'));
  EXPECT_TRUE(had_to_load(cache, 'B'));
  EXPECT_FALSE(had_to_load(cache, 'A'));
  EXPECT_TRUE(had_to_load(cache, 'C'));
  EXPECT_LE(*cache.total_bytes(), 5 * MIB / 2);
  EXPECT_FALSE(had_to_load(cache, 'A'));
  EXPECT_TRUE(had_to_load(cache, 'B'));
}

TEST(ProberCache, AGenerationLargerThanTheBudgetOutlastsItsLeaves) {
  ProberCache cache(MIB / 2);
  EXPECT_TRUE(had_to_load(cache, 'A'));
  int leaves_loaded = 0;
  for (const uint32_t leaf : {1, 2, 2, 1}) {
    EXPECT_TRUE(cache.leaf({{'A'}}, leaf, [&]() -> Result<ProberCache::Leaf> {
      ++leaves_loaded;
      return std::make_shared<const vector::IvfLeaf>(8);
    }));
  }
  EXPECT_EQ(leaves_loaded, 3);
  EXPECT_FALSE(had_to_load(cache, 'A'));
}

TEST(ProberCache, BuildsOnceForManyAndForgetsFailures) {
  ProberCache cache(64 * MIB);
  EXPECT_FALSE(cache.searcher(
      {{'A'}}, []() -> Result<VectorSearcher> { return internal_failure("unreadable"); }));

  constexpr int CALLERS = 8;
  std::latch ready(CALLERS);
  std::atomic<int> loads = 0;
  {
    std::vector<std::jthread> callers;
    for (int i = 0; i < CALLERS; ++i) {
      callers.emplace_back([&] {
        ready.arrive_and_wait();
        loads += had_to_load(cache, 'A');
      });
    }
  }
  EXPECT_EQ(loads, 1);
}

}  // namespace
}  // namespace korvel::server
