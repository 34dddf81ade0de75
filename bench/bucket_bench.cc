// A node's state on a directory bucket, with the argument's milliseconds added to every request:
// writes, seals, a takeover, a start from an empty directory, and a merge. KORVEL_BENCH_TEXTS gives
// the last two another number of texts than 327,680, which make about 1 GB of bundles.
#include <atomic>
#include <thread>

#include <benchmark/benchmark.h>

#include "base/env_text.h"
#include "base/number_text.h"
#include "base/testing/manual_clock.h"
#include "index/testing/natural_text.h"
#include "objstore/forwarding_store.h"
#include "segment_setup.h"
#include "server/bucket/bucket_url.h"
#include "server/common/server_metrics.h"
#include "server/jobs/merge_sweep.h"
#include "server/testing/engine_fixture.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;

constexpr size_t BATCH_TEXTS = 512;
// 32 batches of BATCH_TEXTS.
constexpr size_t SEGMENT_TEXTS = 16'384;

// Each request overridden here pays the delay and is counted, then goes on unchanged to the store
// behind it.
class DistantStore final : public objstore::ForwardingStore {
 public:
  using ForwardingStore::ForwardingStore;

  objstore::Result<std::string> put(std::string_view key, std::string_view bytes,
                                    const objstore::PutCondition& condition) override {
    travel();
    return ForwardingStore::put(key, bytes, condition);
  }
  objstore::Result<std::string> get(std::string_view key) override {
    travel();
    return ForwardingStore::get(key);
  }
  objstore::Result<objstore::VersionedObject> get_with_version(std::string_view key) override {
    travel();
    return ForwardingStore::get_with_version(key);
  }
  objstore::Result<std::string> get_range(std::string_view key, uint64_t offset,
                                          uint64_t length) override {
    travel();
    return ForwardingStore::get_range(key, offset, length);
  }
  objstore::Status remove(std::string_view key) override {
    travel();
    return ForwardingStore::remove(key);
  }
  objstore::Result<std::vector<objstore::ListedObject>> list(std::string_view prefix) override {
    travel();
    return ForwardingStore::list(prefix);
  }

  // Zero until Site::begin() sets it, so that filling a new site is not slowed.
  std::chrono::milliseconds delay{0};
  // Atomic, since an engine may send requests from several threads.
  std::atomic<uint64_t> requests = 0;

 private:
  // Counts before it sleeps, so failed requests count too. The sleep is on the calling thread:
  // requests sent one after another add up their delays, while parallel ones share the wait.
  void travel() {
    ++requests;
    std::this_thread::sleep_for(delay);
  }
};

// Its clock stands still, so that no lease is renewed within what is measured.
struct Site {
  // Without a mode the node has no bucket.
  explicit Site(std::optional<CommitMode> mode)
      : writer(mode ? options("writer") : EngineOptions{.seal_threshold = SEGMENT_TEXTS},
               {clock, store}) {
    writer.create("docs", mode);
  }

  // The holder tells apart the nodes that share one bucket, so each engine on a site needs its
  // own. A merge result within merge_target_docs, 1,048,576, stays below merge_bp_min_docs, which
  // is twice that.
  static EngineOptions options(std::string holder) {
    return {.bucket = CasOptions{.holder = std::move(holder)},
            .seal_threshold = SEGMENT_TEXTS,
            .merge_target_docs = 1 << 20,
            .merge_bp_min_docs = 1 << 21,
            .replication_factor = 0};
  }

  // The ids go on from the last batch: two calls for 512 texts give doc-0 to doc-511, then doc-512
  // to doc-1023. written advances when a batch is built, not when it is stored, so a batch that is
  // dropped leaves a gap.
  WriteRequest next_batch(size_t texts) {
    WriteRequest request{.namespace_name = "docs"};
    for (; request.documents.size() < texts; ++written)
      request.documents.push_back({"doc-" + std::to_string(written), index::natural_text(written)});
    return request;
  }

  // Writes whole batches until at least this many texts exist, and does nothing if they already
  // do. large_site() relies on that when it is called again.
  void fill(size_t texts) {
    while (written < texts) must(writer->write(next_batch(BATCH_TEXTS)));
  }

  // What follows is measured.
  void begin(const benchmark::State& state) {
    // Needs a benchmark with an argument, the delay in milliseconds. Call it after all setup,
    // whose requests would otherwise be slowed and counted.
    store->delay = std::chrono::milliseconds(state.range(0));
    store->requests = 0;
  }

  // The order of the members matters: the store opens the path of the directory, and the writer is
  // given the clock and the store. Destruction runs the other way, so the engine goes first and
  // the directory last.
  base::TempDir directory;
  base::ManualClock clock;
  // Shared, so that a second engine can be started on the same bucket.
  std::shared_ptr<DistantStore> store =
      std::make_shared<DistantStore>(must(open_bucket("file://" + directory.path())));
  TestEngine writer;
  size_t written = 0;
};

// kAvgIterations divides by the iterations: 240 requests over 24 of them show as 10.
void report_requests(benchmark::State& state, const Site& site) {
  state.counters["requests"] =
      benchmark::Counter(site.store->requests, benchmark::Counter::kAvgIterations);
}

// One iteration, because each of these runs uses up the state it starts from: a sealed tail, for
// one, cannot be sealed again.
void once_near_and_far(benchmark::internal::Benchmark* run) {
  run->Arg(0)->Arg(20)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();
}

// Too few for a seal.
void write_batch(benchmark::State& state, std::optional<CommitMode> mode) {
  Site site(mode);
  // Built before the clock runs. Every iteration writes this same request, so the ids repeat after
  // the first.
  const WriteRequest batch = site.next_batch(BATCH_TEXTS);
  site.begin(state);
  for (auto _ : state) must(site.writer->write(batch));
  state.SetItemsProcessed(state.iterations() * BATCH_TEXTS);
  report_requests(state, site);
}
// The iterations are fixed at 24 because 24 x 512 = 12,288 texts stay under the seal threshold of
// 16,384; a number chosen by the library could cross it. Without a bucket the delay has nothing to
// act on, hence only the argument 0.
BENCHMARK_CAPTURE(write_batch, no_bucket, std::nullopt)->Arg(0)->Iterations(24)->UseRealTime();
BENCHMARK_CAPTURE(write_batch, memory, CommitMode::Memory)
    ->Arg(0)
    ->Arg(20)
    ->Iterations(24)
    ->UseRealTime();
BENCHMARK_CAPTURE(write_batch, s3, CommitMode::S3)->Arg(0)->Arg(20)->Iterations(24)->UseRealTime();

void seal(benchmark::State& state) {
  Site site(CommitMode::S3);
  // 31 batches, 15,872 texts: one batch short of the threshold, so that the seal in the loop is
  // the one that does the work.
  site.fill(SEGMENT_TEXTS - BATCH_TEXTS);
  site.begin(state);
  for (auto _ : state) must(site.writer->seal("docs"));
  state.SetItemsProcessed(site.written);
  report_requests(state, site);
}
BENCHMARK(seal)->Apply(once_near_and_far);

// From the start of another node until it has written, the lease having run out.
void take_over_1000_log_objects(benchmark::State& state) {
  // 1,000 writes of ten texts each. The 10,000 texts stay below the seal threshold of 16,384.
  Site site(CommitMode::S3);
  while (site.written < 10'000) must(site.writer->write(site.next_batch(10)));
  // The clock moves only by hand, so the lease has to be made to run out here, before the
  // successor starts.
  site.clock.advance(1min);
  site.begin(state);
  // The engine is a temporary, so its start, its first write and its shutdown are all timed.
  for (auto _ : state)
    TestEngine(Site::options("successor"), {site.clock, site.store}).write("docs", {"first"});
  report_requests(state, site);
}
BENCHMARK(take_over_1000_log_objects)->Apply(once_near_and_far);

// Built on first use and then shared by the benchmarks below, as filling it takes long. What one
// of them changes, the next one finds.
Site& large_site() {
  static Site site(CommitMode::Memory);
  // Where no number can be read, 20 x 16,384 = 327,680 texts are written. fill() rounds up to
  // whole batches: 1,000 becomes 1,024.
  site.fill(base::parse_u64(base::env_text("KORVEL_BENCH_TEXTS").value_or(""))
                .value_or(20 * SEGMENT_TEXTS));
  return site;
}

void start_from_empty_directory(benchmark::State& state) {
  Site& site = large_site();
  site.begin(state);
  const storage::PeakMemory memory;
  // Declared outside the loop, so that its metrics can be read afterwards and its shutdown is not
  // timed.
  std::optional<TestEngine> blank;
  for (auto _ : state) {
    blank.emplace(Site::options("blank"), EngineEnvironment{site.clock, site.store});
    while (!(*blank)->serving_ready()) (*blank)->hydrator_pass();
  }
  state.counters["peak_mb"] = memory.bytes() / 1e6;
  // The node is new, so its counter holds the bytes of this start alone.
  state.counters["fetched_mb"] =
      (*blank)->metrics().snapshot().at("hydration_s3_bytes_total") / 1e6;
  report_requests(state, site);
}
BENCHMARK(start_from_empty_directory)->Apply(once_near_and_far);

// Rewrites segments of the shared site, so it is registered after start_from_empty_directory,
// which is to find them unmerged. For the same reason it runs once, with a single delay.
void merge(benchmark::State& state) {
  Site& site = large_site();
  site.clock.advance(1h);
  site.begin(state);
  const storage::PeakMemory memory;
  for (auto _ : state) must(merge_pass(*site.writer, ClaimRenewal::None));
  state.SetItemsProcessed(site.writer->metrics().snapshot().at("merge_documents_rewritten_total"));
  state.counters["peak_mb"] = memory.bytes() / 1e6;
}
BENCHMARK(merge)->Arg(20)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace korvel::server
