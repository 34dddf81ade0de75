/*
 * A binary heap holds one slot for each source that is on an entry, so its top is the next entry
 * of the merged stream. Both seeks position every source and rebuild the heap; next(), in the
 * header, moves the top source alone and sifts again only when the runner-up overtakes it. The
 * first error empties the heap and stays in status_, which nothing resets, so later seeks yield
 * nothing either.
 */
#include "peladb/common/merged_iterator.h"

namespace peladb {

MergedIterator::MergedIterator(std::shared_ptr<const Comparator> comparator, Sources sources)
    : comparator_(std::move(comparator)), order_(*comparator_), sources_(std::move(sources)) {
  heap_.reserve(sources_.size());
}

void MergedIterator::seek_to_first() {
  for (const auto& source : sources_) source->seek_to_first();
  build_heap();
}

void MergedIterator::seek(std::string_view key, uint64_t sequence) {
  for (const auto& source : sources_) source->seek(key, sequence);
  build_heap();
}

bool MergedIterator::comes_before_whole(const Slot& a, const Slot& b) const {
  const InternalEntry& first = a.source->entry();
  const InternalEntry& second = b.source->entry();
  const int order = order_.compare(first.key, second.key);
  if (order != 0) return order < 0;
  if (first.sequence != second.sequence) return first.sequence > second.sequence;
  // Rank settles full ties, so the order doesn't depend on where the heap happens to hold the
  // slots.
  return a.rank < b.rank;
}

void MergedIterator::build_heap() {
  heap_.clear();
  runner_up_ = 0;
  for (size_t rank = 0; rank < sources_.size() && !status_; ++rank) {
    InternalIterator* const source = sources_[rank].get();
    if (source->valid()) {
      heap_.push_back({source->entry().key_prefix, source, rank});
    } else {
      status_ = source->status();
    }
  }
  if (status_) {
    heap_.clear();
    return;
  }
  for (size_t at = heap_.size() / 2; at != 0; --at) sift_down(at - 1);
  find_runner_up();
}

void MergedIterator::sift_down(size_t at) {
  const Slot moving = heap_[at];
  const size_t size = heap_.size();
  while (true) {
    size_t child = 2 * at + 1;
    if (child >= size) break;
    if (child + 1 < size && comes_before(heap_[child + 1], heap_[child])) ++child;
    if (!comes_before(heap_[child], moving)) break;
    heap_[at] = heap_[child];
    at = child;
  }
  heap_[at] = moving;
}

// In a heap the second slot in order is a child of the top, so slots 1 and 2 are the only
// candidates.
void MergedIterator::find_runner_up() {
  const size_t size = heap_.size();
  if (size < 3) {
    runner_up_ = size < 2 ? 0 : 1;
  } else {
    runner_up_ = comes_before(heap_[2], heap_[1]) ? 2 : 1;
  }
}

void MergedIterator::restore_heap() {
  sift_down(0);
  find_runner_up();
}

void MergedIterator::drop_top() {
  if (const auto& error = heap_.front().source->status()) {
    status_ = error;
    heap_.clear();
    return;
  }
  heap_.front() = heap_.back();
  heap_.pop_back();
  // If the top was the only slot, the heap is empty now, and sifting would read a slot that isn't
  // there.
  if (!heap_.empty()) restore_heap();
}

}  // namespace peladb
