// Cuts the entries that a compaction keeps into tables of one level.
//
// A table ends once it has reached the family's target size, or a larger one if its keys are very
// long, and at the bottom also where the partition changes, and before a table that stays in the
// level; never between two versions of one key, since a point read looks into one table of a level
// only.
//
// Threads: one at a time.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "peladb/common/options.h"
#include "peladb/family/column_family.h"
#include "peladb/table_run.h"

namespace peladb {

struct DbCore;

class CompactionOutput {
 public:
  struct Settings {
    uint32_t level = 0;
    std::optional<uint64_t> created_at;         // what the new tables carry on from the old ones
    std::optional<PartitionScheme> partitions;  // at the bottom only
    TableList
        neighbours{};  // of the level, among the new tables but apart from every new key; sorted
  };

  CompactionOutput(DbCore& db, const ColumnFamily& family, Settings settings);
  // Deletes every file unless finish() succeeded.
  ~CompactionOutput();
  CompactionOutput(const CompactionOutput&) = delete;
  CompactionOutput& operator=(const CompactionOutput&) = delete;

  // In table order. `is_new_key` is false for a further version of the key added last.
  Status add(const WriteRecord& record, bool is_new_key);

  // Makes everything durable; the tables belong to no level yet.
  Result<TableList> finish();

 private:
  // Opens a table for `key`, unless the open one takes it too.
  Status prepare_table(std::string_view key);
  // Whether a neighbour lies between the last key and this one.
  bool passes_neighbour(std::string_view key);
  TableMeta table_meta() const;

  const ColumnFamily& family_;
  const Settings settings_;
  const uint64_t table_bytes_max_;

  TableRun tables_;
  std::optional<std::string> partition_;  // of the open table, like the next
  std::optional<std::string> partition_prefix_;
  size_t neighbours_passed_ = 0;
  bool is_finished_ = false;
};

}  // namespace peladb
