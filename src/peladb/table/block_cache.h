// The cache of decompressed table blocks, shared by every column family of a database.
//
// Only blocks that cannot be read in place get here: compressed ones, and those of tiers whose
// files cannot be mapped. Each was verified on its way in.
//
// Threads: any. A hit takes no lock and writes to nothing that other threads use (held_block.h); an
// insert takes the lock of one of 16 shards.
// Lifetime: a block that is handed out stays readable when it is evicted, but not beyond the cache.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <mutex>
#include <vector>

#include "peladb/common/striped.h"
#include "peladb/table/held_block.h"

namespace peladb {

class BlockCache {
 public:
  // The budget covers the blocks, the index and evicted blocks that wait to be used again. One of 0
  // or less makes a cache that keeps nothing.
  explicit BlockCache(int64_t capacity_bytes);

  // The block at `offset` of the table's key file; nothing when it is not cached.
  HeldBlock get(uint64_t table_id, uint64_t offset);
  // Memory for a block that will be inserted there: that of an evicted one where it fits. Through
  // the allocator the cache would wander from one thread's arena to the other's, and stay in both.
  Block::Owner allocate(uint64_t table_id, uint64_t offset, uint32_t size);
  // Keeps the cached block when there is one already. Returns either.
  HeldBlock insert(uint64_t table_id, uint64_t offset, Block::Owner block);

  uint64_t hits() const { return hits_.sum(); }
  uint64_t misses() const { return misses_.sum(); }

 private:
  static constexpr size_t SHARDS = 16;
  static constexpr size_t WAYS = 7;

  // The blocks of one hash value, in one cache line. A tag is a further byte of a block's hash: it
  // spares a lookup the other blocks. Written under the lock of its shard.
  struct alignas(64) Bucket {
    std::array<std::atomic<Block*>, WAYS> blocks{};
    std::array<std::atomic<uint8_t>, WAYS> tags{};
  };
  struct alignas(STRIPE_ALIGNMENT) Shard {
    std::mutex mutex;                // guards the rest
    std::deque<Block::Owner> queue;  // in the order in which they are looked at for eviction
    size_t queued_bytes = 0;
    std::vector<Block::Owner> evicted;  // no bucket names them, but a reader may still
    size_t newly_evicted_bytes = 0;     // since the last look at the pins
    std::vector<Block::Owner> unused;   // evicted, and found unpinned by that look
  };
  struct Place {
    Shard& shard;
    Bucket& bucket;
    uint8_t tag;
  };

  Place place_of(uint64_t table_id, uint64_t offset);
  HeldBlock find(uint64_t table_id, uint64_t offset);
  // The shard's lock is held for these three.
  static HeldBlock find_locked(const Place& place, uint64_t table_id, uint64_t offset);
  static void link(const Place& place, Block::Owner block);
  void evict_to_budget(Shard& shard);
  static void reclaim_unpinned(Shard& shard, std::vector<Block::Owner> evicted) noexcept;

  size_t buckets_per_shard_ = 0;  // 0: the cache is off
  size_t queued_bytes_max_ = 0;   // for each shard, like the next
  size_t evicted_bytes_max_ = 0;
  std::vector<Bucket> buckets_;
  std::array<Shard, SHARDS> shards_;
  StripedCounter hits_;
  StripedCounter misses_;
};

}  // namespace peladb
