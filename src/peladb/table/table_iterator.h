// Walks the entries of one table forward, block by block. The source that scans and compactions
// merge.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "peladb/common/internal_iterator.h"
#include "peladb/table/table_block.h"
#include "peladb/table/table_reader.h"

namespace peladb {

class TableIter final : public InternalIterator {
 public:
  explicit TableIter(std::shared_ptr<const TableReader> table, CacheUse use = CacheUse::Fill);

  void seek_to_first() override;
  void seek(std::string_view key, uint64_t sequence) override;
  void next() override;
  Status append_value(std::string& out) const override;

 private:
  // Makes `block` the current one; false at the end of the table and after an error.
  bool enter_block(size_t block);
  void enter_first_entry_of(size_t block);
  void load_entry(const char* at);
  void take(const TableEntry& entry);
  void fail(DbError error);

  const std::shared_ptr<const TableReader> table_;
  mutable TableAccess access_;

  size_t block_number_ = 0;
  TableBlock block_;
  const char* next_ = nullptr;  // the entry behind the current one
  uint64_t value_reference_ = 0;
  uint64_t value_length_ = 0;
  // The views of an entry survive one further next(), which may have left its block.
  BlockHandle handle_;
  BlockHandle previous_handle_;
};

}  // namespace peladb
