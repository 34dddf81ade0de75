// A decompressed data block: entries in table order, and the restart points that let a search skip
// most of them. Point reads and iterators search blocks through it.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string_view>

#include "base/bytes.h"
#include "peladb/common/comparator.h"
#include "peladb/table/table_entry.h"

namespace peladb {

// A view; the bytes behind it outlive it.
class TableBlock {
 public:
  enum class Found : uint8_t { Entry, End, Malformed };

  TableBlock() = default;
  // Entries alone, without restart points.
  TableBlock(const char* begin, const char* end) : begin_(begin), end_(end) {}

  // None when the restart array does not fit the block.
  static std::optional<TableBlock> parse(std::string_view bytes, bool has_restarts) {
    TableBlock block(bytes.data(), bytes.data() + bytes.size());
    if (!has_restarts) return block;
    if (bytes.size() < 4) return std::nullopt;
    const uint32_t count = korvel::base::load_le32(block.end_ - 4);
    if (count > (bytes.size() - 4) / 4) return std::nullopt;
    block.restart_count_ = count;
    block.end_ -= 4 + size_t{4} * count;
    return block;
  }

  const char* begin() const { return begin_; }
  // Where the entries end.
  const char* end() const { return end_; }
  uint32_t restart_count() const { return restart_count_; }
  // The entry at a restart point; nullptr when the array names no place in the block.
  const char* restart_point(uint32_t number) const {
    const uint32_t offset = korvel::base::load_le32(end_ + size_t{4} * number);
    return offset < static_cast<size_t>(end_ - begin_) ? begin_ + offset : nullptr;
  }

  // In table order.
  static bool is_before(const KeyOrder& order, const TableEntry& entry, std::string_view key,
                        uint64_t sequence) {
    const int difference = order.compare(entry.key, key);
    return difference < 0 || (difference == 0 && entry.sequence > sequence);
  }

  // Finds the first entry at or after (key, sequence) and sets `next` to the one behind it.
  Found seek(const KeyOrder& order, std::string_view key, uint64_t sequence, TableEntry& entry,
             const char*& next) const {
    const char* at = begin_;
    uint32_t low = 0;
    // The block is seldom in the processor's cache: fetch all that the search may look at side by
    // side instead of one after the other.
    for (uint32_t i = 0; i < std::min(restart_count_, PREFETCHED_RESTARTS_MAX); ++i) {
      if (const char* const point = restart_point(i)) __builtin_prefetch(point);
    }
    for (uint32_t high = restart_count_ < 2 ? 0 : restart_count_; low < high;) {
      const uint32_t middle = low + (high - low) / 2;
      const char* const point = restart_point(middle);
      if (point == nullptr || decode_table_entry(point, end_, entry) == nullptr) {
        return Found::Malformed;
      }
      if (is_before(order, entry, key, sequence)) {
        at = point;
        low = middle + 1;
      } else {
        high = middle;
      }
    }
    return seek_from(at, order, key, sequence, entry, next);
  }

  // The same from the entry at `at`, which is not behind the wanted one.
  Found seek_from(const char* at, const KeyOrder& order, std::string_view key, uint64_t sequence,
                  TableEntry& entry, const char*& next) const {
    for (int line = 1; line < PREFETCHED_LINES; ++line) __builtin_prefetch(at + 64 * line);
    while (at != end_) {
      at = decode_table_entry(at, end_, entry);
      if (at == nullptr) return Found::Malformed;
      if (!is_before(order, entry, key, sequence)) {
        next = at;
        return Found::Entry;
      }
    }
    return Found::End;
  }

 private:
  static constexpr uint32_t PREFETCHED_RESTARTS_MAX = 16;
  static constexpr int PREFETCHED_LINES = 12;

  const char* begin_ = nullptr;
  const char* end_ = nullptr;
  uint32_t restart_count_ = 0;
};

}  // namespace peladb
