// The bounded posting blocks of one query term, as top-k evaluation walks them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace korvel::index {

struct SpanList {
  struct Entry {
    uint32_t start;  // docnos, both inclusive
    uint32_t end;
    uint32_t value;  // the block's quantized bound
  };

  std::vector<Entry> entries;  // ascending
  size_t cursor = 0;

  // An estimate of the postings between `lo` and `hi`: the sizes of the blocks that lie inside,
  // none taken for larger than a block can be. Counts from the cursor on without moving it.
  uint64_t length_within(uint32_t lo, uint32_t hi) const;
};

}  // namespace korvel::index
