/*
 * Sums block widths from the cursor on, relying on ascending blocks to stop at the first that ends
 * past the range.
 */
#include "index/span_list.h"

#include <algorithm>

#include "index/postings_cursor.h"

namespace korvel::index {

uint64_t SpanList::length_within(uint32_t lo, uint32_t hi) const {
  uint64_t total = 0;
  for (size_t i = cursor; i < entries.size() && entries[i].end <= hi; ++i) {
    const Entry& entry = entries[i];
    if (entry.start >= lo) {
      // Capping before the 1 is added also keeps the widest possible block from wrapping to 0.
      total += uint64_t{std::min(entry.end - entry.start, POSTINGS_PER_BLOCK - 1)} + 1;
    }
  }
  return total;
}

}  // namespace korvel::index
