// Building and searching the vector index, with the share of the ten nearest vectors that a search
// finds beside its rate. `sample_vectors.h` tells what the vectors are like.
#include <algorithm>
#include <atomic>
#include <cstdint>
#include <iterator>
#include <map>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include <benchmark/benchmark.h>

#include "base/fork_join.h"
#include "vector/ivf/ivf_index.h"
#include "vector/ivf/ivf_probe.h"
#include "vector/space/flat_index.h"
#include "vector/testing/memory_probe.h"
#include "vector/testing/sample_vectors.h"

namespace korvel::vector {
namespace {

// Times index building, exact search and probing search over shared sample vectors. The queries
// and the index are made once, on first use, and kept in function statics, so later users only
// read them. For each metric one Searched runs the queries both exactly and by probing and stores
// the share of hits that agree; the search benchmark looks this share up as a counter and spends
// its timed loop on searches alone.
constexpr uint32_t DIM = 384;
constexpr uint64_t VECTORS = 200'000;
constexpr uint64_t QUERIES = 500;
constexpr uint64_t K = 10;
constexpr int64_t LEAVES[] = {4, 8, 16, 64};

const std::vector<std::vector<float>>& queries() {
  static const std::vector<std::vector<float>> made = [] {
    const SampleVectors vectors(DIM);
    std::vector<std::vector<float>> queries;
    // The queries take the numbers from 200'000 to 200'499, following the count of vectors that
    // the index is built from.
    for (uint64_t i = 0; i < QUERIES; ++i) queries.push_back(vectors.vector(VECTORS + i));
    return queries;
  }();
  return made;
}

const IvfIndex& sample_index() {
  // A function static is initialized once even when several threads arrive together: the others
  // wait until the index is built.
  static const IvfIndex index = IvfIndex::build(SampleVectors(DIM).records(VECTORS),
                                                VectorMetric::Cosine, leaf_count_for(VECTORS, 0), 1)
                                    .value();
  return index;
}

using Hits = std::vector<VectorCandidate>;

// The sample index as searches by one metric see it: its partition and codes don't depend on it.
struct Searched {
  explicit Searched(VectorMetric metric)
      : prober([&] {
          // Only this copy of the model gets the other metric. The shared index stays as it was
          // built, with cosine, for the next Searched.
          CentroidModel model = sample_index().model();
          model.metric = metric;
          return model;
        }()) {
    for (const bool is_filtered : {false, true}) {
      // The exact results depend on the metric and the filter but not on the number of leaves, so
      // one pass over the queries serves all the entries of LEAVES.
      const FlatVectorIndex exact = exact_index(sample_index().records(), metric, is_filtered);
      std::vector<Hits> nearest;
      for (const std::vector<float>& query : queries()) {
        nearest.push_back(exact.search(query, K, ScopeSelector::Any).value());
      }
      for (const int64_t leaves : LEAVES) {
        // This already searches through `prober`, which works because members are initialized
        // before the constructor's body runs.
        recalls[{leaves, is_filtered}] = recall(leaves, is_filtered, nearest);
      }
    }
  }

  Hits search(const std::vector<float>& query, int64_t leaves, bool is_filtered) const {
    std::optional<IvfProber::Filter> filter;
    if (is_filtered) filter.emplace(one_in_ten);
    return probe_memory(prober, sample_index().leaves(), sample_index().records(), query, K,
                        ScopeSelector::Any, filter, {.nprobe = static_cast<uint64_t>(leaves)})
        .hits;
  }

  double recall(int64_t leaves, bool is_filtered, const std::vector<Hits>& nearest) const {
    // The queries run in parallel and add to one sum, hence the atomic.
    std::atomic<int64_t> found = 0;
    base::parallel_for(QUERIES, [&](size_t i) {
      for (const VectorCandidate& hit : search(queries()[i], leaves, is_filtered)) {
        found += std::ranges::count(nearest[i], hit);
      }
    });
    // The divisor is 10 * 500 = 5000, so 4500 hits found give 0.9. A query with fewer than ten
    // exact neighbours still counts as ten.
    return static_cast<double>(found) / (K * QUERIES);
  }

  IvfProber prober;
  std::map<std::pair<int64_t, bool>, double> recalls;  // by the number of leaves, and if filtered
};

const Searched& searched(VectorMetric metric) {
  static std::mutex mutex;
  static std::map<VectorMetric, Searched> all;
  // The lock is held while a Searched is built, so threads that ask for the same metric wait for
  // it instead of building their own. The reference outlives the lock because a map never moves
  // its entries when others are added.
  const std::lock_guard lock(mutex);
  return all.try_emplace(metric, metric).first->second;
}

// On all cores.
void build(benchmark::State& state) {
  const auto vectors = static_cast<uint64_t>(state.range(0));
  const VectorSet records = SampleVectors(static_cast<uint32_t>(state.range(1))).records(vectors);
  for (auto _ : state) {
    state.PauseTiming();
    // Building consumes its vectors, so each iteration needs a fresh copy, made while the clock
    // stands still.
    VectorSet copy = records;
    state.ResumeTiming();
    benchmark::DoNotOptimize(
        IvfIndex::build(std::move(copy), VectorMetric::Cosine, leaf_count_for(vectors, 0), 1));
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(build)
    ->ArgNames({"vectors", "dim"})
    ->Args({4'096, 768})
    ->Args({VECTORS, DIM})
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

// On all cores, one search after the other.
void search_exactly(benchmark::State& state) {
  const FlatVectorIndex index =
      FlatVectorIndex::create(sample_index().records(), static_cast<VectorMetric>(state.range(0)))
          .value();
  size_t next = 0;
  for (auto _ : state) {
    benchmark::DoNotOptimize(index.search(queries()[next++ % QUERIES], K, ScopeSelector::Any));
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(search_exactly)
    ->ArgName("metric")
    ->DenseRange(0, 2)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

// Each thread searches on its own. A filter admits one document in ten.
void search(benchmark::State& state) {
  // The first call for a metric computes all its recalls, which takes long, so it has to stay
  // ahead of the timed loop.
  const Searched& index = searched(static_cast<VectorMetric>(state.range(0)));
  const bool is_filtered = state.range(1) != 0;
  const int64_t leaves = state.range(2);
  // The library adds up the counters of all threads, so only one may set it: with 8 threads a
  // recall of 0.9 would otherwise show as 7.2.
  if (state.thread_index() == 0) {
    state.counters["recall"] = index.recalls.at({leaves, is_filtered});
  }
  // Threads start 37 queries apart, thread 7 at query 259, so that they don't all search for the
  // same vector at once.
  auto next = static_cast<size_t>(state.thread_index()) * 37;
  for (auto _ : state) {
    benchmark::DoNotOptimize(index.search(queries()[next++ % QUERIES], leaves, is_filtered));
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(search)
    ->ArgNames({"metric", "filtered", "leaves"})
    ->ArgsProduct({{0, 1, 2}, {0, 1}, {std::begin(LEAVES), std::end(LEAVES)}})
    ->Threads(1)
    ->Threads(8)
    ->UseRealTime()
    ->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace korvel::vector
