// The open tables of a database, found by the id of their request and bounded in number and in the
// bytes that their indexes and filters keep in memory.
//
// Any number of threads may call it. No lock is held while a table is opened. A table that is
// evicted or removed closes when its last user lets go of it.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <shared_mutex>
#include <unordered_map>
#include <vector>

#include "peladb/common/db_error.h"
#include "peladb/common/striped.h"
#include "peladb/table/table_reader.h"

namespace peladb {

// The place of one table in the cache. Every point read asks for the same few tables of level 0, so
// a table's handle keeps the place itself: a read then finds the open table without a lookup, and
// without writing to memory that other threads' reads write to.
class TableSlot {
 public:
  // The open table; nullptr while there is none in the cache.
  std::shared_ptr<const TableReader> load() const {
    const StripedRef<TableReader>* const table = table_.load(std::memory_order_acquire);
    return table == nullptr ? nullptr : table->load();
  }

 private:
  friend class TableCache;

  // Only under the lock of the table's shard.
  void store(std::shared_ptr<const TableReader> table);

  std::atomic<const StripedRef<TableReader>*> table_ = nullptr;
  std::unique_ptr<StripedRef<TableReader>> storage_;  // made when the table is first opened
};

class TableCache {
 public:
  // `max_open` of 0 acts as 1, `max_bytes` of 0 sets no byte budget.
  TableCache(uint64_t max_open, uint64_t max_bytes);

  Result<std::shared_ptr<const TableReader>> get_or_open(const TableOpenRequest& request);
  // The removed table; nullptr when it was not cached.
  std::shared_ptr<const TableReader> remove(uint64_t table_id);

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
    std::shared_ptr<const TableReader> table;
    std::vector<std::shared_ptr<TableSlot>> slots;  // all that have the table
    uint64_t bytes = 0;
  };
  using Entries = std::unordered_map<uint64_t, Entry>;
  struct alignas(64) Shard {
    mutable std::shared_mutex lock;
    Entries entries;
  };

  // The cached table, nullptr when it has to be opened.
  std::shared_ptr<const TableReader> find(const TableOpenRequest& request);
  // Lets later reads find the table in `slot`. The shard's lock is held.
  static void attach(Entry& entry, const std::shared_ptr<TableSlot>& slot);
  // Takes a table out of its shard, whose lock is held. The result goes after the lock is released:
  // it may be the last reference.
  std::shared_ptr<const TableReader> take_out(Shard& shard, Entries::iterator entry);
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
