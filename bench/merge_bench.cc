// 16 segments merged into one of 300,000 texts of 550 bytes and stored with their impacts. Bytes
// are those of the merged segment's bundle; CPU time is that of all threads. The inputs follow each
// other in identity order, as the seals of one writer do, or interleave.
#include <map>

#include <benchmark/benchmark.h>

#include "index/testing/natural_text.h"
#include "segment_setup.h"
#include "storage/bundle/bundle_source.h"
#include "storage/merge/memory_merge.h"
#include "storage/merge/streaming_merge.h"
#include "storage/seal/segment_seal.h"

namespace korvel::storage {
namespace {

constexpr size_t INPUTS = 16;
constexpr size_t TEXTS_PER_INPUT = 18'750;
constexpr uint64_t CHUNK_DOCS = 8'192;

struct Inputs {
  NodeStore store;
  std::vector<std::unique_ptr<SegmentReader>> readers;

  explicit Inputs(bool interleaved) {
    for (size_t input = 0; input < INPUTS; ++input) {
      auto documents = index::natural_documents(input * TEXTS_PER_INPUT, TEXTS_PER_INPUT);
      for (size_t i = 0; interleaved && i < documents.size(); ++i) {
        documents[i].identity.log_position = 1 + i * INPUTS + input;
      }
      const SegmentRecord record =
          store_segment(*store.db, "docs", 1, build_index(std::move(documents))).value();
      readers.push_back(SegmentReader::open(*store.db, record.segment).value());
    }
    // Left running, compactions of the inputs would be measured too.
    if (!store.db->flush_and_compact_data()) std::abort();
  }
};

// Making them takes longer than merging them.
const Inputs& shared_inputs(bool interleaved) {
  static std::map<bool, Inputs> made;
  return made.try_emplace(interleaved, interleaved).first->second;
}

SegmentRecord merge_streaming(const Inputs& inputs, StorageDb& output) {
  return merge_stream::merge_segments_streaming(output, "docs", 1, inputs.readers, CHUNK_DOCS)
      .value()
      .record;
}

// With the validation, which store_segment() does not leave out.
SegmentRecord merge_in_memory(const Inputs& inputs, StorageDb& output) {
  return store_segment(output, "docs", 1,
                       merge::merge_segments(inputs.readers, IdentityOrder()).value())
      .value();
}

void merge_with(benchmark::State& state, SegmentRecord (*merge)(const Inputs&, StorageDb&)) {
  const Inputs& inputs = shared_inputs(/*interleaved=*/state.range(0) != 0);
  const NodeStore output;
  const PeakMemory peak;
  SegmentRecord merged;
  for (auto _ : state) merged = merge(inputs, *output.db);
  state.counters["peak_MB"] = peak.bytes() / 1e6;
  state.SetBytesProcessed(static_cast<int64_t>(
      cas::BundleSource::open(*output.db, merged, {}).value().payload_bytes()));
}

// A second merge would find its output there.
void once(benchmark::internal::Benchmark* run) {
  run->ArgName("interleaved")->Arg(0)->Arg(1)->Iterations(1);
  run->Unit(benchmark::kMillisecond)->UseRealTime()->MeasureProcessCPUTime();
}

BENCHMARK_CAPTURE(merge_with, streaming, merge_streaming)->Apply(once);
BENCHMARK_CAPTURE(merge_with, memory_and_validation, merge_in_memory)->Apply(once);

}  // namespace
}  // namespace korvel::storage
