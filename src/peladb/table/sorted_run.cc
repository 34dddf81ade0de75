/*
 * Arranges tables into runs without overlaps and indexes each run by the largest keys of its
 * tables. stack() places the tables one by one into plain lists, and only finished lists become
 * runs, because the index is built once in the constructor.
 */
#include "peladb/table/sorted_run.h"

#include <utility>

#include "peladb/table/level_iterator.h"

namespace peladb {

SortedRun::SortedRun(TableList tables, const Comparator& comparator)
    : tables_(std::move(tables)), by_largest_(comparator) {
  for (const TableRef& table : tables_) {
    by_largest_.add({.separator = table->meta().largest, .sequence = 0, .block = {}});
  }
  by_largest_.finish();
}

std::vector<SortedRun> SortedRun::stack(const TableList& tables, const Comparator& comparator) {
  const KeyOrder order(comparator);
  std::vector<TableList> lists;
  for (const TableRef& table : tables) {
    const TableMeta& meta = table->meta();
    // It sinks through the runs until it meets a table.
    size_t run = lists.size();
    // The place in lists[run], found while that list was still lists[run - 1]. It stays 0 for a
    // new run. With tables a-c, b-d and e-f, the first opens run 0, the second meets it and opens
    // run 1, and the third passes both and lands at position 1 of run 0.
    size_t position = 0;
    for (; run > 0; --run) {
      const TableList& next = lists[run - 1];
      const size_t at = find_table(next, order, meta.smallest);
      // `at` is the first table that does not end before this one starts, so if that one starts
      // after this one ends, no table in the run overlaps.
      if (at < next.size() && !order.less(meta.largest, next[at]->meta().smallest)) break;
      position = at;
    }
    if (run == lists.size()) lists.emplace_back();
    lists[run].insert(lists[run].begin() + static_cast<ptrdiff_t>(position), table);
  }
  std::vector<SortedRun> runs;
  for (TableList& list : lists) runs.emplace_back(std::move(list), comparator);
  return runs;
}

}  // namespace peladb
