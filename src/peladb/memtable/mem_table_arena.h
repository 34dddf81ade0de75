// Memory for the entries of one memtable: handed out in pieces, given back only as a whole.
//
// Threads: any number may allocate at once. Each region keeps a block of its own, so threads that
// work in different regions do not meet; a lock is taken only when a block is used up.
#pragma once

#include <atomic>
#include <cstddef>
#include <mutex>
#include <vector>

namespace peladb {

class MemTableArena {
 public:
  // A stream of allocations with a block of its own. Must not outlive the arena.
  class Region {
   private:
    friend class MemTableArena;
    struct alignas(64) Block {
      std::atomic<size_t> used;
      size_t capacity;
    };
    std::atomic<Block*> block_{nullptr};
    size_t next_block_bytes_ = 1024;
  };

  MemTableArena() = default;
  ~MemTableArena();
  MemTableArena(const MemTableArena&) = delete;
  MemTableArena& operator=(const MemTableArena&) = delete;

  // `bytes` uninitialised bytes, aligned to 8. A region that is only asked for multiples of 64
  // gives whole cache lines.
  char* allocate(Region& region, size_t bytes) {
    bytes = (bytes + 7) & ~size_t{7};
    if (Region::Block* block = region.block_.load(std::memory_order_acquire)) [[likely]] {
      if (char* piece = take(*block, bytes)) [[likely]]
        return piece;
    }
    return allocate_slowly(region, bytes);
  }

 private:
  struct Chunk {
    char* begin;
    size_t capacity;
    size_t used;
  };

  static char* take(Region::Block& block, size_t bytes) {
    // The first load keeps `used` from growing without end while threads wait for a new block.
    if (block.used.load(std::memory_order_relaxed) + bytes > block.capacity) return nullptr;
    const size_t offset = block.used.fetch_add(bytes, std::memory_order_relaxed);
    if (offset + bytes > block.capacity) return nullptr;
    return reinterpret_cast<char*>(&block + 1) + offset;
  }

  char* allocate_slowly(Region& region, size_t bytes);
  char* carve(size_t bytes);
  Chunk new_chunk(size_t bytes);

  std::mutex mutex_;  // guards everything below and every region's `next_block_bytes_`
  std::vector<Chunk> chunks_;
  size_t next_chunk_bytes_ = size_t{32} << 10;
};

}  // namespace peladb
