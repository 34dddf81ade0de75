// A query over the unsealed tail of a namespace, k 10, ids and scores alone: "still" while nobody
// writes, "written" as the first one after a write of one text, which indexes what is new, and
// "written_pattern" the same with a pattern, which takes the dictionary. The number is that of the
// texts in the tail.
#include <string>
#include <utility>
#include <vector>

#include <benchmark/benchmark.h>

#include "base/testing/temp_dir.h"
#include "index/testing/natural_text.h"
#include "server/query/local_run.h"
#include "server/query/prober_cache.h"
#include "server/query/result_cache.h"
#include "server/view/namespace_view.h"
#include "server/view/units.h"
#include "storage/database/storage_db.h"

namespace korvel::server {
namespace {

constexpr size_t TEXT_BYTES = 430;

void run(benchmark::State& state, const QueryParams& params, bool writes) {
  const base::TempDir directory;
  const auto db = storage::StorageDb::open({.directory = directory.path()}).value();
  Units units(*db, vector::VectorMetric::Cosine);
  ProberCache probers(0);
  const ResultCache results(0);
  const base::Limits limits;
  const RunContext node{units, probers, limits, 8, *db, results};

  uint64_t written = static_cast<uint64_t>(state.range(0));
  NamespaceView view{.name = "docs"};
  view.tail = Tail().followed_by(index::natural_documents(0, written, TEXT_BYTES));
  const auto ask = [&] {
    return run::stream_query(node, view, params, [](auto) { return true; }).value();
  };
  ask();
  for (auto _ : state) {
    if (writes) {
      state.PauseTiming();
      std::vector<TailDoc> added = index::natural_documents(written++, 1, TEXT_BYTES);
      state.ResumeTiming();
      view.tail = view.tail.followed_by(std::move(added));
    }
    benchmark::DoNotOptimize(ask());
  }
}

const QueryParams WORDS{.query = "water stone light", .lucene = true, .k = 10};
const QueryParams PATTERN{.query = "[word=\"st.*\"]", .k = 10};

void still(benchmark::State& state) { run(state, WORDS, false); }
void written(benchmark::State& state) { run(state, WORDS, true); }
void written_pattern(benchmark::State& state) { run(state, PATTERN, true); }

BENCHMARK(still)->Arg(240)->Arg(16'000)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(written)->Arg(240)->Arg(16'000)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(written_pattern)->Arg(240)->Arg(16'000)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace korvel::server
