#include "peladb/table/block_cache.h"

#include <algorithm>
#include <mutex>

namespace peladb {

namespace {

// So that an insert into a shard of blocks that were all read lately still ends soon.
constexpr int SECOND_CHANCES_MAX = 32;

}  // namespace

BlockCache::BlockCache(int64_t capacity_bytes)
    : shard_capacity_bytes_(
          capacity_bytes <= 0 ? 0
                              : std::max<size_t>(static_cast<size_t>(capacity_bytes) / SHARDS, 1)) {
}

size_t BlockCache::KeyHash::operator()(const Key& key) const {
  uint64_t hash = (key.offset ^ (key.table_id * 0x9E3779B97F4A7C15)) * 0xBF58476D1CE4E5B9;
  return hash ^ (hash >> 32);
}

size_t BlockCache::shard_of(const Key& key) {
  const uint64_t hash = key.offset ^ (key.table_id * 0x100000001B3);
  return (hash ^ (hash >> 33)) % SHARDS;
}

SharedBlock BlockCache::get(uint64_t table_id, uint64_t offset) const {
  if (shard_capacity_bytes_ == 0) return {};
  const Key key{table_id, offset};
  const Shard& shard = shards_[shard_of(key)];
  SharedBlock block;
  {
    const std::shared_lock guard(shard.lock);
    if (const auto found = shard.entries.find(key); found != shard.entries.end()) {
      const Entry& entry = found->second;
      if (!entry.referenced.load(std::memory_order_relaxed)) {
        entry.referenced.store(true, std::memory_order_relaxed);
      }
      block = entry.block;
    }
  }
  (block ? hits_ : misses_).add();
  return block;
}

void BlockCache::insert(uint64_t table_id, uint64_t offset, SharedBlock block) {
  if (shard_capacity_bytes_ == 0) return;
  const Key key{table_id, offset};
  Shard& shard = shards_[shard_of(key)];
  const std::unique_lock guard(shard.lock);
  const auto [inserted, is_new] = shard.entries.try_emplace(key);
  if (!is_new) {
    inserted->second.referenced.store(true, std::memory_order_relaxed);
    return;
  }
  shard.used_bytes += block.size();
  inserted->second.block = std::move(block);
  shard.queue.push_back(key);

  int second_chances = 0;
  while (shard.used_bytes > shard_capacity_bytes_ && shard.entries.size() > 1) {
    const Key oldest = shard.queue.front();
    shard.queue.pop_front();
    const auto victim = shard.entries.find(oldest);
    if (victim->second.referenced.load(std::memory_order_relaxed) &&
        second_chances < SECOND_CHANCES_MAX) {
      ++second_chances;
      victim->second.referenced.store(false, std::memory_order_relaxed);
      shard.queue.push_back(oldest);
    } else {
      shard.used_bytes -= victim->second.block.size();
      shard.entries.erase(victim);
    }
  }
}

}  // namespace peladb
