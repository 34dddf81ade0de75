// Point reads and scans of sorted tables, and how fast they are written: 16-byte keys and 100-byte
// values, 2 million entries in tables of the size that compaction makes.

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <benchmark/benchmark.h>

#include "base/bytes.h"
#include "base/testing/temp_dir.h"
#include "peladb/family/db_iterator.h"
#include "peladb/table/block_cache.h"
#include "peladb/table/bloom.h"
#include "peladb/table/table_cache.h"
#include "peladb/table/table_iterator.h"
#include "peladb/table/table_writer.h"
#include "peladb/tier/local_tier.h"

namespace {

using namespace peladb;

// Builds sets of sorted tables, one set for each codec and key shape, and times point reads,
// filter checks, seeks, scans and writes on them. The tables split the key numbers into
// consecutive ranges, so dividing a number by the entries of a table finds the one that holds it.
// Sets are built on first use and kept for later benchmarks. Random numbers come from fixed seeds,
// so runs ask for the same keys.
constexpr uint64_t ENTRIES = 2'000'000;
constexpr uint64_t TABLE_ENTRIES = 140'000;  // 16 MiB
// Rounded up: 2,139,999 / 140,000 gives 15 tables, of which 14 are full and the last holds the
// remaining 40,000 entries.
constexpr uint64_t TABLES = (ENTRIES + TABLE_ENTRIES - 1) / TABLE_ENTRIES;

// Ascending in `number`. With a shared prefix the first 8 bytes tell nothing, as in most families
// of a real database.
struct Key {
  Key(uint64_t number, bool shared_prefix) {
    // Big-endian bytes make bytewise order agree with numeric order. The factor spreads the
    // numbers over nearly the whole 64-bit range, and the largest, 1,999,999, still doesn't
    // overflow.
    korvel::base::store_be64(bytes.data(), shared_prefix ? 42 : number * (UINT64_MAX / ENTRIES));
    // The number itself keeps keys distinct and ascending even when the first 8 bytes are all the
    // same.
    korvel::base::store_be64(bytes.data() + 8, number);
  }
  // Points into this object, so the key has to outlive the view. A temporary key lasts only to the
  // end of the full expression.
  std::string_view view() const { return {bytes.data(), bytes.size()}; }
  std::array<char, 16> bytes;
};

// A linear congruential generator that wraps at 64 bits. Its low bits repeat after short periods,
// so the result is taken from the upper 31, which still cover more than ENTRIES values. The caller
// owns the state, and the same seed gives the same sequence.
uint64_t next_random(uint64_t& state) {
  state = state * 6364136223846793005 + 1442695040888963407;
  return (state >> 33) % ENTRIES;
}

class Tables {
 public:
  Tables(Compression codec, bool shared_prefix) : shared_prefix_(shared_prefix) {
    const auto storage = std::make_shared<LocalStorage>(std::make_shared<OpenFileCache>(64), true);
    const auto blocks = std::make_shared<BlockCache>(int64_t{1} << 30);
    for (uint64_t table = 0; table < TABLES; ++table) {
      const std::string path = dir_.file(std::to_string(table) + ".klog");
      write(path, codec, table * TABLE_ENTRIES);
      requests_.push_back(
          {table, path, storage, comparator_, blocks, std::make_shared<TableSlot>()});
    }
  }

  // Writes the entries from first up to a full table or the end of the key numbers, whichever
  // comes first: the last table starts at 1,960,000 and stops after 40,000. Also called by the
  // write benchmark, with a codec that may differ from that of the set.
  void write(const std::string& path, Compression codec, uint64_t first) const {
    TableWriterOptions options;
    options.comparator = comparator_;
    options.compression = codec;
    options.block_size = 4096;
    options.expected_entries = TABLE_ENTRIES;
    auto writer = std::move(*TableWriter::create(path, std::move(options)));
    // Half of it compresses.
    std::string value(100, 'v');
    uint64_t noise = first;
    for (uint64_t i = first; i < std::min(first + TABLE_ENTRIES, ENTRIES); ++i) {
      // Six steps of 8 bytes replace the first 48 bytes of the value with noise, and the other 52
      // stay the same letter.
      for (size_t at = 0; at < 48; at += 8) {
        next_random(noise);
        korvel::base::store_le64(value.data() + at, noise);
      }
      const Key key(i, shared_prefix_);
      (void)writer->add({key.view(), value, i + 1, 0, false, false});
    }
    (void)writer->finish();
  }

  // The number has to be below ENTRIES; 1,999,999 / 140,000 gives 14, the last table.
  const TableOpenRequest& request_of(uint64_t number) const {
    return requests_[number / TABLE_ENTRIES];
  }
  std::shared_ptr<const TableReader> open(uint64_t table) const {
    return *TableReader::open(requests_[table]);
  }
  const std::shared_ptr<const Comparator>& comparator() const { return comparator_; }
  korvel::base::TempDir& dir() { return dir_; }

 private:
  // Declared first and so destroyed last, after the requests that hold on to the storage.
  korvel::base::TempDir dir_;
  const bool shared_prefix_;
  std::shared_ptr<const Comparator> comparator_ = comparator_by_name("memcmp");
  std::vector<TableOpenRequest> requests_;
};

// Returns the set for this codec and key shape, building it on the first request. The sets live
// until the process ends, so a reference stays valid across benchmarks. The codec's number is an
// index and has to be below 6.
Tables& tables(Compression codec, bool shared_prefix) {
  static std::array<std::array<std::optional<Tables>, 2>, 6> all;
  std::optional<Tables>& tables = all[static_cast<size_t>(codec)][shared_prefix ? 1 : 0];
  if (!tables) tables.emplace(codec, shared_prefix);
  return *tables;
}

// What a point read does with the one table that can hold its key.
void get(benchmark::State& state) {
  const auto codec = static_cast<Compression>(state.range(0));
  const bool shared_prefix = state.range(1) != 0;
  static std::unique_ptr<TableCache> cache;
  static const Tables* source = nullptr;
  // Only the first thread prepares the shared table set and cache. The others wait at the start of
  // the timed loop until it gets there, so they may use both only inside the loop. A block of 4096
  // bytes holds about 35 entries of 116 bytes, so reading every tenth key touches each block.
  if (state.thread_index() == 0) {
    source = &tables(codec, shared_prefix);
    cache = std::make_unique<TableCache>(512, 0);
    // Into memory, with every checksum seen once.
    for (uint64_t number = 0; number < ENTRIES; number += 10) {
      (void)(*cache->get_or_open(source->request_of(number)))
          ->find(Key(number, shared_prefix).view(), UINT64_MAX, 0);
    }
  }
  // A seed for each thread, 1, 978, 1955 and so on, so that they don't all read the same keys in
  // step.
  uint64_t random = 1 + static_cast<uint64_t>(state.thread_index()) * 977;
  std::string value;
  for (auto _ : state) {
    const uint64_t number = next_random(random);
    const Key key(number, shared_prefix);
    const auto table = *cache->get_or_open(source->request_of(number));
    // The filter is asked first, and the table is read only if the filter lets the key through.
    // Each number drawn was written, so a miss at either step is an error.
    if (!table->may_contain(key.view(), bloom_hash(key.view())) ||
        !table->get(key.view(), UINT64_MAX, 0, value)->found) {
      state.SkipWithError("a key is missing");
    }
    benchmark::DoNotOptimize(value.data());
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(get)
    ->ArgNames({"codec", "shared_prefix"})
    ->Args({0, 0})
    ->Args({0, 1})
    ->Args({2, 0})
    ->UseRealTime()
    ->Threads(1)
    ->Threads(8);

// Every point read asks for the same few tables of level 0, whatever its key.
void open_table(benchmark::State& state) {
  // Static, so it is shared by the threads and kept between thread counts. Once the four tables
  // are open, the loop measures finding them in the cache.
  static TableCache cache(512, 0);
  const Tables& source = tables(Compression::None, false);
  for (auto _ : state) {
    for (uint64_t table = 0; table < 4; ++table) {
      benchmark::DoNotOptimize(
          (*cache.get_or_open(source.request_of(table * TABLE_ENTRIES)))->index().size());
    }
  }
  state.SetItemsProcessed(state.iterations() * 4);
}
BENCHMARK(open_table)->UseRealTime()->Threads(1)->Threads(4)->Threads(8);

void get_absent(benchmark::State& state) {
  const auto table = tables(Compression::None, false).open(0);
  uint64_t random = 1;
  for (auto _ : state) {
    Key key(next_random(random) % TABLE_ENTRIES, false);
    // Changes the number in the last 8 bytes but not the first 8, so the halves no longer match
    // and no table holds the key. Number 0 turns into 19,713 behind the prefix of 0. Only the
    // filter is consulted, whatever it answers.
    key.bytes[15] ^= 1;
    key.bytes[14] ^= 77;
    benchmark::DoNotOptimize(table->may_contain(key.view(), bloom_hash(key.view())));
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(get_absent);

// A scan over all tables as a column family hands them over.
void scan(benchmark::State& state) {
  const bool shared_prefix = state.range(1) != 0;
  Tables& source = tables(static_cast<Compression>(state.range(0)), shared_prefix);
  std::vector<std::shared_ptr<const TableReader>> open;
  // Opened before the loop, so that the scan alone is timed.
  for (uint64_t table = 0; table < TABLES; ++table) open.push_back(source.open(table));
  for (auto _ : state) {
    // Rebuilt in each iteration, because the iterator takes over its sources and is used up by one
    // scan.
    DbIterator::Sources sources{source.comparator(), {}, nullptr};
    for (const auto& table : open) sources.iterators.push_back(std::make_unique<TableIter>(table));
    DbIterator iterator = DbIterator::from_sources(std::move(sources), UINT64_MAX, 0,
                                                   Bound::unbounded(), Bound::unbounded());
    uint64_t entries = 0;
    for (iterator.seek_to_first(); iterator.valid(); iterator.next()) {
      benchmark::DoNotOptimize(iterator.value().data());
      ++entries;
    }
    // Guards the figure: a scan that lost or repeated entries would otherwise just look faster or
    // slower.
    if (entries != ENTRIES) state.SkipWithError("entries are missing");
  }
  state.SetItemsProcessed(state.iterations() * static_cast<int64_t>(ENTRIES));
}
BENCHMARK(scan)
    ->ArgNames({"codec", "shared_prefix"})
    ->Args({0, 0})
    ->Args({0, 1})
    ->Args({2, 0})
    ->Unit(benchmark::kMillisecond);

// Every second entry from another table: sources that take turns.
void scan_interleaved(benchmark::State& state) {
  // One table stands in for all the sources, so each key is present in each of them and the merge
  // has to compare equal keys throughout.
  const auto table = tables(Compression::None, false).open(0);
  const int64_t copies = state.range(0);
  const auto comparator = comparator_by_name("memcmp");
  for (auto _ : state) {
    DbIterator::Sources sources{comparator, {}, nullptr};
    for (int64_t i = 0; i < copies; ++i) {
      sources.iterators.push_back(std::make_unique<TableIter>(table));
    }
    DbIterator iterator = DbIterator::from_sources(std::move(sources), UINT64_MAX, 0,
                                                   Bound::unbounded(), Bound::unbounded());
    for (iterator.seek_to_first(); iterator.valid(); iterator.next()) {
      benchmark::DoNotOptimize(iterator.value().data());
    }
  }
  // Counts what the sources hold, 4 * 140,000 = 560,000 entries a pass, not what the iterator
  // gives out.
  state.SetItemsProcessed(state.iterations() * copies * static_cast<int64_t>(TABLE_ENTRIES));
}
BENCHMARK(scan_interleaved)->ArgName("sources")->Arg(4)->Unit(benchmark::kMillisecond);

void seek(benchmark::State& state) {
  const bool shared_prefix = state.range(0) != 0;
  TableIter iterator(tables(Compression::None, shared_prefix).open(0));
  uint64_t random = 1;
  for (auto _ : state) {
    // The remainder keeps the number inside the first table, the only one this iterator covers, so
    // the key exists and there is an entry to read afterwards.
    iterator.seek(Key(next_random(random) % TABLE_ENTRIES, shared_prefix).view(), UINT64_MAX);
    benchmark::DoNotOptimize(iterator.entry().key.data());
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(seek)->ArgName("shared_prefix")->Arg(0)->Arg(1);

void write(benchmark::State& state) {
  // Lends its directory, comparator and key shape; the codec under test comes from the argument.
  // The file name differs from those of the numbered tables, so the set stays intact for other
  // benchmarks.
  Tables& target = tables(Compression::None, false);
  const std::string path = target.dir().file("new.klog");
  // Making the keys and the noise is part of the measured time.
  for (auto _ : state) target.write(path, static_cast<Compression>(state.range(0)), 0);
  state.SetItemsProcessed(state.iterations() * static_cast<int64_t>(TABLE_ENTRIES));
}
BENCHMARK(write)->ArgName("codec")->Arg(0)->Arg(2)->Arg(3)->Unit(benchmark::kMillisecond);

}  // namespace
