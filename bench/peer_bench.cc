// An empty node fills itself with segments of 16,384 texts: from a peer (argument 1), and for
// comparison from a directory bucket (0). The time runs from its start until all are checked and
// installed. KORVEL_BENCH_TEXTS gives another number of texts than 131,072.

#include <benchmark/benchmark.h>

#include "node_load.h"

namespace korvel::tests {
namespace {

void await(base::FunctionRef<bool()> condition) {
  if (!eventually(condition)) throw std::runtime_error("the node has not got there in time");
}

struct Holder {
  Holder() {
    TextsFile(text_count_or(131'072)).ingest_into(node);
    await([&] { return node.gauge("tail_docs") == 0; });
  }

  const base::TempDir bucket;
  Node node{{.bucket_url = "file://" + bucket.path(),
             .flags = {"--seal-threshold", "16384"},
             .settings = {{"storage.replication_factor", "0"}}}};
};

void fill_empty_node(benchmark::State& state) {
  static Holder holder;
  holder.node.restart();  // so that its peak memory is that of serving
  const auto segments = static_cast<uint64_t>(holder.node.gauge("sealed_segments"));
  const double holder_idle_mib = peak_memory_mib(holder.node);
  const bool from_peer = state.range(0) != 0;
  NodeConfig config = holder.node.config();
  config.settings["storage.p2p.hydration"] = from_peer ? "true" : "false";

  std::optional<Node> empty;
  for (auto _ : state) {
    empty.emplace(config);
    await([&] {
      return empty->counter(from_peer ? "hydrations_peer_total" : "hydrations_s3_total") ==
             segments;
    });
  }
  const auto megabytes =
      static_cast<double>(
          empty->counter(from_peer ? "hydration_peer_bytes_total" : "hydration_s3_bytes_total")) /
      1e6;
  state.counters["mb"] = benchmark::Counter(megabytes, benchmark::Counter::kIsRate);
  state.counters["bundle_mb"] = megabytes / static_cast<double>(segments);
  state.counters["peak_memory_mib"] = peak_memory_mib(*empty);
  state.counters["holder_rise_mib"] = peak_memory_mib(holder.node) - holder_idle_mib;
}

BENCHMARK(fill_empty_node)
    ->Arg(1)
    ->Arg(0)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
}  // namespace korvel::tests
