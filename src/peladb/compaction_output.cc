#include "peladb/compaction_output.h"

#include <algorithm>
#include <utility>

#include "base/file.h"
#include "base/result.h"

namespace peladb {

namespace {

constexpr uint64_t EXPECTED_ENTRIES = 4096;
// The first and last key of a table stay in memory and are written with every MANIFEST. So that
// keys of megabytes don't fill both, a table is at least this many times as long as a key.
constexpr uint64_t TABLE_BYTES_PER_KEY_BYTE_MIN = 64;

}  // namespace

CompactionOutput::CompactionOutput(DbCore& db, const ColumnFamily& family, Settings settings)
    : family_(family),
      settings_(std::move(settings)),
      table_bytes_max_(std::max<uint64_t>(family.config().target_file_size, 1)),
      tables_(db, family, settings_.level) {}

CompactionOutput::~CompactionOutput() {
  if (!is_finished_) tables_.discard();
}

Status CompactionOutput::add(const WriteRecord& record, bool is_new_key) {
  if (is_new_key || !tables_.has_open_table()) KORVEL_TRY_VOID(prepare_table(record.key));
  return tables_.add(record);
}

bool CompactionOutput::passes_neighbour(std::string_view key) {
  const TableList& neighbours = settings_.neighbours;
  const size_t before = neighbours_passed_;
  while (neighbours_passed_ < neighbours.size() &&
         family_.comparator()->compare(neighbours[neighbours_passed_]->meta().largest, key) < 0) {
    ++neighbours_passed_;
  }
  return neighbours_passed_ != before;
}

Status CompactionOutput::prepare_table(std::string_view key) {
  const bool is_behind_neighbour = passes_neighbour(key);
  if (tables_.has_open_table()) {
    const uint64_t bytes_max =
        std::max(table_bytes_max_, TABLE_BYTES_PER_KEY_BYTE_MIN * key.size());
    const bool must_end = is_behind_neighbour || tables_.open_table_bytes() >= bytes_max;
    // Keys with equal prefixes share a partition, so its name need not be worked out for each key.
    if (!must_end && (!settings_.partitions ||
                      settings_.partitions->partition_prefix(key) == partition_prefix_)) {
      return {};
    }
    KORVEL_TRY_VOID(tables_.end_table(table_meta()));
  }
  if (settings_.partitions) {
    partition_ = settings_.partitions->partition_name(key);
    partition_prefix_ = settings_.partitions->partition_prefix(key);
  }
  return tables_.start_table(EXPECTED_ENTRIES);
}

TableMeta CompactionOutput::table_meta() const {
  TableMeta meta;
  meta.created_at = settings_.created_at;
  meta.partition = partition_;
  return meta;
}

Result<TableList> CompactionOutput::finish() {
  KORVEL_TRY(tables, tables_.finish(table_meta()));
  if (tables.empty()) {
    // A finished table would have done this. It makes the removal of old logs durable before the
    // deletions in the inputs go: replayed without them, those logs would bring back what is
    // deleted.
    KORVEL_TRY_VOID(korvel::base::sync_directory(family_.dir()));
  }
  is_finished_ = true;
  return tables;
}

}  // namespace peladb
