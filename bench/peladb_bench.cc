// The whole engine: 2 million entries with 16-byte keys and 100-byte values, written, read and
// scanned in one database, and synced commits of small writes in others. Then what a node asks of
// it: compressed tables read by eight threads, and a level 0 of many small ingested tables.
//
// The directories lie under TMPDIR; put that on the disk that is to be measured.

#include <array>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <iostream>
#include <map>
#include <memory>
#include <mutex>
#include <random>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include <benchmark/benchmark.h>
#include <malloc.h>

#include "base/bytes.h"
#include "base/testing/temp_dir.h"
#include "peladb/db.h"
#include "peladb/ingestion.h"

namespace {

using peladb::ColumnFamilyConfig;
using peladb::ColumnFamilyRef;
using peladb::Db;

// `put_random` runs exactly this many iterations, so it leaves the same entries in `loaded` as
// full_database() would write, and `scan` can check the total.
constexpr uint64_t ENTRIES = 2'000'000;

const std::string VALUE(100, 'v');

// Ends the process on an error, so that no benchmark reports a time for work that failed. A
// Result<void> has no value to move out, hence the `if constexpr`.
template <typename T>
T check(peladb::Result<T> result) {
  if (!result) {
    std::cerr << result.error().to_string() << '\n';
    std::exit(1);
  }
  if constexpr (!std::is_void_v<T>) return std::move(*result);
}

using Key = std::array<char, 16>;
std::string_view view(const Key& key) { return {key.data(), key.size()}; }

// Numbers in order give keys in random order, each once.
Key key_of(uint64_t number) {
  // Without the + 1, number 0 would be mixed to 0. The steps can all be undone, so different
  // numbers give different first halves. segment_key() needs that, since it overwrites the second
  // half.
  uint64_t mixed = (number + 1) * 0x9E3779B97F4A7C15;
  mixed ^= mixed >> 32;
  mixed *= 0xD6E8FEB86659FD93;
  Key key;
  korvel::base::store_be64(key.data(), mixed);
  korvel::base::store_be64(key.data() + 8, number);
  return key;
}

// Another one for each thread, and cheap beside a read.
class RandomNumbers {
 public:
  // The state must not be 0, because the shifts and xors would then give 0 forever. The seed
  // depends on the thread alone, so each run of a benchmark repeats the same sequence.
  explicit RandomNumbers(const benchmark::State& state)
      : last_(88172645463325252 + static_cast<uint64_t>(state.thread_index()) * 77) {}

  // A xorshift generator. `limit` must not be 0, and the remainder is close enough to even because
  // the limits used here are tiny beside 2^64.
  uint64_t below(uint64_t limit) {
    last_ ^= last_ << 13;
    last_ ^= last_ >> 7;
    last_ ^= last_ << 17;
    return last_ % limit;
  }

 private:
  uint64_t last_;
};

struct Database {
  explicit Database(ColumnFamilyConfig config, peladb::Options options = peladb::Options("")) {
    options.path = dir.file("db");
    db = check(Db::open(std::move(options)));
    family = check(db->create_column_families({{"data", std::move(config)}}))[0];
  }

  // Members are destroyed in reverse order, so `family` and `db` let go of the database before its
  // directory goes. Keep `dir` first.
  korvel::base::TempDir dir;
  std::shared_ptr<Db> db;
  ColumnFamilyRef family;
};

// Filled by `put_random` and read by the benchmarks after it, which saves writing 2 million
// entries again. `commit_synced` frees it, and full_database() keeps a reference to what it held,
// so whatever calls that function has to be registered before `commit_synced`.
std::unique_ptr<Database> loaded;

void put_random(benchmark::State& state) {
  // Assigning alone would make the new database while the old one still exists.
  loaded.reset();
  loaded = std::make_unique<Database>(ColumnFamilyConfig());
  uint64_t number = 0;
  for (auto _ : state) check(loaded->db->put(loaded->family, view(key_of(number++)), VALUE));
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(put_random)->Iterations(ENTRIES)->UseRealTime();

// Writes the entries itself if `put_random` was filtered out. Either way it flushes and compacts
// once, so that the reads meet compacted tables and not whatever state the writes left. Threads
// that call it together wait for the first, ahead of their timed loops.
Database& full_database() {
  static Database& database = []() -> Database& {
    if (loaded == nullptr) {
      loaded = std::make_unique<Database>(ColumnFamilyConfig());
      for (uint64_t i = 0; i < ENTRIES; ++i) {
        check(loaded->db->put(loaded->family, view(key_of(i)), VALUE));
      }
    }
    check(loaded->db->flush_column_family(loaded->family));
    check(loaded->db->compact_column_family(loaded->family));
    return *loaded;
  }();
  return database;
}

void get_random(benchmark::State& state) {
  Database& database = full_database();
  RandomNumbers random(state);
  // Kept across iterations, so that its buffer can be used again.
  std::string value;
  for (auto _ : state) {
    check(database.db->get(database.family, view(key_of(random.below(ENTRIES))), value));
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(get_random)->Threads(1)->Threads(8)->UseRealTime();

void get_absent(benchmark::State& state) {
  Database& database = full_database();
  std::string value;
  // Numbers from ENTRIES on were never written, and they are part of the key. A hit means that the
  // data is wrong, and ends the process.
  uint64_t number = ENTRIES;
  for (auto _ : state) {
    if (database.db->get(database.family, view(key_of(number++)), value)) std::exit(1);
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(get_absent)->UseRealTime();

void scan(benchmark::State& state) {
  Database& database = full_database();
  uint64_t entries = 0;
  for (auto _ : state) {
    peladb::Txn txn = database.db->begin_txn(peladb::IsolationLevel::Snapshot);
    peladb::DbIterator it = txn.range(database.family, {}, {});
    uint64_t bytes = 0;
    for (it.seek_to_first(); it.valid(); it.next()) {
      bytes += it.key().size() + it.value().size();
      ++entries;
    }
    // 16 bytes of key and 100 of value: a pass that does not add up to 232,000,000 bytes has lost
    // or repeated something.
    if (bytes != ENTRIES * 116) std::exit(1);
  }
  state.SetItemsProcessed(static_cast<int64_t>(entries));
}
BENCHMARK(scan)->UseRealTime()->Unit(benchmark::kMillisecond);

// What most reads of structured records are: from a key on, a few entries.
void scan_ten(benchmark::State& state) {
  Database& database = full_database();
  // One snapshot serves all iterations, unlike in `scan`, so only making the iterator, the seek
  // and the steps are timed. Items are scans here, not entries.
  peladb::Txn txn = database.db->begin_txn(peladb::IsolationLevel::Snapshot);
  uint64_t number = 0;
  for (auto _ : state) {
    const Key from = key_of(number++);
    peladb::DbIterator it = txn.range(database.family, peladb::Bound::included(view(from)), {});
    it.seek_to_first();
    // A scan that starts at one of the last keys ends early, so valid() is checked as well as the
    // count.
    for (int i = 0; i < 10 && it.valid(); ++i, it.next()) benchmark::DoNotOptimize(it.value());
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(scan_ten)->UseRealTime();

void commit_synced(benchmark::State& state) {
  static std::unique_ptr<Database> database;
  if (state.thread_index() == 0) {
    // The large database is closed first, so that its memory and background work don't weigh on
    // the commits.
    loaded.reset();
    ColumnFamilyConfig config;
    config.sync_mode = peladb::SyncMode::Full;
    database = std::make_unique<Database>(std::move(config));
  }
  // The thread's index fills the upper 32 bits, so threads never write the same key: thread 3
  // starts at 12,884,901,888.
  uint64_t number = static_cast<uint64_t>(state.thread_index()) << 32;
  for (auto _ : state) check(database->db->put(database->family, view(key_of(number++)), VALUE));
  // All threads have left the loop by now, as its end is a barrier. The next run begins with an
  // empty database.
  if (state.thread_index() == 0) database.reset();
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(commit_synced)->Threads(1)->Threads(8)->UseRealTime();

// One write to each of three families: three syncs with separate logs, one with the unified log.
void commit_synced_three_families(benchmark::State& state) {
  static std::unique_ptr<Database> database;
  static std::vector<ColumnFamilyRef> families;
  if (state.thread_index() == 0) {
    ColumnFamilyConfig config;
    peladb::Options options("");
    // Both are set, so that commits are synced whether the log is unified or separate.
    config.sync_mode = options.unified_sync_mode = peladb::SyncMode::Full;
    options.unified_memtable = state.range(0) != 0;
    database = std::make_unique<Database>(config, std::move(options));
    families = check(database->db->create_column_families({{"second", config}, {"third", config}}));
    // The family "data", which the constructor made, is the third.
    families.push_back(database->family);
  }
  uint64_t number = static_cast<uint64_t>(state.thread_index()) << 32;
  for (auto _ : state) {
    const Key key = key_of(number++);
    peladb::Txn txn = database->db->begin_txn(peladb::IsolationLevel::ReadCommitted);
    for (const ColumnFamilyRef& family : families) check(txn.put(family, view(key), VALUE));
    check(txn.commit());
  }
  if (state.thread_index() == 0) {
    // These references are static and would otherwise outlive the database they came from.
    families.clear();
    database.reset();
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(commit_synced_three_families)
    ->ArgName("unified")
    ->Arg(0)
    ->Arg(1)
    ->Threads(1)
    ->Threads(8)
    ->UseRealTime();

// A segment's keys lie together, at a place that a hash decides.
Key segment_key(uint64_t segment, uint64_t entry) {
  // Replacing the number by a big-endian entry makes the keys of a segment ascend with it. The
  // first half differs between segments, so their key ranges never overlap.
  Key key = key_of(segment);
  korvel::base::store_be64(key.data() + 8, entry);
  return key;
}

// With values of 100 bytes that shrink by half.
void ingest_segment(Database& database, uint64_t segment, uint64_t entries) {
  std::mt19937_64 random(segment);
  std::string value = VALUE;
  peladb::Ingestion ingestion = check(database.db->begin_ingestion(database.family));
  for (uint64_t entry = 0; entry < entries; ++entry) {
    // Six random words fill 48 of the 100 bytes; the other 52 remain 'v' and compress to almost
    // nothing. The generator is seeded with the segment, so its contents are the same in each run.
    for (size_t at = 0; at < 48; at += 8) korvel::base::store_be64(value.data() + at, random());
    check(ingestion.put(view(segment_key(segment, entry)), value));
  }
  check(ingestion.finish());
}

double heap_mib() {
  const struct mallinfo2 heap = mallinfo2();
  // Large allocations are mapped on their own and counted in `hblkhd`, not in `uordblks`. The sum
  // covers the whole process, so only differences between two calls say something about one
  // database.
  return static_cast<double>(heap.uordblks + heap.hblkhd) / (1 << 20);
}

// Every block has been read once.
struct CompressedDatabase : Database {
  CompressedDatabase(ColumnFamilyConfig config, peladb::Options options)
      : Database(std::move(config), std::move(options)) {
    ingest_segment(*this, 0, ENTRIES);
    check(db->compact_column_family(family));
    // Just 40 reads. What open tables need in memory is thus part of the baseline, and the rise
    // after it is mostly that of cached blocks.
    read_every(50'000);  // opens the tables
    heap_before_reads_mib = heap_mib();
    // The entries of the segment are consecutive, so a step of 16 reaches every block that holds
    // at least 16 of them, or about 1.9 kB. Smaller blocks would need a smaller step.
    read_every(16);
  }

  void read_every(uint64_t step) {
    for (uint64_t i = 0; i < ENTRIES; i += step) check(db->get(family, view(segment_key(0, i))));
  }

  double heap_before_reads_mib;
};

CompressedDatabase& compressed_database(int64_t cache_mib) {
  static std::mutex mutex;
  static std::map<int64_t, CompressedDatabase> databases;
  ColumnFamilyConfig config;
  config.compression = peladb::Compression::Lz4;
  peladb::Options options("");
  options.block_cache_bytes = cache_mib << 20;
  // The threads of a benchmark arrive together. The first makes the database under the lock while
  // the others wait. A map doesn't move its elements, so the returned reference stays valid when
  // the other cache size is added.
  const std::lock_guard lock(mutex);
  return databases.try_emplace(cache_mib, config, options).first->second;
}

// The blocks take 240 MiB: the larger cache holds them all.
void get_compressed(benchmark::State& state) {
  CompressedDatabase& database = compressed_database(state.range(0));
  RandomNumbers random(state);
  std::string value;
  for (auto _ : state) {
    check(database.db->get(database.family, view(segment_key(0, random.below(ENTRIES))), value));
  }
  state.SetItemsProcessed(state.iterations());
  // Counters are added up over the threads, so only one may set it.
  if (state.thread_index() == 0) {
    state.counters["heap_mib"] = heap_mib() - database.heap_before_reads_mib;
  }
}
BENCHMARK(get_compressed)
    ->ArgName("cache_mib")
    ->Arg(64)
    ->Arg(320)
    ->Threads(1)
    ->Threads(8)
    ->UseRealTime();

constexpr uint64_t LEVEL0_ENTRIES = 250'000;

// The same number of entries in that many tables, which stay in level 0 and open.
Database& level0_database(uint64_t tables) {
  static std::map<uint64_t, Database> databases;
  ColumnFamilyConfig config;
  // So high that the number of tables never starts a compaction, which would merge away what is to
  // be measured.
  config.l0_compaction_trigger = UINT32_MAX;
  peladb::Options options("");
  options.max_open_readers = tables;
  const auto [found, is_new] = databases.try_emplace(tables, config, options);
  // Only a new database is filled, with 1,000 tables of 250 entries or one of 250,000. There is no
  // lock as in compressed_database(), because the callers run with one thread.
  for (uint64_t segment = 0; is_new && segment < tables; ++segment) {
    ingest_segment(found->second, segment, LEVEL0_ENTRIES / tables);
  }
  return found->second;
}

void get_level0(benchmark::State& state) {
  const auto tables = static_cast<uint64_t>(state.range(0));
  Database& database = level0_database(tables);
  RandomNumbers random(state);
  std::string value;
  for (auto _ : state) {
    // The same limits as in level0_database(), so each key exists and a miss ends the process.
    const Key key = segment_key(random.below(tables), random.below(LEVEL0_ENTRIES / tables));
    check(database.db->get(database.family, view(key), value));
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(get_level0)->ArgName("tables")->Arg(1)->Arg(1000);

void scan_ten_level0(benchmark::State& state) {
  const auto tables = static_cast<uint64_t>(state.range(0));
  Database& database = level0_database(tables);
  peladb::Txn txn = database.db->begin_txn(peladb::IsolationLevel::Snapshot);
  RandomNumbers random(state);
  for (auto _ : state) {
    const uint64_t segment = random.below(tables);
    // Leaves room for ten entries: with 250 in a table, `first` is at most 239 and the range ends
    // before 249. Tables of ten entries or fewer would break the subtraction or the remainder.
    const uint64_t first = random.below(LEVEL0_ENTRIES / tables - 10);
    const Key from = segment_key(segment, first);
    const Key to = segment_key(segment, first + 10);
    peladb::DbIterator it = txn.range(database.family, peladb::Bound::included(view(from)),
                                      peladb::Bound::excluded(view(to)));
    for (it.seek_to_first(); it.valid(); it.next()) benchmark::DoNotOptimize(it.value());
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(scan_ten_level0)->ArgName("tables")->Arg(1)->Arg(1000);

// Installs 1,000 segments as fast as they can be written; the time is what compaction needs after
// the last one.
void drain_level0(benchmark::State& state) {
  Database database{ColumnFamilyConfig()};
  const auto stats = [&] { return database.db->column_family_stats(database.family); };
  // Compaction may already run during these 500,000 puts, which are not timed. The loop waits for
  // what is left of it.
  for (uint64_t segment = 0; segment < 1000; ++segment) ingest_segment(database, segment, 500);
  for (auto _ : state) {
    while (stats().pending_compaction_bytes != 0) {
      // The end is noticed up to about a millisecond late, which limits how short a time can be
      // measured.
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  }
  // The database is new, so this includes the compactions that ran while the segments were being
  // written.
  state.counters["jobs"] = static_cast<double>(stats().compactions);
}
BENCHMARK(drain_level0)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
