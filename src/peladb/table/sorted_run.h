// Tables that share no key, in the order of their keys: a read finds the few that concern it by one
// search. Every level but the first is one run. Level 0 is as many as it has tables on top of each
// other, so the narrow tables of a thousand ingestions are one.
//
// Immutable once made; any thread may search. The comparator outlives it.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "peladb/common/comparator.h"
#include "peladb/table/table.h"
#include "peladb/table/table_index.h"

namespace peladb {

class SortedRun {
 public:
  SortedRun(TableList tables, const Comparator& comparator);

  // Of two tables that overlap, the earlier one in `tables` is in an earlier run.
  static std::vector<SortedRun> stack(const TableList& tables, const Comparator& comparator);

  // From the first table whose largest key is not below `key` to the end.
  std::span<const TableRef> tables_from(std::string_view key) const {
    // Every version of a table's largest key comes before (largest, 0) or there.
    return tables().subspan(by_largest_.find(key, 0));
  }
  std::span<const TableRef> tables() const { return tables_; }

 private:
  TableList tables_;
  TableIndex by_largest_;
};

}  // namespace peladb
