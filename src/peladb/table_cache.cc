/*
 * Finds a table in the shard given by its id modulo SHARDS and opens it only on a miss, looking
 * again under the exclusive lock before it goes in. The counts of open tables and bytes span all
 * shards, so the budgets hold for the cache as a whole. While one is exceeded, eviction takes
 * single tables from the first shard that has any, counted from a given one.
 */
#include "peladb/table_cache.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "base/result.h"

namespace peladb {

namespace {

// One call closes at most this many tables; the next one goes on.
constexpr int EVICTIONS_MAX = 4097;

}  // namespace

TableCache::TableCache(uint64_t max_open, uint64_t max_bytes)
    : max_open_(std::max<uint64_t>(max_open, 1)), max_bytes_(max_bytes) {}

std::shared_ptr<TableReader> TableCache::find(uint64_t table_id) {
  const Shard& shard = shards_[table_id % SHARDS];
  const std::shared_lock guard(shard.lock);
  const auto found = shard.entries.find(table_id);
  if (found == shard.entries.end()) return nullptr;
  const Entry& entry = found->second;
  // Loading first spares a write to memory that other readers share when the mark is already set.
  if (!entry.referenced.load(std::memory_order_relaxed)) {
    entry.referenced.store(true, std::memory_order_relaxed);
  }
  return entry.table;
}

Result<std::shared_ptr<TableReader>> TableCache::get_or_open(const TableOpenRequest& request) {
  if (auto cached = find(request.id)) {
    hits_.add();
    return cached;
  }
  KORVEL_TRY(table, TableReader::open(request));
  misses_.add();
  const size_t shard_number = request.id % SHARDS;
  {
    Shard& shard = shards_[shard_number];
    const std::unique_lock guard(shard.lock);
    // Two threads can miss the same id at once. The second finds the entry here, returns its table
    // and drops the one it opened, which still counts as a miss.
    const auto [inserted, is_new] = shard.entries.try_emplace(request.id);
    Entry& entry = inserted->second;
    if (!is_new) {  // another thread was faster
      entry.referenced.store(true, std::memory_order_relaxed);
      return entry.table;
    }
    entry.table = table;
    entry.bytes = table->resident_bytes();
    open_.fetch_add(1, std::memory_order_relaxed);
    bytes_.fetch_add(entry.bytes, std::memory_order_relaxed);
  }
  // Only after the block above has released its lock, since evict_one() locks the same shard
  // again. Over budget, a new table that is alone there is itself the victim; the caller keeps it
  // through its own pointer.
  evict(shard_number);
  return table;
}

std::shared_ptr<TableReader> TableCache::remove(uint64_t table_id) {
  Shard& shard = shards_[table_id % SHARDS];
  const std::unique_lock guard(shard.lock);
  const auto found = shard.entries.find(table_id);
  if (found == shard.entries.end()) return nullptr;
  std::shared_ptr<TableReader> table = std::move(found->second.table);
  bytes_.fetch_sub(found->second.bytes, std::memory_order_relaxed);
  open_.fetch_sub(1, std::memory_order_relaxed);
  shard.entries.erase(found);
  return table;
}

void TableCache::set_max_bytes(uint64_t max_bytes) {
  max_bytes_.store(max_bytes, std::memory_order_relaxed);
  evict(0);
}

bool TableCache::is_over_budget() const {
  const uint64_t open = open_.load(std::memory_order_relaxed);
  if (open > max_open_) return true;
  const uint64_t max_bytes = max_bytes_.load(std::memory_order_relaxed);
  // One table stays open however large it is.
  return open >= 2 && max_bytes != 0 && bytes_.load(std::memory_order_relaxed) > max_bytes;
}

void TableCache::evict(size_t start) {
  for (int i = 0; i < EVICTIONS_MAX && is_over_budget(); ++i) {
    if (!evict_one(start)) return;
  }
}

bool TableCache::evict_one(size_t start) {
  for (size_t i = 0; i < SHARDS; ++i) {
    Shard& shard = shards_[(start + i) % SHARDS];
    std::shared_ptr<TableReader> closing;  // after the lock is released
    const std::unique_lock guard(shard.lock);
    if (shard.entries.empty()) continue;
    // Marks are cleared on the way to the first entry without one. With three entries all marked,
    // all three are cleared, nothing is found, and the first one goes.
    auto victim = std::ranges::find_if(shard.entries, [](const auto& item) {
      return !item.second.referenced.exchange(false, std::memory_order_relaxed);
    });
    if (victim == shard.entries.end()) victim = shard.entries.begin();
    closing = std::move(victim->second.table);
    bytes_.fetch_sub(victim->second.bytes, std::memory_order_relaxed);
    open_.fetch_sub(1, std::memory_order_relaxed);
    evictions_.fetch_add(1, std::memory_order_relaxed);
    shard.entries.erase(victim);
    return true;
  }
  return false;
}

}  // namespace peladb
