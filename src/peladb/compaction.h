// Keeps the levels of a column family in shape. The compaction worker calls
// run_pending_compactions() for one family at a time; compact_column_family() serves an explicit
// request on the caller's thread and may run beside it.
#pragma once

#include <memory>

#include "peladb/common/db_error.h"

namespace peladb {

class ColumnFamily;
struct DbCore;

namespace compaction {

enum class Outcome {
  Done,     // nothing is owed now
  Blocked,  // some of what is owed was held by other work; try again later
};

// Runs the compactions that the family needs now and makes their results durable.
Result<Outcome> run_pending_compactions(DbCore& db, const std::shared_ptr<ColumnFamily>& family);

// Merges every level into the next, and the last one into itself. Waits for the family's other
// compactions first and keeps new ones out.
Status compact_column_family(DbCore& db, const std::shared_ptr<ColumnFamily>& family);

}  // namespace compaction

}  // namespace peladb
