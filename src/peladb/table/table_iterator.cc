/*
 * Moves through a table by holding one decoded block and a pointer to the entry behind the current
 * one. seek() and seek_to_first() choose a block and clear an earlier error; next() decodes onward
 * and enters the following block when this one is used up. The end of the table leaves the
 * iterator invalid without a status, while a failure also sets one. next() needs a valid position.
 */
#include "peladb/table/table_iterator.h"

#include <optional>
#include <utility>

namespace peladb {

TableIter::TableIter(std::shared_ptr<const TableReader> table, CacheUse use)
    : table_(std::move(table)), access_{.cache_use = use} {}

void TableIter::fail(DbError error) {
  valid_ = false;
  status_ = std::move(error);
}

bool TableIter::enter_block(size_t block) {
  valid_ = false;
  if (block >= table_->index().size()) return false;
  auto handle = table_->read_block(block, access_);
  if (!handle) {
    fail(std::move(handle).error());
    return false;
  }
  const std::optional<TableBlock> entries =
      TableBlock::parse(handle->bytes, table_->has_restarts());
  if (!entries) {
    fail(corrupt_table());
    return false;
  }
  // The old block moves to previous_handle_, which keeps the views of the entry before readable.
  // The block held there until now is released.
  previous_handle_ = std::exchange(handle_, std::move(*handle));
  block_number_ = block;
  block_ = *entries;
  return true;
}

void TableIter::take(const TableEntry& entry) {
  entry_.key = entry.key;
  entry_.value = entry.value;
  entry_.key_prefix = key_prefix(entry.key);
  entry_.sequence = entry.sequence;
  entry_.expiry = entry.expiry;
  entry_.flags = entry.flags;
  value_reference_ = entry.value_reference;
  value_length_ = entry.value_length;
  valid_ = true;
}

void TableIter::load_entry(const char* at) {
  TableEntry entry;
  next_ = decode_table_entry(at, block_.end(), entry);
  if (next_ == nullptr) [[unlikely]] {
    fail(malformed_table_entry());
    return;
  }
  take(entry);
}

// A block without entries ends in an error rather than being skipped, because decode_table_entry()
// refuses to start at the end.
void TableIter::enter_first_entry_of(size_t block) {
  if (enter_block(block)) load_entry(block_.begin());
}

void TableIter::seek_to_first() {
  status_.reset();
  enter_first_entry_of(0);
}

void TableIter::seek(std::string_view key, uint64_t sequence) {
  status_.reset();
  valid_ = false;
  const size_t block = table_->index().find(key, sequence);
  if (block == table_->index().size()) return;
  BlockSearch search;
  if (auto searched = table_->search_block(block, key, sequence, search, access_); !searched) {
    fail(std::move(searched).error());
    return;
  }
  if (!search.found) {
    // The separator may lie behind the block's last entry. A target between the two has its
    // successor at the start of the next block.
    enter_first_entry_of(block + 1);
    return;
  }
  // The handles change only after the search has succeeded, so a failed seek() leaves the blocks
  // of earlier views in place.
  previous_handle_ = std::exchange(handle_, std::move(search.handle));
  block_number_ = block;
  block_ = search.entries;
  next_ = search.next;
  take(search.entry);
}

void TableIter::next() {
  if (next_ != block_.end()) [[likely]] {
    load_entry(next_);
  } else {
    enter_first_entry_of(block_number_ + 1);
  }
}

Status TableIter::append_value(std::string& out) const {
  if (!entry_.separated()) {
    out.append(entry_.value);
    return {};
  }
  return table_->read_value_into(value_reference_, value_length_, out, access_);
}

}  // namespace peladb
