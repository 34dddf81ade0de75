#include "peladb/table/block_cache.h"

#include <algorithm>
#include <iterator>
#include <ranges>
#include <utility>

namespace peladb {

namespace {

// So that an insert into a shard of blocks that were all read lately still ends soon.
constexpr int SECOND_CHANCES_MAX = 32;

// Room for two blocks of the usual size, so that a bucket is hardly ever full.
constexpr size_t BYTES_PER_BUCKET = 8 << 10;
constexpr size_t BUCKETS_PER_SHARD_MAX = 1 << 16;

// Evicted blocks are reclaimed together, since that takes a look at all pins. They may take this
// part of the budget before, and as much again until they are used.
constexpr size_t EVICTED_SHARE = 48;
constexpr size_t EVICTED_BYTES_MAX = 512 << 10;

// Of the unused blocks so many are tried, and one is taken that is at most an eighth too large.
constexpr size_t UNUSED_TRIES_MAX = 8;
constexpr size_t SPARE_SHARE = 8;

size_t charge_of(const Block& block) {
  constexpr size_t ALLOCATOR_BYTES = 16;
  return sizeof(Block) + block.capacity() + ALLOCATOR_BYTES + sizeof(Block::Owner);
}

// Whether it is the block asked for, which then counts as read.
bool claim(const Block& block, uint64_t table_id, uint64_t offset) {
  if (block.table_id != table_id || block.offset != offset) return false;
  if (!block.referenced.load(std::memory_order_relaxed)) {
    block.referenced.store(true, std::memory_order_relaxed);
  }
  return true;
}

// For a block that cannot be evicted meanwhile.
HeldBlock pin_or_copy(Block& block) {
  HeldBlock pinned = HeldBlock::pin(&block);
  return pinned ? std::move(pinned) : HeldBlock(Block::copy_of(block));
}

}  // namespace

BlockCache::BlockCache(int64_t capacity_bytes) {
  if (capacity_bytes <= 0) return;
  const size_t shard_bytes = static_cast<size_t>(capacity_bytes) / SHARDS;
  buckets_per_shard_ = std::clamp<size_t>(shard_bytes / BYTES_PER_BUCKET, 1, BUCKETS_PER_SHARD_MAX);
  evicted_bytes_max_ = std::min(shard_bytes / EVICTED_SHARE, EVICTED_BYTES_MAX);
  const size_t other_bytes = buckets_per_shard_ * sizeof(Bucket) + 2 * evicted_bytes_max_;
  queued_bytes_max_ = shard_bytes - std::min(shard_bytes, other_bytes);
  buckets_ = std::vector<Bucket>(SHARDS * buckets_per_shard_);
}

BlockCache::Place BlockCache::place_of(uint64_t table_id, uint64_t offset) {
  const uint64_t key = offset ^ (table_id * 0x100000001B3);
  const size_t shard = (key ^ (key >> 33)) % SHARDS;
  const uint64_t hash = key * 0x9E3779B97F4A7C15;
  const size_t bucket = ((hash >> 32) * buckets_per_shard_) >> 32;
  return {shards_[shard], buckets_[shard * buckets_per_shard_ + bucket],
          static_cast<uint8_t>(hash >> 32)};
}

HeldBlock BlockCache::get(uint64_t table_id, uint64_t offset) {
  if (buckets_.empty()) return {};
  HeldBlock block = find(table_id, offset);
  (block ? hits_ : misses_).add();
  return block;
}

HeldBlock BlockCache::find(uint64_t table_id, uint64_t offset) {
  const Place place = place_of(table_id, offset);
  for (size_t way = 0; way < WAYS; ++way) {
    if (place.bucket.tags[way].load(std::memory_order_relaxed) != place.tag) continue;
    Block* const block = place.bucket.blocks[way].load(std::memory_order_relaxed);
    if (block == nullptr) continue;
    HeldBlock held = HeldBlock::pin(block);
    if (!held) [[unlikely]] {
      const std::lock_guard lock(place.shard.mutex);
      return find_locked(place, table_id, offset);
    }
    // Still there after it was pinned: whoever evicts it from now on finds the pin.
    if (place.bucket.blocks[way].load() == block && claim(*block, table_id, offset)) return held;
  }
  return {};
}

HeldBlock BlockCache::find_locked(const Place& place, uint64_t table_id, uint64_t offset) {
  for (size_t way = 0; way < WAYS; ++way) {
    if (place.bucket.tags[way].load(std::memory_order_relaxed) != place.tag) continue;
    Block* const block = place.bucket.blocks[way].load(std::memory_order_relaxed);
    if (block != nullptr && claim(*block, table_id, offset)) return pin_or_copy(*block);
  }
  return {};
}

Block::Owner BlockCache::allocate(uint64_t table_id, uint64_t offset, uint32_t size) {
  if (buckets_.empty()) return Block::allocate(size);
  Shard& shard = place_of(table_id, offset).shard;
  std::unique_lock lock(shard.mutex);
  for (Block::Owner& unused :
       shard.unused | std::views::reverse | std::views::take(UNUSED_TRIES_MAX)) {
    const size_t capacity = unused->capacity();
    if (capacity < size || capacity - size > size / SPARE_SHARE) continue;
    Block::Owner block = std::exchange(unused, std::move(shard.unused.back()));
    shard.unused.pop_back();
    block->size = size;
    block->spare_bytes = static_cast<uint32_t>(capacity - size);
    block->referenced.store(false, std::memory_order_relaxed);
    return block;
  }
  lock.unlock();
  return Block::allocate(size);
}

HeldBlock BlockCache::insert(uint64_t table_id, uint64_t offset, Block::Owner block) {
  if (buckets_.empty()) return HeldBlock(std::move(block));
  block->table_id = table_id;
  block->offset = offset;
  const Place place = place_of(table_id, offset);
  std::unique_lock lock(place.shard.mutex);
  if (HeldBlock cached = find_locked(place, table_id, offset)) return cached;
  HeldBlock held = pin_or_copy(*block);
  link(place, std::move(block));
  evict_to_budget(place.shard);
  if (place.shard.newly_evicted_bytes > evicted_bytes_max_) {
    place.shard.newly_evicted_bytes = 0;
    std::vector<Block::Owner> evicted = std::exchange(place.shard.evicted, {});
    lock.unlock();
    reclaim_unpinned(place.shard, std::move(evicted));
  }
  return held;
}

// In a full bucket it takes the place of another, which stays in the queue until it is evicted.
void BlockCache::link(const Place& place, Block::Owner block) {
  auto& blocks = place.bucket.blocks;
  size_t way = 0;
  while (way < WAYS && blocks[way].load(std::memory_order_relaxed) != nullptr) ++way;
  if (way == WAYS) way = place.tag % WAYS;
  Block* const linked = place.shard.queue.emplace_back(std::move(block)).get();
  place.shard.queued_bytes += charge_of(*linked);
  place.bucket.tags[way].store(place.tag, std::memory_order_relaxed);
  blocks[way].store(linked);
}

void BlockCache::evict_to_budget(Shard& shard) {
  int second_chances = 0;
  while (shard.queued_bytes > queued_bytes_max_ && shard.queue.size() > 1) {
    Block& oldest = *shard.queue.front();
    if (oldest.referenced.load(std::memory_order_relaxed) && second_chances < SECOND_CHANCES_MAX) {
      ++second_chances;
      oldest.referenced.store(false, std::memory_order_relaxed);
      shard.queue.push_back(std::move(shard.queue.front()));
    } else {
      shard.evicted.push_back(std::move(shard.queue.front()));
      for (auto& way : place_of(oldest.table_id, oldest.offset).bucket.blocks) {
        if (way.load(std::memory_order_relaxed) == &oldest) way.store(nullptr);
      }
      shard.queued_bytes -= charge_of(oldest);
      shard.newly_evicted_bytes += charge_of(oldest);
    }
    shard.queue.pop_front();
  }
}

// Running out of memory ends the process: unwinding would free blocks under their readers.
void BlockCache::reclaim_unpinned(Shard& shard, std::vector<Block::Owner> evicted) noexcept {
  const std::vector<const Block*> pinned = HeldBlock::pinned_blocks();
  const auto still_read = std::ranges::partition(evicted, [&](const Block::Owner& block) {
    return !std::ranges::binary_search(pinned, block.get());
  });
  const std::lock_guard lock(shard.mutex);
  std::ranges::move(still_read, std::back_inserter(shard.evicted));
  evicted.erase(still_read.begin(), still_read.end());
  shard.unused.swap(evicted);  // what found no use since the last time is freed, after the lock
}

}  // namespace peladb
