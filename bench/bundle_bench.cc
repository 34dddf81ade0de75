// The bundle of 16,384 texts of 550 bytes with their impacts: built, served and installed. Bytes
// are those of the bundle; "peak" is memory in multiples of it, the bundle itself included where it
// is held. CPU time is that of all threads.
#include <benchmark/benchmark.h>

#include "index/testing/natural_text.h"
#include "segment_setup.h"
#include "storage/bundle/bundle_install.h"
#include "storage/bundle/bundle_publish.h"
#include "storage/seal/segment_seal.h"
#include "storage/testing/memory_tier.h"

namespace korvel::storage {
namespace {

constexpr size_t TEXTS = 16'384;
constexpr int ROUNDS = 5;

// The members are built in this order, each from the one before: the store, a segment in it, the
// bundle of that segment. Reordering them would read a member before it exists. Each benchmark
// makes its own Origin before its timed loop.
struct Origin {
  NodeStore store;
  SegmentRecord record =
      store_segment(*store.db, "docs", 1, build_index(index::natural_documents(0, TEXTS))).value();
  cas::ServedBundle bundle = cas::serve_bundle(*store.db, record).value();

  double bundle_bytes() const { return static_cast<double>(bundle.bytes.size()); }
};

void count_bytes(benchmark::State& state, const Origin& origin) {
  state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(origin.bundle.bytes.size()));
  state.counters["bundle_MB"] = origin.bundle_bytes() / 1e6;
}

void build_bundle(benchmark::State& state) {
  const Origin origin;
  for (auto _ : state) {
    // A new tier each round, so that no round finds what an earlier one has put.
    MemoryTier bucket;
    bucket.discards = true;
    benchmark::DoNotOptimize(cas::encode_bundle(bucket, *origin.store.db, origin.record).value());
  }
  count_bytes(state, origin);
}

void serve_bundle(benchmark::State& state) {
  const Origin origin;
  // Starts after the Origin is built, so the bundle held there is not in the figure, while the one
  // served in the loop is.
  const PeakMemory peak;
  for (auto _ : state) {
    benchmark::DoNotOptimize(cas::serve_bundle(*origin.store.db, origin.record).value());
  }
  state.counters["peak"] = peak.bytes() / origin.bundle_bytes();
  count_bytes(state, origin);
}

void install_bundle(benchmark::State& state) {
  const Origin origin;
  const bool text_elided = state.range(0) != 0;
  double peak_bytes = 0;
  for (auto _ : state) {
    // Every round installs into an empty store. Opening and closing it happen with the timer
    // paused.
    state.PauseTiming();
    auto empty = std::make_unique<NodeStore>();
    // Begins once the empty store is open, so that only the memory of the install counts.
    const PeakMemory peak;
    state.ResumeTiming();
    benchmark::DoNotOptimize(cas::hydrate_bundle(*empty->db, origin.record, origin.bundle.digest,
                                                 origin.bundle.bytes, {}, text_elided)
                                 .value());
    state.PauseTiming();
    // The figure is that of the worst round.
    peak_bytes = std::max(peak_bytes, peak.bytes());
    empty.reset();
    state.ResumeTiming();
  }
  // The 1 stands for the bundle in origin, which is held throughout but was allocated before the
  // measurement began. With a bundle of 40 MB and a peak of 20 MB the result is 1.5.
  state.counters["peak"] = 1 + peak_bytes / origin.bundle_bytes();
  count_bytes(state, origin);
}

// Wall time is what the rates are computed from; the CPU time of the process is reported beside
// it.
void in_rounds(benchmark::internal::Benchmark* run) {
  run->Iterations(ROUNDS)->Unit(benchmark::kMillisecond)->UseRealTime()->MeasureProcessCPUTime();
}

BENCHMARK(build_bundle)->Apply(in_rounds);
BENCHMARK(serve_bundle)->Apply(in_rounds);
BENCHMARK(install_bundle)->ArgName("text_elided")->Arg(0)->Arg(1)->Apply(in_rounds);

}  // namespace
}  // namespace korvel::storage
