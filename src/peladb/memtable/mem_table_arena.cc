#include "peladb/memtable/mem_table_arena.h"

#include <algorithm>
#include <cstdint>
#include <new>

#include <sys/mman.h>

namespace peladb {

namespace {

constexpr size_t PAGE_BYTES = 4096;
constexpr size_t HUGE_PAGE_BYTES = size_t{2} << 20;
constexpr size_t BLOCK_BYTES_MAX = size_t{32} << 10;
// A search touches a dozen entries spread over the whole table, each on a page of its own: chunks
// of the size of a huge page save most of the address translation.
constexpr size_t CHUNK_BYTES_MAX = HUGE_PAGE_BYTES;

}  // namespace

MemTableArena::~MemTableArena() {
  for (const Chunk& chunk : chunks_) munmap(chunk.begin, chunk.capacity);
}

char* MemTableArena::allocate_slowly(Region& region, size_t bytes) {
  const std::lock_guard lock(mutex_);
  Region::Block* block = region.block_.load(std::memory_order_relaxed);
  if (block != nullptr) {
    if (char* piece = take(*block, bytes)) return piece;
  }
  // Large entries get their own piece, so that the rest of the block stays in use.
  if (bytes > BLOCK_BYTES_MAX / 4) return carve(bytes);

  const size_t block_bytes = std::max(region.next_block_bytes_, bytes + sizeof(Region::Block));
  region.next_block_bytes_ = std::min(region.next_block_bytes_ * 2, BLOCK_BYTES_MAX);
  block = new (carve(block_bytes)) Region::Block{bytes, block_bytes - sizeof(Region::Block)};
  region.block_.store(block, std::memory_order_release);
  return reinterpret_cast<char*>(block + 1);
}

char* MemTableArena::carve(size_t bytes) {
  bytes = (bytes + 63) & ~size_t{63};
  if (chunks_.empty() || chunks_.back().capacity - chunks_.back().used < bytes) {
    if (bytes > CHUNK_BYTES_MAX / 4) {
      // Filed in front of the current chunk, which keeps its free rest.
      const Chunk own = new_chunk(bytes);
      chunks_.insert(chunks_.empty() ? chunks_.end() : chunks_.end() - 1, own);
      return own.begin;
    }
    chunks_.push_back(new_chunk(std::max(next_chunk_bytes_, bytes)));
    next_chunk_bytes_ = std::min(next_chunk_bytes_ * 2, CHUNK_BYTES_MAX);
  }
  Chunk& chunk = chunks_.back();
  char* piece = chunk.begin + chunk.used;
  chunk.used += bytes;
  return piece;
}

// Mapped rather than taken from the heap: a table's memory goes back to the system in one piece,
// and other allocations cannot hold on to it.
MemTableArena::Chunk MemTableArena::new_chunk(size_t bytes) {
  chunks_.reserve(chunks_.size() + 1);
  const size_t slack = bytes >= HUGE_PAGE_BYTES ? HUGE_PAGE_BYTES : 0;
  bytes = (bytes + PAGE_BYTES - 1) & ~(PAGE_BYTES - 1);
  void* mapped =
      mmap(nullptr, bytes + slack, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (mapped == MAP_FAILED) throw std::bad_alloc();
  char* begin = static_cast<char*>(mapped);
  if (slack != 0) {
    const size_t before = -reinterpret_cast<uintptr_t>(begin) & (HUGE_PAGE_BYTES - 1);
    if (before != 0) munmap(begin, before);
    begin += before;
    if (before != slack) munmap(begin + bytes, slack - before);
    madvise(begin, bytes, MADV_HUGEPAGE);
  }
  return {begin, bytes, 0};
}

}  // namespace peladb
