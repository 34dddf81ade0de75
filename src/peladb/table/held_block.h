// A decompressed table block in memory, and how a reader keeps hold of one.
//
// A block belongs either to its one reader or to the block cache. Readers of a cached block pin it:
// they write its address to a slot of their own thread's stripe, where a reference count would be
// memory that all readers of the block fight over. The cache frees no block that a slot names.
//
// Threads: a HeldBlock belongs to one at a time; any number may pin the same block.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

namespace peladb {

// One allocation with its bytes, which follow it.
struct Block {
  struct Free {
    void operator()(Block* block) const { ::operator delete(block); }
  };
  using Owner = std::unique_ptr<Block, Free>;

  // The bytes are left to the caller.
  static Owner allocate(uint32_t size);
  static Owner copy_of(const Block& block);

  size_t capacity() const { return size_t{size} + spare_bytes; }
  char* bytes() { return reinterpret_cast<char*>(this + 1); }
  std::string_view view() const { return {reinterpret_cast<const char*>(this + 1), size}; }

  uint64_t table_id = 0;  // with the offset, what the cache knows it by
  uint64_t offset = 0;
  uint32_t size = 0;
  uint32_t spare_bytes = 0;                      // allocated behind `size`
  mutable std::atomic<bool> referenced = false;  // a block with this set survives one eviction
};

class HeldBlock {
 public:
  HeldBlock() = default;
  explicit HeldBlock(Block::Owner own) : block_(own.release()) {}
  HeldBlock(HeldBlock&& other) noexcept
      : block_(std::exchange(other.block_, nullptr)), pin_(std::exchange(other.pin_, nullptr)) {}
  HeldBlock& operator=(HeldBlock&& other) noexcept {
    std::swap(block_, other.block_);
    std::swap(pin_, other.pin_);
    return *this;
  }
  ~HeldBlock() {
    if (pin_ != nullptr) {
      pin_->store(nullptr, std::memory_order_release);
    } else if (block_ != nullptr) {
      Block::Free()(block_);
    }
  }

  // Holds nothing when the stripe has no slot to spare. The block is not touched: the caller may
  // use it once it has seen, after this call, that the cache has not given it up yet.
  static HeldBlock pin(Block* block);
  // Every block that is pinned now, in ascending order.
  static std::vector<const Block*> pinned_blocks();

  explicit operator bool() const { return block_ != nullptr; }
  std::string_view view() const { return block_->view(); }

 private:
  Block* block_ = nullptr;
  std::atomic<const Block*>* pin_ = nullptr;  // none for a block of its own
};

}  // namespace peladb
