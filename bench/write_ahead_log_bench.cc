// Commits of one 116-byte write to the write-ahead log, from 1 to 8 threads, synced and not.

#include <array>
#include <memory>
#include <string>

#include <benchmark/benchmark.h>

#include "base/testing/temp_dir.h"
#include "peladb/log/write_ahead_log.h"

namespace {

using peladb::SyncMode;

// Measures appends by several threads to one shared log. The log lives in statics: thread 0 opens
// it before the timed loop and closes it afterwards, and the others touch it only inside the loop,
// whose start and end the benchmark library synchronizes across threads.
void append(benchmark::State& state, SyncMode mode) {
  static std::unique_ptr<korvel::base::TempDir> directory;
  static std::unique_ptr<peladb::WalHandle> handle;
  static std::shared_ptr<std::atomic<uint64_t>> syncs;
  if (state.thread_index() == 0) {
    directory = std::make_unique<korvel::base::TempDir>();
    syncs = std::make_shared<std::atomic<uint64_t>>();
    handle = std::move(
        *peladb::Wal::open(directory->file("wal-0.log"), mode, {}, /*latch=*/nullptr, syncs));
  }
  const std::string key(16, 'k');
  const std::string value(100, 'v');
  const peladb::WriteRecord record = {key, value, 1, 0, false, false};
  for (auto _ : state) {
    if (!handle->wal()->append({&record, 1})) state.SkipWithError("append failed");
  }
  state.SetItemsProcessed(state.iterations());
  if (state.thread_index() == 0) {
    // The counter has to be read by one thread only, since the library sums counters over threads.
    if (mode == SyncMode::Full) state.counters["syncs"] = static_cast<double>(*syncs);
    // The log goes first, while the directory that holds its file still exists.
    handle.reset();
    directory.reset();
  }
}
BENCHMARK_CAPTURE(append, none, SyncMode::None)->ThreadRange(1, 8)->UseRealTime();
BENCHMARK_CAPTURE(append, full, SyncMode::Full)->ThreadRange(1, 8)->UseRealTime();

}  // namespace
