/*
 * Keeps one table in flight: finish() collects the previous one before it hands the next to a
 * thread, and finish_last() ends the final one on the calling thread. A set writer_ marks a result
 * that is still to be collected, and ended_ is read only after the join.
 */
#include "peladb/table_finisher.h"

#include <utility>

#include "base/result.h"
#include "peladb/column_family.h"
#include "peladb/table_writer.h"

namespace peladb {

TableFinisher::~TableFinisher() = default;

Status TableFinisher::collect() {
  thread_.join();
  if (writer_ == nullptr) return {};
  writer_.reset();
  KORVEL_TRY(table, std::move(ended_));
  tables_.push_back(std::move(table));
  return {};
}

Status TableFinisher::finish(std::unique_ptr<TableWriter> writer, TableMeta meta) {
  KORVEL_TRY_VOID(collect());
  writer_ = std::move(writer);
  ended_ =
      std::unexpected(DbError::unknown("table was not ended"));  // unless the thread gets there
  const auto end = [this, meta = std::move(meta)] {
    ended_ = family_.finish_table(*writer_, meta);
  };
  auto thread = korvel::base::Thread::start("pela-table", end);
  if (thread) {
    thread_ = std::move(*thread);
  } else {
    end();
  }
  return {};
}

Result<TableList> TableFinisher::finish_last(std::unique_ptr<TableWriter> writer, TableMeta meta) {
  if (writer == nullptr) {
    KORVEL_TRY_VOID(collect());
    return std::move(tables_);
  }
  auto last = family_.finish_table(*writer, std::move(meta));
  // Collected only now, so both tables can end side by side; the earlier one still comes first,
  // and so does its error.
  KORVEL_TRY_VOID(collect());
  KORVEL_TRY(table, std::move(last));
  tables_.push_back(std::move(table));
  return std::move(tables_);
}

}  // namespace peladb
