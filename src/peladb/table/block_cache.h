// The cache of decompressed table blocks, shared by every column family of a database.
//
// Only blocks that cannot be read in place get here: compressed ones, and those of tiers whose
// files cannot be mapped. Any number of threads may call it; a lookup takes one of 16 locks shared.
// Blocks are immutable and shared by reference, so an evicted one lives on with its last reader.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <shared_mutex>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "peladb/common/striped.h"

namespace peladb {

// An immutable run of bytes with shared ownership; empty and without bytes when default-made.
class SharedBlock {
 public:
  SharedBlock() = default;
  SharedBlock(std::shared_ptr<const char[]> bytes, size_t length)
      : bytes_(std::move(bytes)), length_(length) {}

  explicit operator bool() const { return bytes_ != nullptr; }
  std::string_view view() const { return {bytes_.get(), length_}; }
  size_t size() const { return length_; }

 private:
  std::shared_ptr<const char[]> bytes_;
  size_t length_ = 0;
};

class BlockCache {
 public:
  // A budget of 0 or less makes a cache that keeps nothing.
  explicit BlockCache(int64_t capacity_bytes);

  // The block at `offset` of the table's key file; without bytes when it is not cached.
  SharedBlock get(uint64_t table_id, uint64_t offset) const;
  // Keeps the cached block when there is one already.
  void insert(uint64_t table_id, uint64_t offset, SharedBlock block);

  uint64_t hits() const { return hits_.sum(); }
  uint64_t misses() const { return misses_.sum(); }

 private:
  static constexpr size_t SHARDS = 16;

  struct Key {
    uint64_t table_id;
    uint64_t offset;
    bool operator==(const Key&) const = default;
  };
  struct KeyHash {
    size_t operator()(const Key& key) const;
  };
  struct Entry {
    SharedBlock block;
    // Set by lookups under the shared lock; an entry with it set survives one eviction.
    mutable std::atomic<bool> referenced = false;
  };
  struct alignas(64) Shard {
    mutable std::shared_mutex lock;
    std::unordered_map<Key, Entry, KeyHash> entries;
    std::deque<Key> queue;  // in the order in which they are looked at for eviction
    size_t used_bytes = 0;
  };

  static size_t shard_of(const Key& key);

  size_t shard_capacity_bytes_;  // 0: the cache is off
  std::array<Shard, SHARDS> shards_;
  mutable StripedCounter hits_;
  mutable StripedCounter misses_;
};

}  // namespace peladb
