// The levels as compaction sees them: only tables that this database may rewrite and delete.
#include <algorithm>
#include <charconv>
#include <filesystem>
#include <unordered_set>

#include "base/saturating.h"
#include "peladb/family/column_family.h"
#include "peladb/table/level_iterator.h"

namespace peladb {

namespace {

// A table on a shared tier that another database published. Its object name ends in
// "<nonce of its database>-<table number>"; one that can't be read is nobody's we know.
bool is_foreign(const TableMeta& meta, const std::optional<uint64_t>& own_nonce) {
  if (!meta.object) return false;
  std::string_view name = *meta.object;
  if (const size_t slash = name.rfind('/'); slash != name.npos) name.remove_prefix(slash + 1);
  if (name.starts_with('+')) name.remove_prefix(1);
  uint64_t nonce = 0;
  const char* const end = name.data() + name.size();
  const auto [next, error] = std::from_chars(name.data(), end, nonce, 16);
  return error != std::errc() || next == end || *next != '-' || own_nonce != nonce;
}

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

// The tables that reach into [low, high]. Only level 0 has to be searched whole.
TableList overlapping_tables(const TableList& tables, uint32_t level, const KeyOrder& order,
                             std::string_view low, std::string_view high) {
  TableList found;
  for (size_t i = level == 0 ? 0 : find_table(tables, order, low); i < tables.size(); ++i) {
    const TableMeta& meta = tables[i]->meta();
    if (order.less(high, meta.smallest)) {
      if (level != 0) break;
      continue;
    }
    if (!order.less(meta.largest, low)) found.push_back(tables[i]);
  }
  return found;
}

}  // namespace

uint64_t ColumnFamily::level_target(uint32_t level) const {
  uint64_t target = config_.l1_base_bytes;
  for (uint32_t i = 1; i < level; ++i) {
    target =
        korvel::base::saturating_multiply(target, std::max<uint64_t>(config_.level_size_ratio, 2));
  }
  return std::max<uint64_t>(target, 1);
}

TableList ColumnFamily::own_tables(uint32_t level) const {
  const CfStateRef current = state();
  const uint64_t logged_table = logged_table_.load();  // after the state, which may hold it
  TableList tables;
  for (const TableRef& table : tables_of(*current, level)) {
    if (table->id() != logged_table && !is_foreign(table->meta(), shared_->instance_nonce)) {
      tables.push_back(table);
    }
  }
  return tables;
}

uint64_t ColumnFamily::level_bytes(uint32_t level) const {
  const CfStateRef current = state();
  uint64_t bytes = 0;
  for (const TableRef& table : tables_of(*current, level)) {
    if (!is_foreign(table->meta(), shared_->instance_nonce)) bytes += table->meta().size_bytes();
  }
  return bytes;
}

TableList ColumnFamily::pick_inputs(uint32_t source, uint32_t target) const {
  TableList inputs = own_tables(source);
  if (inputs.empty() || source == target) return inputs;
  const auto [low, high] = table_key_span(inputs, *comparator_);
  if (collect_overlapping(target, low, high, inputs)) return {};
  return inputs;
}

bool ColumnFamily::collect_overlapping(uint32_t level, std::string_view low, std::string_view high,
                                       TableList& out) const {
  const CfStateRef current = state();
  for (TableRef& table :
       overlapping_tables(tables_of(*current, level), level, KeyOrder(*comparator_), low, high)) {
    if (is_foreign(table->meta(), shared_->instance_nonce)) return true;
    out.push_back(std::move(table));
  }
  return false;
}

void ColumnFamily::apply_compaction(const CompactionEdit& edit) {
  edit_state([&](CfState& state) {
    while (state.levels.size() <= edit.output_level) {
      state.levels.push_back(std::make_shared<const TableList>());
    }
    const auto replace = [&](uint32_t level) {
      if (level >= state.levels.size()) return;
      TableList tables = state.level(level);
      std::erase_if(tables,
                    [&](const TableRef& table) { return edit.removed.contains(table->id()); });
      if (level == edit.output_level) {
        tables.insert(tables.end(), edit.added.begin(), edit.added.end());
        sort_by_smallest(tables);
      }
      state.levels[level] = std::make_shared<const TableList>(std::move(tables));
    };
    replace(edit.input_level);
    if (edit.output_level != edit.input_level) replace(edit.output_level);
  });
}

TableList ColumnFamily::fifo_drop(uint64_t max_bytes, Duration max_age) {
  // File times are read before the state is locked. A table that arrives meanwhile is the newest.
  TableList tables = state()->level(0);
  std::ranges::sort(tables, {}, &Table::id);
  TableList dropped;
  std::unordered_set<uint64_t> ids;
  uint64_t total = 0;
  for (const TableRef& table : tables) {
    total = korvel::base::saturating_add(total, table->meta().size_bytes());
    if (max_age.is_zero()) continue;
    const auto age = file_age(local_table_path(table->id()));
    if (age && *age > max_age.to_chrono() && ids.insert(table->id()).second) {
      dropped.push_back(table);
    }
  }
  for (const TableRef& table : tables) {
    if (max_bytes == 0 || total <= max_bytes) break;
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
    if (own_tables(0).size() > std::max<uint32_t>(config_.l0_compaction_trigger, 1)) {
      debt = level_bytes(0);
    }
    const auto levels = static_cast<uint32_t>(state()->levels.size());
    for (uint32_t level = 1; level < levels; ++level) {
      const uint64_t bytes = level_bytes(level);
      const uint64_t target = level_target(level);
      if (bytes > target) debt = korvel::base::saturating_add(debt, bytes - target);
    }
  }
  pending_compaction_bytes_.store(debt, std::memory_order_relaxed);
  lock.unlock();
  wake_waiters();
}

}  // namespace peladb
