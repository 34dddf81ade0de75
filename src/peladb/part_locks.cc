/*
 * Takes key-range locks on one family, either for a range known in advance or for the span of a
 * list of tables that can change until the lock is held.
 */
#include "peladb/part_locks.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "peladb/family/column_family.h"

namespace peladb {

namespace {

constexpr int SPAN_ATTEMPTS_MAX = 4;

}  // namespace

KeyRangeGuard lock_ahead_of_compaction(ColumnFamily& family, KeyRange range) {
  if (auto guard = family.range_lock().try_lock(range)) return std::move(*guard);
  const std::lock_guard no_new_jobs(family.compaction().running);
  return family.range_lock().lock(std::move(range));
}

LockedTables lock_publication_range(ColumnFamily& family,
                                    korvel::base::FunctionRef<TableList()> list) {
  const KeyOrder order(*family.comparator());
  // The first list only gives a guess at the span, so list() runs again under the lock. With a..c
  // locked, a table that now reaches to d costs another attempt, which begins after this guard is
  // dropped.
  for (int attempt = 0; attempt < SPAN_ATTEMPTS_MAX; ++attempt) {
    TableList tables = list();
    if (tables.empty()) break;
    const auto [low, high] = table_key_span(tables, *family.comparator());
    KeyRangeGuard range = lock_ahead_of_compaction(family, {low, high});
    tables = list();
    const bool is_covered = std::ranges::none_of(tables, [&](const TableRef& table) {
      return order.less(table->meta().smallest, low) || order.less(high, table->meta().largest);
    });
    if (is_covered) return {std::move(range), std::move(tables)};
  }
  KeyRangeGuard everything = lock_ahead_of_compaction(family, {});
  return {std::move(everything), list()};
}

}  // namespace peladb
