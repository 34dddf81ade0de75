// Merging tables into deeper levels. The compaction worker calls run() for one family at a time;
// run_all() serves an explicit request and may run beside it.
#pragma once

#include <memory>

#include "peladb/db_error.h"

namespace peladb {

class ColumnFamily;
struct DbCore;

namespace compaction {

enum class Outcome {
  Done,     // nothing is owed now
  Blocked,  // some of what is owed was held by other work; try again later
};

// Runs the compactions that the family needs now and makes their results durable.
Result<Outcome> run(DbCore& db, const std::shared_ptr<ColumnFamily>& family);

}  // namespace compaction

}  // namespace peladb
