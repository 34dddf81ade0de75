/*
 * Joins the entries of sorted, disjoint tables into one sequence. The seeks pick a table and place
 * a TableIter in it; settle() then passes over tables with nothing left until it has an entry,
 * reaches the end or meets an error. next() uses current_ unchecked, so it needs a valid entry
 * before it.
 */
#include "peladb/table/level_iterator.h"

#include <algorithm>
#include <utility>

namespace peladb {

size_t find_table(std::span<const TableRef> tables, const KeyOrder& order, std::string_view key) {
  const auto found = std::partition_point(tables.begin(), tables.end(), [&](const TableRef& table) {
    return order.less(table->meta().largest, key);
  });
  return static_cast<size_t>(found - tables.begin());
}

bool LevelIterator::open_table() {
  std::unique_ptr<TableIter> last = std::move(current_);
  if (valid_) previous_ = std::move(last);  // not for a table without entries
  valid_ = false;
  if (position_ >= tables_.size()) return false;
  auto reader = tables_[position_]->reader();
  if (!reader) {
    status_ = std::move(reader).error();
    return false;
  }
  current_ = std::make_unique<TableIter>(std::move(*reader), cache_use_);
  return true;
}

void LevelIterator::settle() {
  while (!current_->valid()) {
    if (current_->status()) {
      valid_ = false;
      status_ = current_->status();
      return;
    }
    // The first open_table() of a step saves the iterator behind the last entry in previous_ and
    // clears valid_. Further rounds over empty tables then leave previous_ alone, and that entry's
    // views stay readable.
    ++position_;
    if (!open_table()) return;
    current_->seek_to_first();
  }
  entry_ = current_->entry();
  valid_ = true;
}

void LevelIterator::seek_to_first() {
  status_.reset();
  position_ = 0;
  if (!open_table()) return;
  current_->seek_to_first();
  settle();
}

void LevelIterator::seek(std::string_view key, uint64_t sequence) {
  status_.reset();
  const size_t position = find_table(tables_, order_, key);
  // Repeated seeks forward mostly stay in one table.
  if (position != position_ || current_ == nullptr) {
    position_ = position;
    if (!open_table()) return;
  }
  // The chosen table can still have nothing to offer: for its largest key with a sequence below
  // every stored version, settle() goes on to the next table.
  current_->seek(key, sequence);
  settle();
}

void LevelIterator::next() {
  current_->next();
  settle();
}

}  // namespace peladb
