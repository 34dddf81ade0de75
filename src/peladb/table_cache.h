// The open tables of a database, found by table id and bounded in number and in the bytes that
// their indexes and filters keep in memory.
//
// Any number of threads may call it; a lookup takes one of 16 locks shared. No lock is held while a
// table is opened. A table that is evicted or removed closes when its last user lets go of it.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <shared_mutex>
#include <unordered_map>

#include "peladb/db_error.h"
#include "peladb/striped.h"
#include "peladb/table_reader.h"

namespace peladb {

class TableCache {
 public:
  // `max_open` of 0 acts as 1, `max_bytes` of 0 sets no byte budget.
  TableCache(uint64_t max_open, uint64_t max_bytes);

  Result<std::shared_ptr<TableReader>> get_or_open(const TableOpenRequest& request);
  // The removed table; nullptr when it was not cached.
  std::shared_ptr<TableReader> remove(uint64_t table_id);

  // At any time; takes effect at once.
  void set_max_bytes(uint64_t max_bytes);

  uint64_t open_tables() const { return open_.load(std::memory_order_relaxed); }
  uint64_t resident_bytes() const { return bytes_.load(std::memory_order_relaxed); }
  uint64_t hits() const { return hits_.sum(); }
  uint64_t misses() const { return misses_.sum(); }
  uint64_t evictions() const { return evictions_.load(std::memory_order_relaxed); }

 private:
  static constexpr size_t SHARDS = 16;

  struct Entry {
    std::shared_ptr<TableReader> table;
    uint64_t bytes = 0;
    // Set by lookups under the shared lock; an entry with it set survives one round of eviction.
    mutable std::atomic<bool> referenced = true;
  };
  struct alignas(64) Shard {
    mutable std::shared_mutex lock;
    std::unordered_map<uint64_t, Entry> entries;
  };

  std::shared_ptr<TableReader> find(uint64_t table_id);
  // Brings the cache back within its budgets, taking from the shard `start` first.
  void evict(size_t start);
  bool is_over_budget() const;
  bool evict_one(size_t start);

  const uint64_t max_open_;
  std::atomic<uint64_t> max_bytes_;
  std::array<Shard, SHARDS> shards_;
  std::atomic<uint64_t> open_ = 0;
  std::atomic<uint64_t> bytes_ = 0;
  StripedCounter hits_;
  StripedCounter misses_;
  std::atomic<uint64_t> evictions_ = 0;
};

}  // namespace peladb
