/*
 * Carries out a flush in three steps: write a table per frozen memtable, put the tables in place
 * of the memtables, then drop the logs that held the same entries.
 */
#include "peladb/family/flush_job.h"

#include <utility>

#include "peladb/family/column_family.h"
#include "peladb/family/rotating_log.h"

namespace peladb {

Result<TableList> FlushJob::write_tables(
    korvel::base::FunctionRef<uint64_t()> take_table_id) const {
  TableList tables;
  for (const auto& [family, immutable] : memtables) {
    const uint64_t table_id = take_table_id();
    auto table = family->write_table(*immutable->memtable, table_id);
    if (!table) {
      family->remove_table_files(table_id);
      // All or nothing: the failed table has no handle and goes by its id, the earlier ones
      // through their handles.
      for (const TableRef& written : tables) written->mark_obsolete();
      return std::unexpected(std::move(table).error());
    }
    tables.push_back(std::move(*table));
  }
  return tables;
}

void FlushJob::install(const TableList& tables) const {
  for (size_t i = 0; i < memtables.size(); ++i) {
    // Pairs by index, which holds because write_tables() appends in the order of `memtables`.
    memtables[i].family->install_flushed(memtables[i].immutable, tables[i]);
  }
  log->retire_frozen();
}

void FlushJob::remove_logs() const {
  log->remove_oldest_logs();
  for (const FrozenMemtable& frozen : memtables) frozen.family->release_flushed();
}

}  // namespace peladb
