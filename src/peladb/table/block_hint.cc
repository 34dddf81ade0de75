/*
 * Fills a block's hint once, then uses it to start searches close to their key. The filling thread
 * samples up to nine evenly spaced restart points and publishes their offsets and key fragments
 * through the state. A search narrows the range by fragments alone, decodes entries only where
 * fragments tie, and leaves the last run to the block's own scan.
 */
#include "peladb/table/block_hint.h"

namespace peladb {

namespace {

// With more restart points, a search from every n-th would decode too many entries.
constexpr size_t STRIDE_MAX = 4;

}  // namespace

void BlockHint::fill(const TableBlock& block, size_t shared_bytes) {
  State expected = State::Empty;
  if (state_.load(std::memory_order_relaxed) != expected ||
      !state_.compare_exchange_strong(expected, State::Filling, std::memory_order_relaxed)) {
    return;
  }
  const size_t restarts = block.restart_count();
  // Rounded up so that at most POINTS are taken: 20 restarts give 28 / 9 = 3, hence points 0, 3
  // and so on to 18, seven in all.
  const size_t stride = (restarts + POINTS - 1) / POINTS;
  const size_t bytes = static_cast<size_t>(block.end() - block.begin());
  bool suitable =
      restarts >= 2 && stride <= STRIDE_MAX && bytes <= UINT16_MAX && shared_bytes <= UINT16_MAX;
  // Unused slots tie with a key whose own fragment is UINT32_MAX; offset 0 then makes the search
  // scan from the block's beginning, which is slower but correct.
  offsets_.fill(0);
  fragments_.fill(UINT32_MAX);
  for (size_t i = 0; suitable && i * stride < restarts; ++i) {
    const char* const point = block.restart_point(static_cast<uint32_t>(i * stride));
    TableEntry entry;
    suitable = point != nullptr && decode_table_entry(point, block.end(), entry) != nullptr;
    if (!suitable) break;
    offsets_[i] = static_cast<uint16_t>(point - block.begin());
    fragments_[i] = fragment(entry.key, shared_bytes);
  }
  shared_bytes_ = static_cast<uint16_t>(shared_bytes);
  entries_bytes_ = static_cast<uint32_t>(bytes);
  // Release pairs with the acquire in is_filled(), so a reader that sees Filled also sees the
  // arrays and lengths.
  state_.store(suitable ? State::Filled : State::Unsuitable, std::memory_order_release);
}

TableBlock::Found BlockHint::seek(const char* block_begin, const KeyOrder& order,
                                  std::string_view key, uint64_t sequence, TableEntry& entry,
                                  const char*& next) const {
  const TableBlock block = entries(block_begin);
  const uint32_t target = fragment(key, shared_bytes_);
  size_t low = 0;
  size_t high = 0;
  // Points below low sort before the key, points from high on do not: fragments 10, 20, 20, 30 and
  // target 20 give 1 and 3.
  for (const uint32_t fragment : fragments_) {
    low += fragment < target ? 1 : 0;
    high += fragment <= target ? 1 : 0;
  }
  while (low < high) {  // what the fragments cannot tell apart
    const size_t middle = low + (high - low) / 2;
    if (decode_table_entry(block_begin + offsets_[middle], block.end(), entry) == nullptr) {
      return TableBlock::Found::Malformed;
    }
    if (TableBlock::is_before(order, entry, key, sequence)) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  const char* const start = block_begin + (low == 0 ? 0 : offsets_[low - 1]);
  return block.seek_from(start, order, key, sequence, entry, next);
}

}  // namespace peladb
