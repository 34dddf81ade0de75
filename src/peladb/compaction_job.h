// One step of compaction: merges tables of a level with those of the next that they overlap, drops
// the versions that nobody reads any more, and puts new tables in their place.
//
// The inputs stay readable until the new tables take over in one step, and their files go with
// their last reader.
//
// An input on another tier is costly to read and would come back from there, so it is merged only
// when another input has an entry within its keys; otherwise it joins the target level as it is.
// One that another database published is never merged: where it is in the way it goes to level 0,
// which is as good for reads, and no job takes it from there.
//
// Threads: a job belongs to one. Jobs of a family run side by side when their key ranges are apart.
#pragma once

#include <cstdint>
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
  // A job for `tables` of the level `source` and the tables of `target` that they overlap. It holds
  // their key range; none when other work holds a part of it.
  static std::optional<CompactionJob> reserve(ColumnFamily& family, uint32_t source,
                                              uint32_t target, TableList tables);

  // `tables`, which lie above `target`, and the tables of that level that they overlap.
  static TableList with_overlapping(const ColumnFamily& family, uint32_t target, TableList tables);

  // A job for tables whose key range the caller holds, the newest first, with all of `target` that
  // lie within their span. An explicit job can take hours and gives up when the database closes.
  static CompactionJob explicit_job(ColumnFamily& family, uint32_t target, TableList inputs);

  // Makes the job write as for the bottom level, also if a deeper one is opened meanwhile.
  void treat_target_as_bottom() { treats_target_as_bottom_ = true; }

  // On an error before the new tables are in place everything is as it was.
  Status run(DbCore& db);

 private:
  // What becomes of the inputs.
  struct Plan {
    TableList merged;
    TableList untouched;  // sorted
    TableList set_aside;
  };

  CompactionJob(ColumnFamily& family, uint32_t target, TableList inputs)
      : family_(family), target_(target), inputs_(std::move(inputs)) {}

  Result<Plan> make_plan() const;
  bool changes_nothing(const Plan& plan) const;
  Result<TableList> rewrite(DbCore& db, const Plan& plan) const;
  Status merge(const DbShared& shared, const TableList& tables, CompactionRetention retention,
               CompactionOutput& output) const;

  ColumnFamily& family_;
  uint32_t target_;
  TableList inputs_;
  std::optional<KeyRangeGuard> range_;
  bool ends_with_database_ = false;
  bool treats_target_as_bottom_ = false;
};

}  // namespace peladb
