// Ingestion of sorted runs, and merging them: 16-byte keys and 100-byte values in random order.

#include <algorithm>
#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include <benchmark/benchmark.h>

#include "base/bytes.h"
#include "base/testing/temp_dir.h"
#include "peladb/db.h"
#include "peladb/ingestion.h"

namespace {

using peladb::ColumnFamilyRef;
using peladb::Db;

constexpr uint64_t ENTRIES = 500'000;  // of one run
// A key of 16 bytes and a value of 100, which makes 58 MB for a run.
constexpr uint64_t ENTRY_BYTES = 116;

using Key = std::array<char, 16>;

// The first eight bytes are a mix of run * ENTRIES + i. Multiplying by an odd number and folding
// the upper half into the lower can both be undone, so different inputs give different keys. Run 0
// uses the inputs 0 to 499,999 and run 1 those from 500,000, so no key occurs twice, within a run
// or across runs.
std::vector<Key> sorted_keys(uint64_t run) {
  std::vector<Key> keys(ENTRIES);
  for (uint64_t i = 0; i < ENTRIES; ++i) {
    uint64_t mixed = (run * ENTRIES + i) * 0x9E3779B97F4A7C15;
    mixed ^= mixed >> 32;
    korvel::base::store_be64(keys[i].data(), mixed * 0xD6E8FEB86659FD93);
    korvel::base::store_be64(keys[i].data() + 8, i);
  }
  // string_view compares bytes as unsigned. Comparing the arrays directly would put bytes from
  // 0x80 up first where char is signed.
  std::ranges::sort(keys, {},
                    [](const Key& key) { return std::string_view(key.data(), key.size()); });
  return keys;
}

// The keys must already be ascending, as sorted_keys() returns them. finish() has to follow the
// last put.
void ingest(Db& db, const ColumnFamilyRef& family, const std::vector<Key>& keys) {
  const std::string value(ENTRY_BYTES - sizeof(Key), 'v');
  peladb::Ingestion ingestion = db.begin_ingestion(family).value();
  for (const Key& key : keys) ingestion.put({key.data(), key.size()}, value).value();
  ingestion.finish().value();
}

struct Opened {
  explicit Opened(uint32_t trigger) {
    peladb::ColumnFamilyConfig config;
    // The callers pass 1000, far above the four runs at most that they ingest, so that the number
    // of runs does not start a compaction of its own.
    config.l0_compaction_trigger = trigger;
    db = Db::open(peladb::Options(directory.path())).value();
    family = db->create_column_families({{"runs", config}}).value().front();
  }

  // Declared before db, so that the database is closed before its directory is removed.
  korvel::base::TempDir directory;
  std::shared_ptr<Db> db;
  ColumnFamilyRef family;
};

void ingest_run(benchmark::State& state) {
  // Sorted once, outside the loop, so that only the ingestion is timed.
  const std::vector<Key> keys = sorted_keys(0);
  for (auto _ : state) {
    state.PauseTiming();
    // A new database each time, so that no iteration meets the run of an earlier one.
    auto opened = std::make_unique<Opened>(1000);
    state.ResumeTiming();
    ingest(*opened->db, opened->family, keys);
    state.PauseTiming();
    opened.reset();
    state.ResumeTiming();
  }
  state.SetItemsProcessed(static_cast<int64_t>(state.iterations() * ENTRIES));
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * ENTRIES * ENTRY_BYTES));
}
BENCHMARK(ingest_run)->Unit(benchmark::kMillisecond)->UseRealTime();

// Runs with random keys overlap everywhere, so every entry is compared and written anew.
void merge_runs(benchmark::State& state) {
  const auto runs = static_cast<uint64_t>(state.range(0));
  for (auto _ : state) {
    state.PauseTiming();
    auto opened = std::make_unique<Opened>(1000);
    // The runs are made and ingested with the timer paused; only the compaction is measured.
    for (uint64_t run = 0; run < runs; ++run) {
      ingest(*opened->db, opened->family, sorted_keys(run));
    }
    state.ResumeTiming();
    opened->db->compact_column_family(opened->family).value();
    state.PauseTiming();
    opened.reset();
    state.ResumeTiming();
  }
  // Counts the entries that go in: four runs are 2,000,000 entries or 232 MB an iteration.
  const auto entries = static_cast<int64_t>(state.iterations() * runs * ENTRIES);
  state.SetItemsProcessed(entries);
  state.SetBytesProcessed(entries * static_cast<int64_t>(ENTRY_BYTES));
}
// A single run has nothing to be merged with and shows the cost of rewriting alone.
BENCHMARK(merge_runs)->Arg(1)->Arg(4)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
