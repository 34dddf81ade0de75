// Inserts, lookups and scans of the memtable: 16-byte keys and 100-byte values, in random order.

#include <array>
#include <cstdint>
#include <memory>
#include <string>

#include <benchmark/benchmark.h>

#include "base/bytes.h"
#include "peladb/common/comparator.h"
#include "peladb/memtable/mem_table.h"

namespace {

using peladb::MemTable;
using peladb::MemTableIter;
using peladb::WriteRecord;

// About what fits into a memtable of the default size.
constexpr uint64_t ENTRIES = 360'000;

const std::string VALUE(100, 'v');

// A key that is spread over the whole space, or, with `shared_prefix`, only over its second half.
std::array<char, 16> key_of(uint64_t number, bool shared_prefix) {
  // Both factors are odd, so each multiplication can be undone modulo 2^64, and so can the xor
  // with the upper half. Different numbers therefore give different values of `mixed`. The form
  // with a shared prefix depends on this, because there `mixed` is the only part in which two keys
  // differ.
  uint64_t mixed = number * 0x9E3779B97F4A7C15;
  mixed ^= mixed >> 32;
  mixed *= 0xD6E8FEB86659FD93;
  std::array<char, 16> key;
  // Big-endian, so that memcmp orders the keys as it would the two numbers. With the shared
  // prefix, a comparison has to pass eight equal bytes before it can meet a difference.
  korvel::base::store_be64(key.data(), shared_prefix ? 42 : mixed);
  korvel::base::store_be64(key.data() + 8, shared_prefix ? mixed : number);
  return key;
}

void put(MemTable& table, uint64_t number, bool shared_prefix) {
  const auto key = key_of(number, shared_prefix);
  table.put({{key.data(), key.size()}, VALUE, number + 1, 0, false, false});
}

std::unique_ptr<MemTable> new_table() {
  return std::make_unique<MemTable>(peladb::comparator_by_name("memcmp"));
}

const MemTable& full_table(bool shared_prefix) {
  // The first call fills both tables, whichever is asked for, and threads that arrive meanwhile
  // wait for the static to be initialized. Callers fetch their table ahead of the timed loop, so
  // the 720,000 puts are not measured.
  static const std::array<std::unique_ptr<MemTable>, 2> TABLES = [] {
    std::array<std::unique_ptr<MemTable>, 2> tables = {new_table(), new_table()};
    for (uint64_t i = 0; i < ENTRIES; ++i) {
      put(*tables[0], i, false);
      put(*tables[1], i, true);
    }
    return tables;
  }();
  return *TABLES[shared_prefix ? 1 : 0];
}

// Threads fill one table, which is replaced when it is full.
void insert(benchmark::State& state) {
  static std::unique_ptr<MemTable> table;
  const bool shared_prefix = state.range(0) != 0;
  // With 8 threads each puts 45,000 entries, and thread 3 begins at 135,000, so no key is put
  // twice. The thread counts 1, 2, 4 and 8 divide ENTRIES; another one could leave a remainder
  // that nobody puts.
  const uint64_t own_entries = ENTRIES / static_cast<uint64_t>(state.threads());
  const uint64_t first = own_entries * static_cast<uint64_t>(state.thread_index());
  // Thread 0 alone makes and frees the table. The start and the end of the loop are barriers for
  // all threads, so the others must not touch `table` outside it.
  if (state.thread_index() == 0) table = new_table();
  for (auto _ : state) {
    for (uint64_t i = 0; i < own_entries; ++i) put(*table, first + i, shared_prefix);
  }
  // The library adds up the threads' counts. This one holds for a single iteration, which the
  // registration fixes; a second would put the same keys into the same table again.
  state.SetItemsProcessed(static_cast<int64_t>(own_entries));
  if (state.thread_index() == 0) table.reset();
}
BENCHMARK(insert)
    ->Arg(0)
    ->Arg(1)
    ->ThreadRange(1, 8)
    ->Iterations(1)
    ->Repetitions(5)
    ->ReportAggregatesOnly()
    ->UseRealTime();

void get(benchmark::State& state) {
  const MemTable& table = full_table(state.range(0) != 0);
  uint64_t number = static_cast<uint64_t>(state.thread_index()) * 7919;
  for (auto _ : state) {
    // The step is a prime that does not divide ENTRIES, so a thread meets each number once before
    // any comes again: 104,729, 209,458, 314,187, then 58,916.
    number = (number + 104'729) % ENTRIES;
    const auto key = key_of(number, state.range(0) != 0);
    benchmark::DoNotOptimize(table.get({key.data(), key.size()}, UINT64_MAX, 1));
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(get)->Arg(0)->Arg(1)->ThreadRange(1, 8)->UseRealTime();

void get_absent(benchmark::State& state) {
  const MemTable& table = full_table(false);
  // The second half of these keys is the number itself, and the table holds none above ENTRIES -
  // 1, so no lookup can hit.
  uint64_t number = ENTRIES;
  for (auto _ : state) {
    const auto key = key_of(++number, false);
    benchmark::DoNotOptimize(table.get({key.data(), key.size()}, UINT64_MAX, 1));
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(get_absent);

void scan(benchmark::State& state) {
  const MemTable& table = full_table(state.range(0) != 0);
  int64_t entries = 0;
  for (auto _ : state) {
    MemTableIter iter(table);
    for (iter.seek_to_first(); iter.valid(); iter.next(), ++entries)
      benchmark::DoNotOptimize(iter.entry().value);
  }
  state.SetItemsProcessed(entries);
}
BENCHMARK(scan)->Arg(0)->Arg(1);

void seek(benchmark::State& state) {
  const MemTable& table = full_table(state.range(0) != 0);
  MemTableIter iter(table);
  uint64_t number = 0;
  for (auto _ : state) {
    number = (number + 104'729) % ENTRIES;
    const auto key = key_of(number, state.range(0) != 0);
    iter.seek({key.data(), key.size()}, UINT64_MAX);
    // Every number below ENTRIES has been put, so the iterator stands on an entry and valid() need
    // not be asked.
    benchmark::DoNotOptimize(iter.entry().value);
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(seek)->Arg(0)->Arg(1);

}  // namespace
