/*
 * Writes one table after another by start_table(), add() and end_table(), with finish() for the
 * last. end_table() moves the writer to ending_ and hands it to a thread, which frees writer_ for
 * the next table; collect() joins that thread before it reads ended_. Ids are noted before a
 * writer is made, so discard() also reaches tables that failed to start.
 */
#include "peladb/table_run.h"

#include <utility>

#include "base/result.h"
#include "peladb/db_internal.h"
#include "peladb/family/column_family.h"
#include "peladb/table/table_writer.h"

namespace peladb {

TableRun::TableRun(DbCore& db, const ColumnFamily& family, uint32_t level)
    : db_(db), family_(family), level_(level) {}

TableRun::~TableRun() = default;

Status TableRun::start_table(uint64_t expected_entries) {
  const uint64_t id = db_.take_table_id();
  table_ids_.push_back(id);
  open_table_bytes_ = 0;
  KORVEL_TRY_ASSIGN(writer_, family_.new_table_writer(id, expected_entries, level_));
  return {};
}

void TableRun::compress_on_pool() { writer_->compress_on_pool(); }

Status TableRun::add(const WriteRecord& record) {
  open_table_bytes_ += record.key.size() + record.value.size();
  return writer_->add(record);
}

TableMeta TableRun::complete(TableMeta meta) const {
  meta.id = table_ids_.back();
  meta.level = level_;
  return meta;
}

Status TableRun::collect() {
  thread_.join();
  if (ending_ == nullptr) return {};
  ending_.reset();
  KORVEL_TRY(table, std::move(ended_));
  tables_.push_back(std::move(table));
  return {};
}

Status TableRun::end_table(TableMeta meta) {
  KORVEL_TRY_VOID(collect());
  ending_ = std::move(writer_);
  ended_ =
      std::unexpected(DbError::unknown("table was not ended"));  // unless the thread gets there
  // complete() runs here and not on the thread: it reads the last id, which the next start_table()
  // changes.
  const auto end = [this, meta = complete(std::move(meta))] {
    ended_ = family_.finish_table(*ending_, meta);
  };
  auto thread = korvel::base::Thread::start("pela-table", end);
  if (thread) {
    thread_ = std::move(*thread);
  } else {
    end();
  }
  return {};
}

Result<TableList> TableRun::finish(TableMeta meta) {
  if (writer_ == nullptr) {
    KORVEL_TRY_VOID(collect());
    return std::move(tables_);
  }
  auto last = family_.finish_table(*writer_, complete(std::move(meta)));
  writer_.reset();
  // The table before may have been ending until now. Collecting it first keeps the list in order
  // and reports its error ahead of the last table's.
  KORVEL_TRY_VOID(collect());
  KORVEL_TRY(table, std::move(last));
  tables_.push_back(std::move(table));
  return std::move(tables_);
}

void TableRun::discard() {
  thread_.join();  // not before it is done with its files
  ending_.reset();
  writer_.reset();
  tables_.clear();
  for (const uint64_t id : table_ids_) family_.remove_table_files(id);
  table_ids_.clear();
}

}  // namespace peladb
