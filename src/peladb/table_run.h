// The tables that a compaction or an ingestion writes one behind the other, each of them full
// before the next begins. A table is ended on a thread of its own while its maker goes on with the
// next one: the end of a table is mostly waiting for the disk.
//
// Threads: one at a time. At most one table is being ended in the background.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "base/thread.h"
#include "peladb/common/db_error.h"
#include "peladb/common/write_record.h"
#include "peladb/table/table.h"
#include "peladb/table/table_meta.h"

namespace peladb {

class ColumnFamily;
class TableWriter;
struct DbCore;

class TableRun {
 public:
  // For tables of `level`.
  TableRun(DbCore& db, const ColumnFamily& family, uint32_t level);
  // Waits for what is under way; the files stay.
  ~TableRun();
  TableRun(const TableRun&) = delete;
  TableRun& operator=(const TableRun&) = delete;

  // Whether there is a table to add to.
  bool has_open_table() const { return writer_ != nullptr; }
  Status start_table(uint64_t expected_entries);
  // For the open table; see TableWriter.
  void compress_on_pool();
  // To the open table, in its order.
  Status add(const WriteRecord& record);
  // The keys and values in the open table.
  uint64_t open_table_bytes() const { return open_table_bytes_; }

  // Ends the open table in the background, after the one before it; see
  // ColumnFamily::finish_table(). An error is that of an earlier table. The table's id and level
  // are filled in.
  Status end_table(TableMeta meta);

  // Ends the open table, if there is one, and returns all of them in order, durable. They belong to
  // no level yet.
  Result<TableList> finish(TableMeta meta);

  // Deletes the files of every table that was started.
  void discard();

 private:
  TableMeta complete(TableMeta meta) const;
  // Takes over the table that is being ended.
  Status collect();

  DbCore& db_;
  const ColumnFamily& family_;
  const uint32_t level_;

  std::vector<uint64_t> table_ids_;      // of every table started
  std::unique_ptr<TableWriter> writer_;  // of the open table
  uint64_t open_table_bytes_ = 0;

  TableList tables_;
  std::unique_ptr<TableWriter> ending_;  // the writer of the table that is being ended
  Result<TableRef> ended_;               // written by `thread_`
  korvel::base::Thread thread_;
};

}  // namespace peladb
