// The block index of an open table, in memory: which data block can hold a version of a key.
//
// Every point read searches it, so the search runs over a flat array of numbers: 8 bytes of each
// separator, taken behind the prefix that all of them share. Immutable once built; any thread may
// search.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "peladb/common/comparator.h"
#include "peladb/table/table_format.h"

namespace peladb {

class TableIndex {
 public:
  // (separator, sequence) is at or behind every entry of the block in table order, and before every
  // entry of the next one.
  struct Entry {
    std::string_view separator;
    uint64_t sequence;
    BlockSpan block;
  };

  // The comparator outlives the index.
  explicit TableIndex(const Comparator& comparator) : order_(comparator) {}

  void add(const Entry& entry);
  // After the last add().
  void finish();

  size_t size() const { return spans_.size(); }
  bool empty() const { return spans_.empty(); }
  Entry operator[](size_t block) const;
  const BlockSpan& span(size_t block) const { return spans_[block]; }
  // How many leading bytes are the same in every key that find() sends to the block. Only for
  // bytewise orders.
  size_t shared_bytes(size_t block) const;
  uint64_t separator_bytes() const { return separators_.size(); }

  // The first block that can hold an entry at or after (key, sequence); size() when there is none.
  size_t find(std::string_view key, uint64_t sequence) const;

 private:
  // What is left to compare where the prefixes are equal.
  struct Bound {
    uint64_t sequence;
    size_t separator_end;  // in separators_, where the next block's begins
  };

  std::string_view separator(size_t block) const;
  bool is_before(size_t block, std::string_view key, uint64_t sequence) const;
  // The first block in [begin, end) that is not before the target.
  size_t bisect(size_t begin, size_t end, std::string_view key, uint64_t sequence) const;

  KeyOrder order_;
  size_t shared_bytes_ = 0;         // how many leading bytes all separators share
  std::vector<uint64_t> prefixes_;  // key_prefix() behind those; only for bytewise orders
  std::vector<BlockSpan> spans_;
  std::vector<Bound> bounds_;
  std::string separators_;
};

}  // namespace peladb
