// The memtables that one rotation of a log has frozen, and the steps that turn them into tables of
// level 0, in the order in which a flush worker takes them.
//
// Threads: the one that took the job from the flush queue.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "base/function_ref.h"
#include "peladb/common/db_error.h"
#include "peladb/table/table.h"

namespace peladb {

class ColumnFamily;
class RotatingLog;
struct ImmutableMemtable;

struct FrozenMemtable {
  std::shared_ptr<ColumnFamily> family;
  std::shared_ptr<const ImmutableMemtable> immutable;
};

struct FlushJob {
  // One table for each memtable. After an error none is left, and the memtables stay.
  Result<TableList> write_tables(korvel::base::FunctionRef<uint64_t()> take_table_id) const;
  // The tables take the place of their memtables.
  void install(const TableList& tables) const;
  // Only once a MANIFEST that lists the tables is on disk.
  void remove_logs() const;

  std::shared_ptr<RotatingLog> log;
  std::vector<FrozenMemtable> memtables;  // one for each family that had entries
  uint64_t number = 0;                    // given by the queue, ascending
};

}  // namespace peladb
