// One step of compaction: merges tables of a level with those of the next that they overlap, drops
// the versions that nobody reads any more, and puts new tables in their place.
//
// The inputs stay readable until the new tables take over in one step, and their files go with
// their last reader.
//
// Threads: a job belongs to one. Jobs of a family run side by side when their key ranges are apart.
#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>

#include "peladb/common/db_error.h"
#include "peladb/common/key_range_lock.h"
#include "peladb/family/column_family.h"
#include "peladb/table/table.h"

namespace peladb {

class CompactionOutput;
class CompactionRetention;
struct DbCore;
struct DbShared;

class CompactionJob {
 public:
  enum class Refusal {
    Busy,     // other work holds a part of the key range
    Foreign,  // a table of another database is in the way, which may not be rewritten
  };

  // A job for `tables` of the level `source` and the tables of `target` that they overlap. It holds
  // their key range.
  static std::expected<CompactionJob, Refusal> reserve(ColumnFamily& family, uint32_t source,
                                                       uint32_t target, TableList tables);

  // A job for given tables, in the order of ColumnFamily::pick_inputs(), whose key range the caller
  // holds. An explicit job can take hours and gives up when the database closes.
  static CompactionJob explicit_job(ColumnFamily& family, uint32_t source, uint32_t target,
                                    TableList inputs);

  // On an error before the new tables are in place everything is as it was.
  Status run(DbCore& db);

 private:
  CompactionJob(ColumnFamily& family, uint32_t source, uint32_t target, TableList inputs)
      : family_(family), source_(source), target_(target), inputs_(std::move(inputs)) {}

  Status merge(const DbShared& shared, CompactionRetention retention,
               CompactionOutput& output) const;

  ColumnFamily& family_;
  uint32_t source_;
  uint32_t target_;
  TableList inputs_;
  std::optional<KeyRangeGuard> range_;
  bool ends_with_database_ = false;
};

}  // namespace peladb
