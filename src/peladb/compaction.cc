#include "peladb/compaction.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "base/result.h"
#include "peladb/common/fail_stop_latch.h"
#include "peladb/common/key_range_lock.h"
#include "peladb/compaction_job.h"
#include "peladb/db.h"
#include "peladb/db_internal.h"
#include "peladb/family/column_family.h"

namespace peladb {

namespace compaction {

namespace {

// Level 0 has fallen behind with more than this many times the tables that trigger a compaction.
constexpr size_t LEVEL0_BEHIND_FACTOR = 4;
// Tables that overlap are open together, each with its files mapped.
constexpr size_t LEVEL0_INPUTS_MAX = 4096;

// A level that holds more than it should.
struct Candidate {
  double score;
  uint32_t level;
};

// The most overdue first; among equals the one nearer to level 0.
std::vector<Candidate> find_candidates(const ColumnFamily& family) {
  std::vector<Candidate> candidates;
  const double trigger = std::max<uint32_t>(family.config().l0_compaction_trigger, 1);
  const auto level0_tables = static_cast<double>(family.own_tables(0).size());
  if (level0_tables >= trigger) candidates.push_back({level0_tables / trigger, 0});
  for (uint32_t level = 1; level <= family.bottom_level(); ++level) {
    const auto bytes = static_cast<double>(family.level_bytes(level));
    const auto target = static_cast<double>(family.level_target(level));
    if (bytes > target) candidates.push_back({bytes / target, level});
  }
  std::ranges::stable_sort(candidates, std::ranges::greater(), &Candidate::score);
  return candidates;
}

struct Choice {
  std::optional<CompactionJob> job;
  bool was_blocked = false;  // other work holds the tables that a job would need
};

// Takes the job; true when there is one.
bool take(std::optional<CompactionJob> reserved, Choice& choice) {
  if (reserved) choice.job.emplace(std::move(*reserved));
  choice.was_blocked |= !reserved;
  return reserved.has_value();
}

// The oldest tables of level 0, as many as trigger a compaction. A job rewrites most of level 1
// however few it takes, so once level 0 has fallen far behind it takes up to that level's size.
bool choose_from_level0(ColumnFamily& family, Choice& choice) {
  TableList tables = family.own_tables(0);
  std::ranges::reverse(tables);
  const size_t trigger = std::max<uint32_t>(family.config().l0_compaction_trigger, 1);
  const uint64_t bytes_max =
      tables.size() > LEVEL0_BEHIND_FACTOR * trigger ? family.level_target(1) : 0;
  size_t count = 0;
  for (uint64_t bytes = 0; count < tables.size(); ++count) {
    bytes += tables[count]->meta().size_bytes();
    if (count >= trigger && (bytes > bytes_max || count >= LEVEL0_INPUTS_MAX)) break;
  }
  tables.resize(count);
  return !tables.empty() && take(CompactionJob::reserve(family, 0, 1, std::move(tables)), choice);
}

// One table of a deeper level, starting behind the one that was chosen last: the work goes round
// the whole key space.
bool choose_from_level(ColumnFamily& family, uint32_t level, Choice& choice) {
  const TableList tables = family.own_tables(level);
  ColumnFamily::CompactionProgress& progress = family.compaction();
  size_t start = 0;
  {
    std::lock_guard lock(progress.cursors_mutex);
    if (const auto cursor = progress.cursors.find(level); cursor != progress.cursors.end()) {
      const auto behind = std::ranges::find_if(tables, [&](const TableRef& table) {
        return family.comparator()->compare(table->meta().smallest, cursor->second) >= 0;
      });
      if (behind != tables.end()) start = static_cast<size_t>(behind - tables.begin());
    }
  }
  for (size_t i = 0; i < tables.size(); ++i) {
    const TableRef& table = tables[(start + i) % tables.size()];
    if (!take(CompactionJob::reserve(family, level, level + 1, {table}), choice)) continue;
    std::lock_guard lock(progress.cursors_mutex);
    progress.cursors.insert_or_assign(level, table->meta().largest);
    return true;
  }
  return false;
}

Choice choose_job(ColumnFamily& family) {
  Choice choice;
  for (const Candidate& candidate : find_candidates(family)) {
    const bool chosen = candidate.level == 0 ? choose_from_level0(family, choice)
                                             : choose_from_level(family, candidate.level, choice);
    if (chosen) break;
  }
  return choice;
}

Status drop_old_tables(DbCore& db, ColumnFamily& family) {
  const std::lock_guard running(family.compaction().running);
  const KeyRangeGuard everything = family.range_lock().lock({});
  const ColumnFamilyConfig& config = family.config();
  const TableList dropped = family.fifo_drop(config.fifo_max_bytes, config.fifo_max_age);
  if (dropped.empty()) return {};
  KORVEL_TRY_VOID(db.persist_manifest());
  for (const TableRef& table : dropped) table->mark_obsolete();
  family.compaction().completed += dropped.size();
  return {};
}

// The caller holds the whole key range.
Status compact_level_into(DbCore& db, ColumnFamily& family, uint32_t source, uint32_t target) {
  KORVEL_TRY_VOID(db.shared->latch->check());
  TableList inputs = family.own_tables(source);
  if (source != target) {
    inputs = CompactionJob::with_overlapping(family, target, std::move(inputs));
  } else if (target != 0) {
    inputs = family.state()->level(target);  // new tables must not span a foreign one
  }
  KORVEL_TRY_VOID(CompactionJob::explicit_job(family, target, std::move(inputs)).run(db));
  ++family.compaction().completed;
  return {};
}

Status compact_all_levels(DbCore& db, ColumnFamily& family) {
  const std::lock_guard running(family.compaction().running);
  const KeyRangeGuard everything = family.range_lock().lock({});
  const uint32_t bottom = family.bottom_level();
  for (uint32_t level = 0; level < bottom; ++level) {
    KORVEL_TRY_VOID(compact_level_into(db, family, level, level + 1));
  }
  return compact_level_into(db, family, bottom, bottom);
}

}  // namespace

Result<Outcome> run_pending_compactions(DbCore& db, const std::shared_ptr<ColumnFamily>& family) {
  if (family->config().compaction_style == CompactionStyle::Fifo) {
    KORVEL_TRY_VOID(drop_old_tables(db, *family));
    return Outcome::Done;
  }
  do {
    KORVEL_TRY_VOID(db.shared->latch->check());
    // An explicit run waits for the whole key range, and would never get it if one job followed the
    // other.
    if (!std::unique_lock(family->compaction().running, std::try_to_lock)) return Outcome::Blocked;
    Choice choice = choose_job(*family);
    if (!choice.job) {
      // The caller finds the figure up to date, also when another thread did the last of the work.
      family->update_compaction_debt();
      return choice.was_blocked ? Outcome::Blocked : Outcome::Done;
    }
    KORVEL_TRY_VOID(choice.job->run(db));
    ++family->compaction().completed;
    family->update_compaction_debt();
  } while (!db.shared->closing.load() || db.options.compact_after_stop);
  return Outcome::Done;
}

Status compact_column_family(DbCore& db, const std::shared_ptr<ColumnFamily>& family) {
  KORVEL_TRY(open, db.begin_change());
  KORVEL_TRY_VOID(run_pending_compactions(db, family));
  if (family->config().compaction_style == CompactionStyle::Fifo) return {};
  const Status merged = compact_all_levels(db, *family);
  family->update_compaction_debt();
  return merged;
}

}  // namespace compaction

Status Db::compact_column_family(const ColumnFamilyRef& family) {
  return compaction::compact_column_family(*core_, family);
}

}  // namespace peladb
