// A whole node, as its users meet it: `korva ingest` into `korva serve`, then queries and an export
// over gRPC, and a start with a full journal. The argument of most benchmarks is --seal-threshold,
// where 0 leaves the default. KORVEL_BENCH_TEXTS gives another number of texts than 280,000.
//
// Times are wall times, with the clients on the same machine; `node_cpu_s` is the node's share.

#include <filesystem>
#include <map>
#include <memory>
#include <random>
#include <thread>

#include <benchmark/benchmark.h>

#include "node_load.h"

namespace korvel::tests {
namespace {

constexpr double MIB = 1 << 20;
const uint64_t TEXTS = text_count_or(280'000);

const TextsFile& texts_file() {
  static const TextsFile file(TEXTS);
  return file;
}

double disk_mib(const Node& node) {
  double bytes = 0;
  std::error_code vanished;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(node.data_dir()))
    if (const auto size = entry.file_size(vanished); !vanished) bytes += static_cast<double>(size);
  return bytes / MIB;
}

double cpu_seconds(Node& node) {
  clockid_t clock{};
  timespec time{};
  clock_getcpuclockid(node.process().pid(), &clock);
  clock_gettime(clock, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

// A node that has ingested and sealed all texts. Its queries are never answered from the cache.
struct LoadedNode {
  explicit LoadedNode(int64_t seal_threshold)
      : node({.flags = {"--seal-threshold", std::to_string(seal_threshold)},
              .settings = {{"query.result_cache_mb", "0"}}}) {
    texts_file();
    const auto start = Clock::now();
    texts_file().ingest_into(node);
    acknowledged_s = seconds_since(start);
    // The last few wait for the sweep to see them at rest, which says nothing of speed.
    const auto tail_is_below = [&](double docs) { return node.gauge("tail_docs") < docs; };
    const double due = seal_threshold == 0 ? 256 : static_cast<double>(seal_threshold);
    if (!eventually([&] { return tail_is_below(due); })) throw std::runtime_error("not sealed");
    sealed_s = seconds_since(start);
    // A node of a thousand segments that nobody merges leaves them in the journal.
    const auto has_sealed = [&] {
      return tail_is_below(1) || node.gauge("sealed_segments") > 1000;
    };
    if (!eventually(has_sealed)) throw std::runtime_error("not sealed");
    // Nor should its engine still be compacting when the first queries are timed.
    const auto is_idle = [&] {
      const double before = cpu_seconds(node);
      std::this_thread::sleep_for(std::chrono::milliseconds(500));
      return cpu_seconds(node) - before < 0.02;
    };
    if (!eventually(is_idle)) throw std::runtime_error("still compacting");
  }

  Node node;
  double acknowledged_s = 0;
  double sealed_s = 0;
};

// Made by the first benchmark that asks for it.
LoadedNode& loaded_node(const benchmark::State& state) {
  static std::map<int64_t, LoadedNode> nodes;
  return nodes.try_emplace(state.range(0), state.range(0)).first->second;
}

void ingest_and_seal(benchmark::State& state) {
  LoadedNode& loaded = loaded_node(state);
  for (auto _ : state) state.SetIterationTime(loaded.sealed_s);
  state.counters["acknowledged_per_s"] = static_cast<double>(TEXTS) / loaded.acknowledged_s;
  state.counters["sealed_per_s"] = static_cast<double>(TEXTS) / loaded.sealed_s;
  state.counters["segments"] = loaded.node.gauge("sealed_segments");
  state.counters["disk_mib"] = disk_mib(loaded.node);
  state.counters["peak_memory_mib"] = peak_memory_mib(loaded.node);
  state.counters["node_cpu_s"] = cpu_seconds(loaded.node);
}

using QueryMaker = v1::QueryRequest (*)(std::mt19937_64&);

// One of 300, each in some percent of the texts: more than the caches of a node with small segments
// could hold if they didn't pack them.
constexpr uint64_t COMMON_WORDS = 300;
v1::QueryRequest common_word(uint64_t number) {
  v1::QueryRequest request;
  request.set_namespace_("docs");
  request.add_terms(index::natural_word(90 + number % COMMON_WORDS));
  return request;
}

// Returns how many were answered.
uint64_t query_for(std::chrono::seconds duration, const Node& node, QueryMaker make, size_t callers,
                   uint64_t seed) {
  const auto end = Clock::now() + duration;
  std::atomic<uint64_t> answered = 0;
  std::vector<std::jthread> threads;
  for (size_t i = 0; i < callers; ++i) {
    threads.emplace_back([&, i] {
      const NodeClient client(node.url());
      std::mt19937_64 random(seed + i);
      for (; Clock::now() < end; ++answered) must(client.query(make(random)));
    });
  }
  threads.clear();
  return answered;
}

void query(benchmark::State& state, QueryMaker make) {
  Node& node = loaded_node(state).node;
  const auto callers = static_cast<size_t>(state.range(1));
  query_for(std::chrono::seconds(1), node, make, callers, callers);  // fills the caches
  const double cpu_before = cpu_seconds(node);
  uint64_t answered = 0;
  for (auto _ : state) {
    answered += query_for(std::chrono::seconds(2), node, make, callers, 100 * callers);
  }
  state.SetItemsProcessed(static_cast<int64_t>(answered));
  state.counters["node_cpu_ms_each"] =
      1000 * (cpu_seconds(node) - cpu_before) / static_cast<double>(answered);
}

void query_common_words(benchmark::State& state) {
  const NodeClient client(loaded_node(state).node.url());
  for (uint64_t word = 0; word < COMMON_WORDS; ++word) must(client.query(common_word(word)));
  query(state, [](std::mt19937_64& random) { return common_word(random()); });
}

void export_all(benchmark::State& state) {
  const Node& node = loaded_node(state).node;
  for (auto _ : state) {
    if (must(node.client().export_documents("docs")).size() != TEXTS)
      state.SkipWithError("documents are missing");
  }
  state.SetItemsProcessed(static_cast<int64_t>(TEXTS));
}

// Nothing is sealed: every text is read back from the journal.
void start_with_full_journal(benchmark::State& state) {
  Node node({.flags = {"--seal-threshold", std::to_string(2 * TEXTS)},
             .settings = {{"write.seal_bytes", "0"}, {"write.seal_sweep_interval_ms", "0"}}});
  texts_file().ingest_into(node);
  node.kill();
  for (auto _ : state) node.start();
  state.counters["tail_docs"] = node.gauge("tail_docs");
  state.counters["peak_memory_mib"] = peak_memory_mib(node);
  state.counters["node_cpu_s"] = cpu_seconds(node);
}

void once(benchmark::internal::Benchmark* benchmark) {
  benchmark->Iterations(1)->Unit(benchmark::kMillisecond);
}

BENCHMARK(ingest_and_seal)->Arg(16'384)->Arg(0)->Apply(once)->UseManualTime();
// Before other queries fill the cache of its node.
BENCHMARK(query_common_words)->Args({0, 8})->Apply(once)->UseRealTime();
BENCHMARK_CAPTURE(query, three_words, three_words)
    ->ArgsProduct({{16'384, 0}, {1, 8}})
    ->Apply(once)
    ->UseRealTime();
BENCHMARK(export_all)->Arg(16'384)->Arg(0)->Apply(once)->UseRealTime();
BENCHMARK(start_with_full_journal)->Apply(once)->UseRealTime();

}  // namespace
}  // namespace korvel::tests
