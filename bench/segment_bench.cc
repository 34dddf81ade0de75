// Whole segments as a node keeps them, with zstd and blocks of 16 KiB: sealed, validated, opened by
// many threads and purged. Bytes are those of the values that a segment's bundle would carry.
#include <memory>
#include <vector>

#include <benchmark/benchmark.h>

#include "index/testing/natural_text.h"
#include "segment_setup.h"
#include "storage/database/range_scan.h"
#include "storage/gc/segment_purge.h"
#include "storage/read/segment_reader.h"
#include "storage/seal/segment_seal.h"
#include "storage/validate/segment_validation.h"

namespace korvel::storage {
namespace {

// Setup here stays out of the timed loops, which cover only the storing, checking, deleting or
// opening itself. Validation and purging share one large segment, built on first use, and the
// purge removes its keys, so validation has to stay registered ahead of it. Sealing and the
// opening of readers each fill a store of their own.
constexpr size_t LARGE_SEGMENT_TEXTS = 300'000;

index::IndexSegment natural_index(uint64_t first, size_t texts) {
  return build_index(index::natural_documents(first, texts));
}

// The store is a base class, so db is open before the initializer of record writes into it.
struct LargeSegment : NodeStore {
  SegmentRecord record =
      store_segment(*db, "docs", 1, natural_index(0, LARGE_SEGMENT_TEXTS)).value();

  static LargeSegment& get() {
    static LargeSegment segment;
    return segment;
  }
};

void count(benchmark::State& state, const char* what, uint64_t each_time) {
  // The library multiplies this value by the iterations and divides by the elapsed time, so pass
  // the amount of one iteration: 256 texts in 6 iterations that take 3 s give 512 a second.
  state.counters[what] = benchmark::Counter(static_cast<double>(each_time),
                                            benchmark::Counter::kIsIterationInvariantRate);
}

// A built index is prepared, stored with its impacts and validated.
void seal(benchmark::State& state) {
  const NodeStore store;
  const index::IndexSegment index = natural_index(0, static_cast<size_t>(state.range()));
  uint64_t cluster_key = 0;
  for (auto _ : state) store_segment(*store.db, "docs", ++cluster_key, index).value();
  count(state, "texts", index.docs.size());
  state.counters["terms"] = static_cast<double>(index.postings.term_count());
}
BENCHMARK(seal)
    ->Arg(16'384)
    ->Arg(4'096)
    ->Arg(256)
    ->Iterations(6)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

void validate_large(benchmark::State& state) {
  const LargeSegment& large = LargeSegment::get();
  // Made after the segment, so that the memory used to build it belongs to the baseline and not to
  // the rise.
  const PeakMemory peak;
  for (auto _ : state) {
    const auto validation =
        validate::validate_segment_record(*large.db, large.record, validate::ValidationLevel::Full);
    count(state, "bytes", validation.value().bytes);
  }
  state.counters["peak_MB"] = peak.bytes() / 1e6;
}
BENCHMARK(validate_large)
    ->Iterations(2)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

void purge_large(benchmark::State& state) {
  const LargeSegment& large = LargeSegment::get();
  StorageDb& db = *large.db;
  uint64_t key_count = 0;
  // Counted before the timed loop, as the keys are gone after it.
  for (const std::string_view lane : DATA_CFS) {
    auto scan = scan_range(db, db.data_cf(lane), keys::segment_range(large.record.segment),
                           peladb::CacheUse::Bypass);
    for (; scan.valid(); scan.next()) ++key_count;
  }
  for (auto _ : state) gc::purge_segment(db, large.record.segment).value();
  count(state, "keys", key_count);
}
// One iteration only: a second would find the segment already purged.
BENCHMARK(purge_large)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

// As a query does: one reader for each segment of its namespace.
void open_readers(benchmark::State& state) {
  static const NodeStore store;
  // Static, so the threads share one set: the first to arrive builds it while the others wait.
  static const std::vector<SegmentRef> segments = [] {
    std::vector<SegmentRef> stored;
    for (uint64_t i = 0; i < 18; ++i) {
      stored.push_back(
          store_segment(*store.db, "docs", 1, natural_index(i * 10, 10)).value().segment);
    }
    return stored;
  }();
  std::vector<std::unique_ptr<SegmentReader>> readers;
  for (auto _ : state) {
    for (const SegmentRef& segment : segments) {
      readers.push_back(SegmentReader::open(*store.db, segment).value());
    }
    // Inside the timed loop, so closing the readers is measured too.
    readers.clear();
  }
  // An item is one round over all 18 segments, not one reader.
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(open_readers)->Threads(1)->Threads(8)->UseRealTime();

}  // namespace
}  // namespace korvel::storage
