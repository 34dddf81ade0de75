// Ends tables on a thread of its own while their maker goes on with the next one: the end of a
// table is mostly waiting for the disk. Compactions and ingestions write long runs of tables
// through it.
//
// Threads: one at a time. At most one table is being ended in the background.
#pragma once

#include <memory>

#include "base/thread.h"
#include "peladb/db_error.h"
#include "peladb/table.h"
#include "peladb/table_meta.h"

namespace peladb {

class ColumnFamily;
class TableWriter;

class TableFinisher {
 public:
  explicit TableFinisher(const ColumnFamily& family) : family_(family) {}
  // Waits for what is under way; the files stay.
  ~TableFinisher();
  TableFinisher(const TableFinisher&) = delete;
  TableFinisher& operator=(const TableFinisher&) = delete;

  // Ends the table in the background, after the one before it; see ColumnFamily::finish_table(). An
  // error is that of an earlier table.
  Status finish(std::unique_ptr<TableWriter> writer, TableMeta meta);

  // Ends the last table, unless `writer` is nullptr, and returns all of them in order, durable.
  Result<TableList> finish_last(std::unique_ptr<TableWriter> writer, TableMeta meta);

 private:
  // Takes over the table that is being ended.
  Status collect();

  const ColumnFamily& family_;
  TableList tables_;
  std::unique_ptr<TableWriter> writer_;  // of the table that is being ended, if there is one
  Result<TableRef> ended_;               // written by `thread_`
  korvel::base::Thread thread_;
};

}  // namespace peladb
