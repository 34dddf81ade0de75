// From memtables to tables: flushing, and the installation of new tables in level 0.
#include <utility>

#include "base/clock.h"
#include "base/result.h"
#include "peladb/family/column_family.h"
#include "peladb/memtable/mem_table.h"
#include "peladb/table/table_format.h"
#include "peladb/table/table_writer.h"
#include "peladb/tier/local_tier.h"

namespace peladb {

namespace {

// Turns memtables into level 0 tables. write_table() opens a writer, streams the entries through
// it in the memtable's order and finishes it, which gives a handle that no reader can find yet.
// install_flushed() then publishes that table and retires its memtable, while install_level0()
// publishes tables that have no memtable to retire.
Status add_entries(const MemTable& memtable, TableWriter& writer) {
  MemTableIter entries(memtable);
  for (entries.seek_to_first(); entries.valid(); entries.next()) {
    const InternalEntry& entry = entries.entry();
    KORVEL_TRY_VOID(writer.add({.key = entry.key,
                                .value = entry.value,
                                .sequence = entry.sequence,
                                .expiry = entry.expiry,
                                .tombstone = entry.tombstone(),
                                .spare = entry.spare()}));
  }
  return {};
}

}  // namespace

// The file goes to the family's own directory whatever the level; `level` merely influences the
// writer's options.
Result<std::unique_ptr<TableWriter>> ColumnFamily::new_table_writer(uint64_t table_id,
                                                                    uint64_t expected_entries,
                                                                    uint32_t level) const {
  return TableWriter::create(
      local_table_path(table_id),
      TableWriterOptions::from_config(config_, comparator_, level, expected_entries));
}

Result<TableRef> ColumnFamily::finish_table(TableWriter& writer, uint64_t table_id) const {
  TableMeta meta;
  meta.created_at = static_cast<uint64_t>(korvel::base::wall_clock_ns());
  meta.id = table_id;
  return finish_table(writer, std::move(meta));
}

// Overwrites the fields that the writer knows, such as key range, counts and sizes. The id, the
// creation time and whatever else the caller set are kept.
Result<TableRef> ColumnFamily::finish_table(TableWriter& writer, TableMeta meta) const {
  KORVEL_TRY(summary, writer.finish());
  meta.smallest = std::move(summary.first_key);
  meta.largest = std::move(summary.last_key);
  meta.entries = summary.entry_count;
  meta.tombstones = summary.tombstone_count;
  meta.max_seq = summary.max_sequence;
  meta.klog_bytes = summary.key_file_size;
  meta.vlog_bytes = summary.value_log_size;
  return make_table(std::move(meta));
}

void ColumnFamily::remove_table_files(uint64_t table_id) const {
  const std::string path = local_table_path(table_id);
  TierStorage& storage = *shared_->tiers->default_storage();
  // What stays is swept when the database is next opened.
  (void)storage.remove(path);
  (void)storage.remove(value_log_path(path));
}

void ColumnFamily::install_level0(const TableList& tables) {
  if (tables.empty()) return;
  // The reversed range puts the last table foremost: a and b in front of x give b, a, x, as if
  // they had been installed one by one.
  edit_level(
      0, [&](TableList& level) { level.insert(level.begin(), tables.rbegin(), tables.rend()); });
}

// An error at any step returns at once. What was written by then belongs to no level, and
// remove_table_files() is there to delete it.
Result<TableRef> ColumnFamily::write_table(const MemTable& memtable, uint64_t table_id) const {
  KORVEL_TRY(writer, new_table_writer(table_id, memtable.entries()));
  KORVEL_TRY_VOID(add_entries(memtable, *writer));
  return finish_table(*writer, table_id);
}

void ColumnFamily::install_flushed(const std::shared_ptr<const ImmutableMemtable>& memtable,
                                   TableRef table) {
  // Stored before the table is published. In the other order own_tables() could find the table in
  // a state without seeing its id here, and compaction would take it while its logs can still be
  // replayed.
  logged_table_.store(table->id());
  // Readers change over from the memtable to its table in one step.
  edit_state([&](CfState& state) {
    TableList level = state.level(0);
    // The front of level 0 is the newest place, and later flushes go in front of this one.
    level.insert(level.begin(), std::move(table));
    state.levels[0] = std::make_shared<const TableList>(std::move(level));
    std::erase(state.immutables, memtable);
  });
  flush_count_.fetch_add(1, std::memory_order_relaxed);
}

}  // namespace peladb
