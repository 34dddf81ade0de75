/*
 * Collects one separator per data block and finds the block for a key. add() takes the blocks in
 * table order, finish() then derives the prefix array, and only after that may find() be called.
 * Bytewise orders search the prefixes first and fall back to whole separators on a tie; other
 * orders bisect the separators directly.
 */
#include "peladb/table/table_index.h"

#include <algorithm>

namespace peladb {

void TableIndex::add(const Entry& entry) {
  if (empty()) {
    shared_bytes_ = entry.separator.size();
  } else {
    // The shared length can only shrink: "apple" and "apply" leave 4, and "apt" after them leaves
    // 2.
    const std::string_view first = separator(0).substr(0, shared_bytes_);
    const auto [differs, _] = std::ranges::mismatch(first, entry.separator);
    shared_bytes_ = static_cast<size_t>(differs - first.begin());
  }
  separators_.append(entry.separator);
  spans_.push_back(entry.block);
  bounds_.push_back({entry.sequence, separators_.size()});
}

void TableIndex::finish() {
  spans_.shrink_to_fit();
  bounds_.shrink_to_fit();
  separators_.shrink_to_fit();
  if (!order_.bytewise()) return;
  prefixes_.reserve(size());
  // This has to wait for the last add(), since the prefixes start behind the final shared length.
  for (size_t block = 0; block < size(); ++block) {
    prefixes_.push_back(key_prefix(separator(block).substr(shared_bytes_)));
  }
}

std::string_view TableIndex::separator(size_t block) const {
  const size_t begin = block == 0 ? 0 : bounds_[block - 1].separator_end;
  return std::string_view(separators_).substr(begin, bounds_[block].separator_end - begin);
}

TableIndex::Entry TableIndex::operator[](size_t block) const {
  return {separator(block), bounds_[block].sequence, spans_[block]};
}

size_t TableIndex::shared_bytes(size_t block) const {
  if (block == 0) return 0;  // nothing is known of the keys before it
  const std::string_view before = separator(block - 1);
  // Keys sent to this block lie between the two separators, so they share what these share:
  // between "car" and "cat" that is "ca".
  return static_cast<size_t>(std::ranges::mismatch(before, separator(block)).in1 - before.begin());
}

bool TableIndex::is_before(size_t block, std::string_view key, uint64_t sequence) const {
  const int order = order_.compare(separator(block), key);
  // Versions of a key are ordered from high to low sequence. A separator with sequence 5 is before
  // a target with 3, but not before one with 7.
  return order < 0 || (order == 0 && bounds_[block].sequence > sequence);
}

size_t TableIndex::bisect(size_t begin, size_t end, std::string_view key, uint64_t sequence) const {
  while (begin < end) {
    const size_t middle = begin + (end - begin) / 2;
    if (is_before(middle, key, sequence)) {
      begin = middle + 1;
    } else {
      end = middle;
    }
  }
  return begin;
}

size_t TableIndex::find(std::string_view key, uint64_t sequence) const {
  const size_t count = size();
  // This also covers an empty index, so the code below can rely on at least one prefix.
  if (prefixes_.empty()) return bisect(0, count, key, sequence);

  const std::string_view shared = std::string_view(separators_).substr(0, shared_bytes_);
  const int order = KeyOrder::compare_bytes(key.substr(0, shared_bytes_), shared);
  // With the shared bytes "appl", the key "ap" belongs to block 0 and "b" lies behind the last
  // block.
  if (order != 0) return order < 0 ? 0 : count;

  // Without branches on the comparison: it goes either way equally often.
  const uint64_t target = key_prefix(key.substr(shared_bytes_));
  const uint64_t* at = prefixes_.data();
  for (size_t length = count; length > 1;) {
    const size_t half = length / 2;
    at += at[half - 1] < target ? half : 0;
    length -= half;
  }
  // With the prefixes 10, 20, 30 and the target 25 the loop stops at 30, which gives 2. The target
  // 35 stops there too, and the added 1 gives the count.
  const size_t first = static_cast<size_t>(at - prefixes_.data()) + (*at < target ? 1 : 0);
  if (first == count || prefixes_[first] != target) return first;
  // The prefixes cannot tell these apart.
  const auto run_end =
      std::upper_bound(prefixes_.begin() + static_cast<ptrdiff_t>(first), prefixes_.end(), target);
  return bisect(first, static_cast<size_t>(run_end - prefixes_.begin()), key, sequence);
}

}  // namespace peladb
