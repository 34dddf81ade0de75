/*
 * Checks the cache from outside, by whether a lookup had to call its loader. The helpers pass a
 * loader that notes its run, and also expect that the lookup succeeds. Most tests use a budget of
 * 1.5 MiB, which has room for five probers, or for one exact index and one prober, but not for an
 * exact index beside four probers.
 */
#include "server/query/prober_cache.h"

#include <atomic>
#include <latch>
#include <thread>

#include <gtest/gtest.h>

#include "base/testing/manual_clock.h"
#include "vector/ivf/ivf_leaf.h"
#include "vector/ivf/ivf_probe.h"
#include "vector/space/flat_index.h"

namespace korvel::server {
namespace {

constexpr uint64_t MIB = 1 << 20;

// Of a little more than one MiB.
VectorSearcher exact_searcher() {
  // A single vector of 262144 floats, at four bytes each, is the MiB; its key and the cache's
  // charge for an entry come on top.
  vector::VectorSet records(MIB / sizeof(float));
  records.append(vector::VectorKey{});
  return {.exact = std::make_shared<vector::FlatVectorIndex>(
              *vector::FlatVectorIndex::create(std::move(records), vector::VectorMetric::Cosine))};
}

// Of a little more than a quarter of a MiB.
VectorSearcher prober() {
  constexpr uint32_t DIMENSION = 256;
  return {.prober = std::make_shared<vector::IvfProber>(
              vector::CentroidModel{.dim = DIMENSION,
                                    .metric = vector::VectorMetric::Cosine,
                                    .seed = 1,
                                    .levels = {std::vector<float>(DIMENSION, 1)}})};
}

bool had_to_load(ProberCache& cache, uint8_t generation,
                 const VectorSearcher& loaded = exact_searcher()) {
  bool had_to = false;
  EXPECT_TRUE(cache.searcher({{generation}}, [&]() -> Result<VectorSearcher> {
    had_to = true;
    return loaded;
  }));
  return had_to;
}

bool had_to_load_leaf(ProberCache& cache, uint8_t generation, uint32_t leaf) {
  bool had_to = false;
  EXPECT_TRUE(cache.leaf({{generation}}, leaf, [&]() -> Result<ProberCache::Leaf> {
    had_to = true;
    return std::make_shared<const vector::IvfLeaf>(8);
  }));
  return had_to;
}

TEST(ProberCache, LeavesAndExactIndexesMakeRoomForProbers) {
  ProberCache cache(3 * MIB / 2);
  EXPECT_TRUE(had_to_load(cache, 'A'));
  EXPECT_TRUE(had_to_load_leaf(cache, 'B', 7));
  const VectorSearcher loaded = prober();
  for (const uint8_t generation : {1, 2, 3, 4}) EXPECT_TRUE(had_to_load(cache, generation, loaded));
  // Each round presses on the cache with two exact indexes, which can't both fit, and a leaf it
  // hasn't seen in this loop. Whether those are hits doesn't matter, only that no prober is loaded
  // again.
  for (int round = 0; round < 100; ++round) {
    had_to_load(cache, 'A');
    had_to_load(cache, 'C');
    had_to_load_leaf(cache, 'B', static_cast<uint32_t>(round));
    for (const uint8_t generation : {1, 2, 3, 4})
      EXPECT_FALSE(had_to_load(cache, generation, loaded));
  }
}

TEST(ProberCache, ProbersThatNobodyUsesMakeRoomForOthers) {
  base::ManualClock clock;
  ProberCache cache(3 * MIB / 2, clock);
  const VectorSearcher loaded = prober();
  const auto loads_of = [&](std::initializer_list<uint8_t> generations) {
    int loads = 0;
    for (const uint8_t generation : generations) loads += had_to_load(cache, generation, loaded);
    return loads;
  };
  EXPECT_EQ(loads_of({1, 2, 3, 4}), 4);
  // The first look finds that all have been used.
  for (uint32_t look = 0; look < 2; ++look) {
    clock.advance(ProberCache::IDLE_TIME);
    // A new leaf number each time, since only a miss gets as far as the check for idle entries.
    had_to_load_leaf(cache, 'B', look);
    // Marks these three as used before the next look. Generation 1 isn't touched after its first
    // load, so the second look finds it alone unused.
    EXPECT_EQ(loads_of({2, 3, 4}), 0);
  }
  EXPECT_EQ(cache.total_bytes() / (MIB / 4), 4) << "dropped without need";
  // Three probers leave less than 0.75 MiB, too little for this index, so it is loaded again and
  // again and keeps asking for room. Only generation 1 may give way.
  for (int time = 0; time < 20; ++time) had_to_load(cache, 'A');
  EXPECT_EQ(loads_of({2, 3, 4}), 0);
  EXPECT_EQ(loads_of({1}), 1);
}

TEST(ProberCache, ServesWhatItHoldsOfMoreProbersThanFit) {
  ProberCache cache(3 * MIB / 2);
  const VectorSearcher loaded = prober();
  int loads = 0;
  for (int round = 0; round < 100; ++round) {
    for (uint8_t generation = 0; generation < 10; ++generation)
      loads += had_to_load(cache, generation, loaded);
  }
  // Ten probers take turns where five fit. Evicting the least recently used would miss all 1000
  // lookups; here more than 300 must be hits.
  EXPECT_LT(loads, 700);
  EXPECT_LE(cache.total_bytes(), 3 * MIB / 2);
}

TEST(ProberCache, BuildsOnceForManyAndForgetsFailures) {
  ProberCache cache(64 * MIB);
  // The same generation is asked for again below, where exactly one load shows that this failure
  // was not kept.
  EXPECT_FALSE(cache.searcher(
      {{'A'}}, []() -> Result<VectorSearcher> { return internal_failure("unreadable"); }));

  constexpr int CALLERS = 8;
  std::latch ready(CALLERS);
  std::atomic<int> loads = 0;
  {
    // The threads are joined at the end of this block, so the count is final when it is compared.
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
