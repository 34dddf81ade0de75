#include "peladb/compaction_job.h"

#include <algorithm>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "base/clock.h"
#include "base/result.h"
#include "peladb/common/merged_iterator.h"
#include "peladb/compaction_output.h"
#include "peladb/db_internal.h"
#include "peladb/family/older_versions.h"
#include "peladb/table/level_iterator.h"
#include "peladb/table/table_iterator.h"

namespace peladb {

// Decides which versions go into the new tables. Entries come in table order.
class CompactionRetention {
 public:
  // Versions above `limit` are kept, and so is the newest one at or below it. With `older`, that is
  // at the bottom, a deleted or expired one goes too unless it still hides something.
  CompactionRetention(uint64_t limit, OlderVersions* older) : limit_(limit), older_(older) {}

  bool keeps(const InternalEntry& entry, bool is_new_key) {
    if (is_new_key) is_settled_ = false;
    if (entry.sequence > limit_) return true;
    if (std::exchange(is_settled_, true)) return false;
    if (older_ == nullptr || !(entry.tombstone() || is_expired(entry.expiry, now_))) return true;
    return older_->may_exist(entry.key, entry.sequence);
  }

 private:
  const uint64_t limit_;
  const int64_t now_ = korvel::base::wall_clock_ns();
  OlderVersions* const older_;
  bool is_settled_ = false;  // the version that the oldest reader sees of this key has passed
};

namespace {

// How many entries an explicit job merges between two looks at whether the database is closing.
constexpr uint64_t CLOSING_CHECK_ENTRIES = 1 << 14;

// Tells where a stream in table order goes on to another key.
class KeyChange {
 public:
  explicit KeyChange(const Comparator& comparator)
      : comparator_(comparator), equal_means_identical_(comparator.equal_means_identical()) {}

  // Called for every entry: the views of the one before are still valid then.
  bool next(const InternalEntry& entry) {
    const bool changed = !has_key_ || !is_current(entry);
    has_key_ = true;
    key_ = entry.key;
    key_prefix_ = entry.key_prefix;
    return changed;
  }

 private:
  bool is_current(const InternalEntry& entry) const {
    if (!equal_means_identical_) return comparator_.compare(entry.key, key_) == 0;
    return entry.key_prefix == key_prefix_ && entry.key == key_;
  }

  const Comparator& comparator_;
  const bool equal_means_identical_;
  bool has_key_ = false;
  std::string_view key_;
  uint64_t key_prefix_ = 0;
};

// Tables of level 0 are a source each, those of a deeper level one together. What is read once, and
// then replaced, stays out of the block cache.
Result<MergedIterator> open_inputs(const TableList& inputs,
                                   const std::shared_ptr<const Comparator>& comparator) {
  MergedIterator::Sources sources;
  const std::span<const TableRef> tables(inputs);
  for (size_t i = 0; i < tables.size();) {
    const uint32_t level = tables[i]->meta().level;
    if (level == 0) {
      KORVEL_TRY(reader, tables[i]->reader());
      sources.push_back(std::make_unique<TableIter>(std::move(reader), CacheUse::Bypass));
      ++i;
      continue;
    }
    const size_t first = i;
    while (i < tables.size() && tables[i]->meta().level == level) ++i;
    sources.push_back(std::make_unique<LevelIterator>(tables.subspan(first, i - first), *comparator,
                                                      CacheUse::Bypass));
  }
  return MergedIterator(comparator, std::move(sources));
}

// When the newest entries of the inputs were written as a table.
std::optional<uint64_t> newest_creation(const TableList& inputs) {
  std::optional<int64_t> newest;
  for (const TableRef& table : inputs) {
    if (const auto& created = table->meta().created_at) {
      newest = std::max(newest.value_or(INT64_MIN), static_cast<int64_t>(*created));
    }
  }
  if (!newest) return std::nullopt;
  return static_cast<uint64_t>(*newest);
}

}  // namespace

std::expected<CompactionJob, CompactionJob::Refusal> CompactionJob::reserve(ColumnFamily& family,
                                                                            uint32_t source,
                                                                            uint32_t target,
                                                                            TableList tables) {
  const auto [low, high] = table_key_span(tables, *family.comparator());
  CompactionJob job(family, source, target, tables);
  if (family.collect_overlapping(target, low, high, job.inputs_)) {
    return std::unexpected(Refusal::Foreign);
  }
  auto [start, end] = table_key_span(job.inputs_, *family.comparator());
  job.range_ = family.range_lock().try_lock({std::move(start), std::move(end)});
  if (!job.range_) return std::unexpected(Refusal::Busy);

  // Between the choice and the lock another job may have replaced some of them.
  const TableList present = family.own_tables(source);
  const bool unchanged = std::ranges::all_of(tables, [&](const TableRef& table) {
    return std::ranges::find(present, table) != present.end();
  });
  if (!unchanged || family.collect_overlapping(target, low, high, tables) ||
      tables != job.inputs_) {
    return std::unexpected(Refusal::Busy);
  }
  return job;
}

CompactionJob CompactionJob::explicit_job(ColumnFamily& family, uint32_t source, uint32_t target,
                                          TableList inputs) {
  CompactionJob job(family, source, target, std::move(inputs));
  job.ends_with_database_ = true;
  return job;
}

Status CompactionJob::run(DbCore& db) {
  if (inputs_.empty()) return {};
  std::set<uint64_t> input_ids;
  for (const TableRef& table : inputs_) input_ids.insert(table->id());

  CompactionOutput::Settings settings{
      .level = target_, .created_at = newest_creation(inputs_), .partitions = {}};
  // The limit comes before the state that is searched for older versions: whatever is written after
  // the state was taken is above the limit then.
  const uint64_t limit = db.snapshots.compaction_limit(&family_);
  CfStateRef state = family_.state();
  std::optional<OlderVersions> older;
  if (target_ + 1 >= state->levels.size()) {
    KORVEL_TRY_ASSIGN(settings.partitions, family_.partition_scheme());
    const auto [low, high] = table_key_span(inputs_, *family_.comparator());
    older.emplace(state, input_ids, *family_.comparator(), low, high);
  }
  state.reset();

  CompactionOutput output(db, family_, std::move(settings));
  const bool drops_deletions = older && !family_.has_flushed_logs();
  KORVEL_TRY_VOID(
      merge(*db.shared, CompactionRetention(limit, drops_deletions ? &*older : nullptr), output));
  KORVEL_TRY(tables, output.finish());
  family_.apply_compaction({.input_level = source_,
                            .output_level = target_,
                            .removed = std::move(input_ids),
                            .added = std::move(tables)});
  KORVEL_TRY_VOID(db.persist_manifest());
  for (const TableRef& table : inputs_) table->mark_obsolete();
  return {};
}

Status CompactionJob::merge(const DbShared& shared, CompactionRetention retention,
                            CompactionOutput& output) const {
  KORVEL_TRY(entries, open_inputs(inputs_, family_.comparator()));
  KeyChange key_change(*family_.comparator());
  bool is_new_key = false;  // to the output
  std::string separated_value;
  uint64_t until_check = CLOSING_CHECK_ENTRIES;
  for (entries.seek_to_first(); entries.valid(); entries.next()) {
    if (--until_check == 0) {
      until_check = CLOSING_CHECK_ENTRIES;
      if (ends_with_database_ && shared.closing.load(std::memory_order_relaxed)) {
        return std::unexpected(DbError::busy("database is closing"));
      }
    }
    const InternalEntry& entry = entries.entry();
    const bool changed = key_change.next(entry);
    is_new_key |= changed;
    if (!retention.keeps(entry, changed)) continue;
    WriteRecord record{.key = entry.key,
                       .value = entry.value,
                       .sequence = entry.sequence,
                       .expiry = entry.expiry,
                       .tombstone = entry.tombstone(),
                       .spare = entry.spare()};
    if (entry.separated()) {
      separated_value.clear();
      KORVEL_TRY_VOID(entries.append_value(separated_value));
      record.value = separated_value;
    }
    KORVEL_TRY_VOID(output.add(record, std::exchange(is_new_key, false)));
  }
  if (entries.status()) return std::unexpected(*entries.status());
  return {};
}

}  // namespace peladb
