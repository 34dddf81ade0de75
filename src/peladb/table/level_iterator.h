// Walks the tables of one sorted run as a single source. Tables are opened as the walk reaches
// them, so a scan costs what it reads and not what its range could hold.
#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "peladb/common/comparator.h"
#include "peladb/common/internal_iterator.h"
#include "peladb/table/table.h"
#include "peladb/table/table_iterator.h"

namespace peladb {

// The first table whose largest key is not below `key`, in a level sorted by keys; the size when
// there is none.
size_t find_table(std::span<const TableRef> tables, const KeyOrder& order, std::string_view key);

class LevelIterator final : public InternalIterator {
 public:
  // The tables are sorted and share no key. Whoever owns them keeps them as long as the iterator.
  LevelIterator(std::span<const TableRef> tables, const Comparator& comparator,
                CacheUse cache_use = CacheUse::Fill)
      : tables_(tables), order_(comparator), cache_use_(cache_use) {}

  void seek_to_first() override;
  void seek(std::string_view key, uint64_t sequence) override;
  void next() override;
  Status append_value(std::string& out) const override { return current_->append_value(out); }

 private:
  // Makes the table at `position_` the current one; false at the end and after an error.
  bool open_table();
  // Takes over the current table's entry, or goes on to the next table when it has none left.
  void settle();

  const std::span<const TableRef> tables_;
  const KeyOrder order_;
  const CacheUse cache_use_;
  size_t position_ = 0;
  std::unique_ptr<TableIter> current_;
  std::unique_ptr<TableIter> previous_;  // an entry's views survive one further next()
};

}  // namespace peladb
