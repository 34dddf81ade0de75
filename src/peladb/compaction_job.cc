/*
 * Carries one compaction from its input tables to the tables that replace them. A job comes from
 * reserve(), which locks a key range, or from explicit_job(), whose caller holds one. run() sorts
 * the inputs into those to merge, to move as they are and to set aside, then streams the first
 * kind in table order through CompactionRetention, which picks the versions, into a
 * CompactionOutput. The family changes only once the new tables are finished, and merged inputs
 * become obsolete only after the manifest is written.
 */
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
#include "peladb/table/sorted_run.h"

namespace peladb {

// Decides which versions go into the new tables. Entries come in table order.
class CompactionRetention {
 public:
  // Versions above `limit` are kept, and so is the newest one at or below it. With `older`, that is
  // at the bottom, a deleted or expired one goes too unless it still hides something.
  CompactionRetention(uint64_t limit, OlderVersions* older) : limit_(limit), older_(older) {}

  // The versions of a key must arrive newest first. With a limit of 10 and versions 15, 9 and 4,
  // 15 stays because it is above the limit, 9 is the newest that the oldest reader sees, and 4
  // goes because 9 hides it from everyone.
  bool keeps(const InternalEntry& entry, bool is_new_key) {
    if (is_new_key) is_settled_ = false;
    if (entry.sequence > limit_) return true;
    // The version that settles a key marks it even if it is dropped itself below, so a deletion
    // that goes doesn't let the older versions behind it through.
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

MergedIterator merge_runs(const std::vector<SortedRun>& runs,
                          const std::shared_ptr<const Comparator>& comparator) {
  MergedIterator::Sources sources;
  for (const SortedRun& run : runs) {
    sources.push_back(std::make_unique<LevelIterator>(run.tables(), *comparator, CacheUse::Bypass));
  }
  return MergedIterator(comparator, std::move(sources));
}

// Whether another table of `runs` has an entry within the keys of this one.
Result<bool> is_touched(const TableRef& table, const std::vector<SortedRun>& runs,
                        const KeyOrder& order) {
  const TableMeta& meta = table->meta();
  for (const SortedRun& run : runs) {
    for (const TableRef& other : run.tables_from(meta.smallest)) {
      // The tables of a run come in key order, so once one begins behind this table's last key, no
      // later one can reach it.
      if (order.less(meta.largest, other->meta().smallest)) break;
      if (other == table) continue;
      KORVEL_TRY(touches, other->holds_entry_in(meta.smallest, meta.largest, Table::End::Included));
      if (touches) return true;
    }
  }
  return false;
}

bool contains_all(const TableList& tables, const TableList& wanted) {
  const std::set<uint64_t> ids = table_ids(tables);
  return std::ranges::all_of(wanted,
                             [&](const TableRef& table) { return ids.contains(table->id()); });
}

// When the newest entries of the inputs were written as a table.
std::optional<uint64_t> newest_creation(const TableList& inputs) {
  std::optional<int64_t> newest;
  for (const TableRef& table : inputs) {
    if (const auto& created = table->meta().created_at) {
      // Compared as signed numbers: the bit pattern of -5 loses to 3 here, while unsigned it would
      // win. Tables without a creation time don't count.
      newest = std::max(newest.value_or(INT64_MIN), static_cast<int64_t>(*created));
    }
  }
  if (!newest) return std::nullopt;
  return static_cast<uint64_t>(*newest);
}

}  // namespace

TableList CompactionJob::with_overlapping(const ColumnFamily& family, uint32_t target,
                                          TableList tables) {
  if (tables.empty()) return tables;
  const auto [low, high] = table_key_span(tables, *family.comparator());
  family.collect_overlapping(target, low, high, tables);
  return tables;
}

std::optional<CompactionJob> CompactionJob::reserve(ColumnFamily& family, uint32_t source,
                                                    uint32_t target, TableList tables) {
  // Works on a copy, as the original choice is needed for the second look below. The lock covers
  // all inputs: tables over c to f with a target table over a to d take a to f.
  CompactionJob job(family, target, with_overlapping(family, target, tables));
  auto [start, end] = table_key_span(job.inputs_, *family.comparator());
  job.range_ = family.range_lock().try_lock({std::move(start), std::move(end)});
  // Between the choice and the lock another job may have replaced some of them.
  if (!job.range_ || !contains_all(family.own_tables(source), tables) ||
      with_overlapping(family, target, std::move(tables)) != job.inputs_) {
    return std::nullopt;
  }
  return job;
}

CompactionJob CompactionJob::explicit_job(ColumnFamily& family, uint32_t target, TableList inputs) {
  CompactionJob job(family, target, std::move(inputs));
  job.ends_with_database_ = true;
  return job;
}

Result<CompactionJob::Plan> CompactionJob::make_plan() const {
  const KeyOrder order(*family_.comparator());
  const std::vector<SortedRun> runs = SortedRun::stack(inputs_, *family_.comparator());
  Plan plan;
  for (const TableRef& table : inputs_) {
    if (!table->meta().tier) {
      plan.merged.push_back(table);
      continue;
    }
    KORVEL_TRY(touched, is_touched(table, runs, order));
    if (!touched) {
      plan.untouched.push_back(table);
    } else {
      (family_.is_foreign(table->meta()) ? plan.set_aside : plan.merged).push_back(table);
    }
  }
  // CompactionOutput walks its neighbours with an index that only moves forward, so they must come
  // in key order.
  family_.sort_by_smallest(plan.untouched);
  return plan;
}

// Without this, untouched tables that already lie in the target level would be taken out and put
// back, and a manifest written for nothing. A job without inputs ends here as well.
bool CompactionJob::changes_nothing(const Plan& plan) const {
  if (!plan.merged.empty() || !plan.set_aside.empty()) return false;
  const CfStateRef state = family_.state();
  return plan.untouched.empty() ||
         (target_ < state->levels.size() && contains_all(state->level(target_), plan.untouched));
}

Status CompactionJob::run(DbCore& db) {
  KORVEL_TRY(plan, make_plan());
  if (changes_nothing(plan)) return {};
  KORVEL_TRY(tables, rewrite(db, plan));
  // The untouched tables are among the removed ids too, so adding them here moves them to the
  // target level. The new tables fit between them, because the output ends a table wherever it
  // passes a neighbour.
  tables.insert(tables.end(), plan.untouched.begin(), plan.untouched.end());
  family_.apply_compaction({.output_level = target_,
                            .removed = table_ids(inputs_),
                            .added = std::move(tables),
                            .set_aside = plan.set_aside});
  KORVEL_TRY_VOID(db.persist_manifest());
  // Comes after the manifest is written, as the one before it still names these tables and needs
  // their files. The other inputs live on in the family.
  for (const TableRef& table : plan.merged) table->mark_obsolete();
  return {};
}

Result<TableList> CompactionJob::rewrite(DbCore& db, const Plan& plan) const {
  CompactionOutput::Settings settings{.level = target_,
                                      .created_at = newest_creation(plan.merged),
                                      .partitions = {},
                                      .neighbours = plan.untouched};
  // The limit comes before the state that is searched for older versions: whatever is written after
  // the state was taken is above the limit then.
  const uint64_t limit = db.snapshots.compaction_limit(&family_);
  CfStateRef state = family_.state();
  std::optional<OlderVersions> older;
  // Deletions can go only at the bottom, and only there are tables split by partition. With 7
  // levels, target 6 is the bottom and 5 is not, unless the job was told to treat it so.
  if (treats_target_as_bottom_ || target_ + 1 >= state->levels.size()) {
    KORVEL_TRY_ASSIGN(settings.partitions, family_.partition_scheme());
    const auto [low, high] = table_key_span(plan.merged, *family_.comparator());
    older.emplace(state, table_ids(plan.merged), *family_.comparator(), low, high);
  }
  // A merge can run for hours, and this reference would hold on to the old state all that time.
  state.reset();

  CompactionOutput output(db, family_, std::move(settings));
  // While flushed logs remain, deletions stay: replaying such a log without them would bring the
  // deleted values back.
  const bool drops_deletions = older && !family_.has_flushed_logs();
  KORVEL_TRY_VOID(merge(*db.shared, plan.merged,
                        CompactionRetention(limit, drops_deletions ? &*older : nullptr), output));
  return output.finish();
}

Status CompactionJob::merge(const DbShared& shared, const TableList& tables,
                            CompactionRetention retention, CompactionOutput& output) const {
  const std::vector<SortedRun> runs = SortedRun::stack(tables, *family_.comparator());
  MergedIterator entries = merge_runs(runs, family_.comparator());
  KeyChange key_change(*family_.comparator());
  // Stays set until an entry is written. The output changes tables only at a new key, so the
  // versions of one key are never split over two tables.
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
  // The loop also ends on a read error. Taken for the end of the input, it would let run() replace
  // the inputs with tables that lack the rest.
  if (entries.status()) return std::unexpected(*entries.status());
  return {};
}

}  // namespace peladb
