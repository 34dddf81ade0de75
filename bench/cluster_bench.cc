// Three processes on one bucket against one, all on this machine: 200,000 texts (or
// KORVEL_BENCH_TEXTS) in about 50 segments, k 10, no result cache. The first argument is the number
// of nodes. The node that is asked is the last one, which in a cluster holds only its share.

#include <algorithm>
#include <map>
#include <thread>

#include <benchmark/benchmark.h>

#include "cluster.h"
#include "node_load.h"

namespace korvel::tests {
namespace {

constexpr uint64_t SEGMENTS = 50;
constexpr size_t QUERIES = 500;
constexpr uint64_t KNOWN_TERMS_SEED = 1;
const uint64_t TEXTS = text_count_or(200'000);

Cluster& loaded_cluster(int64_t nodes) {
  static const TextsFile texts(TEXTS);
  static std::map<int64_t, Cluster> clusters;
  const NodeConfig config{.flags = {"--seal-threshold", std::to_string(TEXTS / SEGMENTS)},
                          .settings = {{"query.result_cache_mb", "0"}}};
  const auto [entry, is_new] = clusters.try_emplace(nodes, nodes, config);
  Cluster& cluster = entry->second;
  if (!is_new) return cluster;
  texts.ingest_into(cluster.writer());
  if (!eventually([&] { return cluster.writer().gauge("tail_docs") == 0; }))
    throw std::runtime_error("not sealed");
  cluster.spread();
  return cluster;
}

// The milliseconds of each query, ascending. The same seed asks the same queries.
std::vector<double> ask(const NodeClient& client, uint64_t seed, size_t count = QUERIES) {
  std::mt19937_64 random(seed);
  std::vector<double> times;
  while (times.size() < count) {
    const v1::QueryRequest request = three_words(random);
    const auto start = Clock::now();
    must(client.query(request));
    times.push_back(1000 * seconds_since(start));
  }
  std::ranges::sort(times);
  return times;
}

// The second argument is 1 for queries whose rare word no node has seen before.
void latency(benchmark::State& state) {
  const Node& node = loaded_cluster(state.range(0)).nodes().back();
  ask(node.client(), KNOWN_TERMS_SEED);
  std::vector<double> times;
  for (auto _ : state) times = ask(node.client(), KNOWN_TERMS_SEED + state.range(1));
  state.counters["median_ms"] = times[QUERIES / 2];
  state.counters["p99_ms"] = times[QUERIES * 99 / 100];
  state.counters["segments"] = node.gauge("sealed_segments");
}

void sixteen_callers(benchmark::State& state) {
  constexpr size_t CALLERS = 16;
  constexpr size_t QUERIES_EACH = 200;
  const Node& node = loaded_cluster(state.range(0)).nodes().back();
  ask(node.client(), KNOWN_TERMS_SEED);
  for (auto _ : state) {
    std::vector<std::jthread> callers;
    while (callers.size() < CALLERS)
      callers.emplace_back([&] { ask(NodeClient(node.url()), KNOWN_TERMS_SEED, QUERIES_EACH); });
  }
  state.SetItemsProcessed(CALLERS * QUERIES_EACH);
}

// The first query over the connection that was up; the second has to connect.
void one_node_paused(benchmark::State& state) {
  std::deque<Node>& nodes = loaded_cluster(state.range(0)).nodes();
  std::mt19937_64 random(KNOWN_TERMS_SEED);
  const v1::QueryRequest request = three_words(random);
  must(nodes.back().client().query(request));
  nodes[1].process().pause();
  for (auto _ : state) {
    for (const char* figure : {"first_s", "second_s"}) {
      const auto start = Clock::now();
      state.counters["dropped"] +=
          must(nodes.back().client().query(request)).receipt().segments_dropped();
      state.counters[figure] = seconds_since(start);
    }
  }
  nodes[1].process().resume();
}

void once(benchmark::internal::Benchmark* benchmark) {
  benchmark->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();
}

BENCHMARK(latency)->ArgsProduct({{1, 3}, {0, 1}})->Apply(once);
BENCHMARK(sixteen_callers)->Arg(1)->Arg(3)->Apply(once);
BENCHMARK(one_node_paused)->Arg(3)->Apply(once);

}  // namespace
}  // namespace korvel::tests
