#include "peladb/compaction_output.h"

#include <algorithm>
#include <utility>

#include "base/file.h"
#include "base/result.h"
#include "peladb/db_internal.h"

namespace peladb {

namespace {

constexpr uint64_t EXPECTED_ENTRIES = 4096;

}  // namespace

CompactionOutput::CompactionOutput(DbCore& db, const ColumnFamily& family, Settings settings)
    : db_(db),
      family_(family),
      settings_(std::move(settings)),
      table_bytes_max_(std::max<uint64_t>(family.config().target_file_size, 1)),
      finisher_(family) {}

CompactionOutput::~CompactionOutput() {
  if (is_finished_) return;
  writer_.reset();
  finisher_.reset();  // not before it is done with its files
  for (const uint64_t id : table_ids_) family_.remove_table_files(id);
}

Status CompactionOutput::add(const WriteRecord& record, bool is_new_key) {
  if (is_new_key || writer_ == nullptr) KORVEL_TRY_VOID(prepare_table(record.key));
  table_bytes_ += record.key.size() + record.value.size();
  return writer_->add(record);
}

Status CompactionOutput::prepare_table(std::string_view key) {
  if (writer_ != nullptr) {
    const bool is_full = table_bytes_ >= table_bytes_max_;
    // Keys with equal prefixes share a partition, so its name need not be worked out for each key.
    if (!is_full && (!settings_.partitions ||
                     settings_.partitions->partition_prefix(key) == partition_prefix_)) {
      return {};
    }
    KORVEL_TRY_VOID(finisher_->finish(std::move(writer_), table_meta()));
  }
  return start_table(key);
}

Status CompactionOutput::start_table(std::string_view key) {
  if (settings_.partitions) {
    partition_ = settings_.partitions->partition_name(key);
    partition_prefix_ = settings_.partitions->partition_prefix(key);
  }
  const uint64_t id = db_.take_table_id();
  table_ids_.push_back(id);
  table_bytes_ = 0;
  KORVEL_TRY_ASSIGN(writer_, family_.new_table_writer(id, EXPECTED_ENTRIES, settings_.level));
  return {};
}

TableMeta CompactionOutput::table_meta() const {
  TableMeta meta;
  meta.created_at = settings_.created_at;
  meta.partition = partition_;
  meta.id = table_ids_.empty() ? 0 : table_ids_.back();
  meta.level = settings_.level;
  return meta;
}

Result<TableList> CompactionOutput::finish() {
  KORVEL_TRY(tables, finisher_->finish_last(std::move(writer_), table_meta()));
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
