// The whole engine: 2 million entries with 16-byte keys and 100-byte values, written, read and
// scanned in one database, and synced commits of small writes in another.
//
// The directories lie under TMPDIR; put that on the disk that is to be measured.

#include <array>
#include <cstdint>
#include <cstdlib>
#include <iostream>
#include <memory>
#include <string>
#include <string_view>

#include <benchmark/benchmark.h>

#include "base/bytes.h"
#include "base/temp_dir.h"
#include "peladb/db.h"

namespace {

using peladb::ColumnFamilyConfig;
using peladb::ColumnFamilyRef;
using peladb::Db;

constexpr uint64_t ENTRIES = 2'000'000;

const std::string VALUE(100, 'v');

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
  uint64_t mixed = (number + 1) * 0x9E3779B97F4A7C15;
  mixed ^= mixed >> 32;
  mixed *= 0xD6E8FEB86659FD93;
  Key key;
  korvel::base::store_be64(key.data(), mixed);
  korvel::base::store_be64(key.data() + 8, number);
  return key;
}

struct Database {
  explicit Database(ColumnFamilyConfig config)
      : db(check(Db::open(peladb::Options(dir.file("db"))))),
        family(check(db->create_column_families({{"data", std::move(config)}}))[0]) {}

  korvel::base::TempDir dir;
  std::shared_ptr<Db> db;
  ColumnFamilyRef family;
};

std::unique_ptr<Database> loaded;

void put_random(benchmark::State& state) {
  loaded.reset();
  loaded = std::make_unique<Database>(ColumnFamilyConfig());
  uint64_t number = 0;
  for (auto _ : state) check(loaded->db->put(loaded->family, view(key_of(number++)), VALUE));
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(put_random)->Iterations(ENTRIES)->UseRealTime();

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
  uint64_t random = 88172645463325252 + static_cast<uint64_t>(state.thread_index()) * 77;
  std::string value;
  for (auto _ : state) {
    random ^= random << 13;
    random ^= random >> 7;
    random ^= random << 17;
    check(database.db->get(database.family, view(key_of(random % ENTRIES)), value));
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(get_random)->Threads(1)->Threads(8)->UseRealTime();

void get_absent(benchmark::State& state) {
  Database& database = full_database();
  std::string value;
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
    if (bytes != ENTRIES * 116) std::exit(1);
  }
  state.SetItemsProcessed(static_cast<int64_t>(entries));
}
BENCHMARK(scan)->UseRealTime()->Unit(benchmark::kMillisecond);

// What most reads of structured records are: from a key on, a few entries.
void scan_ten(benchmark::State& state) {
  Database& database = full_database();
  peladb::Txn txn = database.db->begin_txn(peladb::IsolationLevel::Snapshot);
  uint64_t number = 0;
  for (auto _ : state) {
    const Key from = key_of(number++);
    peladb::DbIterator it = txn.range(database.family, peladb::Bound::included(view(from)), {});
    it.seek_to_first();
    for (int i = 0; i < 10 && it.valid(); ++i, it.next()) benchmark::DoNotOptimize(it.value());
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(scan_ten)->UseRealTime();

void commit_synced(benchmark::State& state) {
  static std::unique_ptr<Database> database;
  if (state.thread_index() == 0) {
    loaded.reset();
    ColumnFamilyConfig config;
    config.sync_mode = peladb::SyncMode::Full;
    database = std::make_unique<Database>(std::move(config));
  }
  uint64_t number = static_cast<uint64_t>(state.thread_index()) << 32;
  for (auto _ : state) check(database->db->put(database->family, view(key_of(number++)), VALUE));
  if (state.thread_index() == 0) database.reset();
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(commit_synced)->Threads(1)->Threads(8)->UseRealTime();

}  // namespace
