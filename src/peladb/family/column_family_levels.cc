// The levels as compaction sees them: only tables that this database may rewrite and delete.
#include <algorithm>
#include <filesystem>
#include <unordered_set>

#include "base/saturating.h"
#include "peladb/family/column_family.h"
#include "peladb/family/rotating_log.h"
#include "peladb/table/object_name.h"
#include "peladb/table/sorted_run.h"

namespace peladb {

namespace {

// Gives compaction its view of the levels and carries out its decisions. The queries measure
// levels and pick tables from a snapshot of the state, leaving out those that another database
// published where rewriting is the question. apply_compaction() and fifo_drop() publish the
// outcome, and update_compaction_debt() turns sizes and targets into the figure that slows writers
// down.
const TableList& tables_of(const CfState& state, uint32_t level) {
  static const TableList NONE;
  return level < state.levels.size() ? state.level(level) : NONE;
}

// How long ago the file was written; none when that can't be told.
std::optional<std::chrono::nanoseconds> file_age(const std::string& path) {
  std::error_code error;
  const auto written = std::filesystem::last_write_time(path, error);
  if (error) return std::nullopt;
  return std::filesystem::file_time_type::clock::now() - written;
}

}  // namespace

uint32_t ColumnFamily::bottom_level() const {
  return static_cast<uint32_t>(state()->levels.size() - 1);
}

// A table without an object name is the family's own. A name from which no nonce can be read
// counts as foreign, so that in doubt the table is neither rewritten nor deleted.
bool ColumnFamily::is_foreign(const TableMeta& meta) const {
  if (!meta.object) return false;
  const std::optional<uint64_t> nonce = nonce_of_object(*meta.object);
  return !nonce || nonce != shared_->instance_nonce;
}

// Multiplies the base once for each level below the first: with a base of 64 and a ratio of 10,
// levels 1, 2 and 3 may hold 64, 640 and 6400 bytes. A ratio of 0 or 1 counts as 2, so targets
// keep growing, and the product saturates instead of wrapping round to a small target.
uint64_t ColumnFamily::level_target(uint32_t level) const {
  uint64_t target = config_.l1_base_bytes;
  for (uint32_t i = 1; i < level; ++i) {
    target =
        korvel::base::saturating_multiply(target, std::max<uint64_t>(config_.level_size_ratio, 2));
  }
  // A base of 0 would otherwise make every target 0.
  return std::max<uint64_t>(target, 1);
}

TableList ColumnFamily::own_tables(uint32_t level) const {
  const CfStateRef current = state();
  const uint64_t logged_table = logged_table_.load();  // after the state, which may hold it
  TableList tables;
  for (const TableRef& table : tables_of(*current, level)) {
    if (table->id() != logged_table && !is_foreign(table->meta())) {
      tables.push_back(table);
    }
  }
  return tables;
}

uint64_t ColumnFamily::level_bytes(uint32_t level) const {
  const CfStateRef current = state();
  uint64_t bytes = 0;
  for (const TableRef& table : tables_of(*current, level)) {
    if (!is_foreign(table->meta())) bytes += table->meta().size_bytes();
  }
  return bytes;
}

void ColumnFamily::collect_overlapping(uint32_t level, std::string_view low, std::string_view high,
                                       TableList& out) const {
  const CfStateRef current = state();
  if (level >= current->runs.size()) return;
  const KeyOrder order(*comparator_);
  for (const SortedRun& run : *current->runs[level]) {
    for (const TableRef& table : run.tables_from(low)) {
      // Tables within a run are ordered, so the first that starts beyond `high` ends this run. The
      // next run still has to be searched.
      if (order.less(high, table->meta().smallest)) break;
      out.push_back(table);
    }
  }
}

bool ColumnFamily::has_flushed_logs() const { return log_->has_flushed_logs(); }

void ColumnFamily::apply_compaction(const CompactionEdit& edit) {
  const auto is_removed = [&](const TableRef& table) { return edit.removed.contains(table->id()); };
  edit_state([&](CfState& state) {
    // A compaction may open a deeper level; the levels up to it are created empty, so that the
    // loop below can index the output level.
    while (state.levels.size() <= edit.output_level) {
      state.levels.push_back(std::make_shared<const TableList>());
    }
    for (uint32_t level = 0; level < state.levels.size(); ++level) {
      const bool is_output = level == edit.output_level;
      const bool takes_set_aside = level == 0 && !edit.set_aside.empty();
      // Untouched levels keep their list, which old and new state then share. The output level is
      // rebuilt even when nothing is added to it.
      if (!is_output && !takes_set_aside && std::ranges::none_of(state.level(level), is_removed)) {
        continue;
      }
      TableList tables = state.level(level);
      std::erase_if(tables, is_removed);
      if (is_output) {
        tables.insert(tables.end(), edit.added.begin(), edit.added.end());
        sort_by_smallest(tables);
      }
      // Appended after any sorting, since the end of level 0 is its oldest place.
      if (takes_set_aside)
        tables.insert(tables.end(), edit.set_aside.begin(), edit.set_aside.end());
      state.levels[level] = std::make_shared<const TableList>(std::move(tables));
    }
  });
}

TableList ColumnFamily::fifo_drop(uint64_t max_bytes, Duration max_age) {
  // File times are read before the state is locked. A table that arrives meanwhile is the newest.
  TableList tables = state()->level(0);
  // Ids stand for age here: both passes below count on meeting the oldest table first.
  std::ranges::sort(tables, {}, &Table::id);
  TableList dropped;
  std::unordered_set<uint64_t> ids;
  uint64_t total = 0;
  for (const TableRef& table : tables) {
    total = korvel::base::saturating_add(total, table->meta().size_bytes());
    if (max_age.is_zero()) continue;
    const auto age = file_age(local_table_path(table->id()));
    // A table whose age can't be told is not dropped for its age, though the size limit can still
    // take it.
    if (age && *age > max_age.to_chrono() && ids.insert(table->id()).second) {
      dropped.push_back(table);
    }
  }
  for (const TableRef& table : tables) {
    if (max_bytes == 0 || total <= max_bytes) break;
    // A table already dropped for its age is not listed again, but its bytes are still subtracted.
    // With sizes 40, 30 and 30 and a limit of 50, the total goes from 100 to 60 to 30, and the
    // newest table stays.
    if (ids.insert(table->id()).second) dropped.push_back(table);
    total -= std::min(total, table->meta().size_bytes());
  }
  if (!dropped.empty()) {
    edit_level(0, [&](TableList& level) {
      std::erase_if(level, [&](const TableRef& table) { return ids.contains(table->id()); });
    });
  }
  return dropped;
}

void ColumnFamily::update_compaction_debt() {
  // One at a time: what an earlier look found must not replace what a later one did. With nothing
  // left to compact it would stop the writers for ever.
  std::unique_lock lock(debt_mutex_);
  uint64_t debt = 0;
  // Families that only drop whole tables never merge, so they owe nothing.
  if (config_.compaction_style == CompactionStyle::Leveled) {
    // Level 0 owes all its bytes or none: with a trigger of 4, four tables owe nothing and a fifth
    // makes the whole level count.
    if (own_tables(0).size() > std::max<uint32_t>(config_.l0_compaction_trigger, 1)) {
      debt = level_bytes(0);
    }
    const auto levels = static_cast<uint32_t>(state()->levels.size());
    for (uint32_t level = 1; level < levels; ++level) {
      const uint64_t bytes = level_bytes(level);
      const uint64_t target = level_target(level);
      // Deeper levels owe just their excess: 700 bytes against a target of 640 add 60.
      if (bytes > target) debt = korvel::base::saturating_add(debt, bytes - target);
    }
  }
  pending_compaction_bytes_.store(debt, std::memory_order_relaxed);
  lock.unlock();
  // Comes after the store: writers woken earlier could look at the old debt and go on waiting.
  log_->wake_writers();
}

}  // namespace peladb
