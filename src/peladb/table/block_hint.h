// What a search in a data block needs to know before it touches the block: where the entries end,
// and the beginnings of some keys in it with their places.
//
// A block that a point read wants is seldom in the processor's cache, and each look at another part
// of it waits for memory. With the hint, a single cache line, the first look is already at the
// right run of entries.
//
// Threads: any number may read a hint while one of them fills it.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "peladb/table/table_block.h"

namespace peladb {

class alignas(64) BlockHint {
 public:
  bool is_filled() const { return state_.load(std::memory_order_acquire) == State::Filled; }

  // All keys that the index sends to this block begin with the same `shared_bytes` bytes, in the
  // order of bytes. The first call counts; later ones do nothing.
  void fill(const TableBlock& block, size_t shared_bytes);

  // TableBlock::seek() for the block at `block_begin`; only when is_filled().
  TableBlock::Found seek(const char* block_begin, const KeyOrder& order, std::string_view key,
                         uint64_t sequence, TableEntry& entry, const char*& next) const;
  // That block, without its restart points.
  TableBlock entries(const char* block_begin) const {
    return TableBlock(block_begin, block_begin + entries_bytes_);
  }

 private:
  enum class State : uint8_t { Empty, Filling, Filled, Unsuitable };

  static constexpr size_t POINTS = 9;

  // Four bytes of the key behind the shared ones; where two keys' fragments differ, they order
  // them.
  static uint32_t fragment(std::string_view key, size_t shared_bytes) {
    return static_cast<uint32_t>(key_prefix(key.substr(std::min(shared_bytes, key.size()))) >> 32);
  }

  std::atomic<State> state_ = State::Empty;
  uint16_t shared_bytes_ = 0;
  uint32_t entries_bytes_ = 0;
  std::array<uint16_t, POINTS> offsets_;
  std::array<uint32_t, POINTS> fragments_;  // UINT32_MAX where there is no further point
};
static_assert(sizeof(BlockHint) == 64);

}  // namespace peladb
