// A family's data as it is moved and shared: partition by partition.
#include <algorithm>
#include <unordered_map>

#include "base/result.h"
#include "peladb/family/column_family.h"
#include "peladb/memtable/mem_table.h"
#include "peladb/table/level_iterator.h"

namespace peladb {

namespace {

// Groups a family's tables by partition, tells whether a key range holds anything, and attaches,
// swaps or removes whole tables. The questions are answered from a snapshot, whereas the changes
// copy the lists concerned inside one edit of the state, so readers see all of a change or
// nothing. Partition names are looked for in every level, as compaction can leave them above the
// bottom.
bool has_entry_in(const MemTable& memtable, const KeyOrder& order, std::string_view start,
                  std::string_view end) {
  MemTableIter entries(memtable);
  // The highest sequence makes the search start at the newest version of `start`, so no version of
  // that key is passed over.
  entries.seek(start, UINT64_MAX);
  return entries.valid() && order.less(entries.entry().key, end);
}

}  // namespace

std::vector<PartitionSummary> ColumnFamily::partitions() const {
  const TableList named =
      tables_where([](const TableMeta& meta) { return meta.partition.has_value(); });
  std::vector<PartitionSummary> partitions;
  // The keys are views into the metadata of the tables that `named` holds, so that list has to
  // outlive this map.
  std::unordered_map<std::string_view, size_t> positions;
  for (const TableRef& table : named) {
    const TableMeta& meta = table->meta();
    const auto [found, is_new] = positions.try_emplace(*meta.partition, partitions.size());
    if (is_new) {
      partitions.push_back({.newest = meta.created_at,
                            .partition = *meta.partition,
                            .smallest = meta.smallest,
                            .tier = meta.tier});
      continue;
    }
    PartitionSummary& summary = partitions[found->second];
    if (comparator_->compare(meta.smallest, summary.smallest) < 0) summary.smallest = meta.smallest;
    if (summary.tier != meta.tier) summary.tier.reset();
    // An absent value orders below every present one.
    summary.newest = summary.newest && meta.created_at ? std::max(summary.newest, meta.created_at)
                                                       : std::nullopt;
  }
  return partitions;
}

TableList ColumnFamily::partition_tables(std::string_view partition) const {
  return tables_where([&](const TableMeta& meta) { return meta.partition == partition; });
}

Result<bool> ColumnFamily::holds_entry_in(std::string_view start, std::string_view end) const {
  const CfStateRef current = state();
  const KeyOrder order(*comparator_);
  // Memory is searched before the tables, whose lookups can fail; a hit here returns without
  // touching them.
  if (has_entry_in(*current->active, order, start, end)) return true;
  for (const auto& immutable : current->immutables) {
    if (has_entry_in(*immutable->memtable, order, start, end)) return true;
  }
  for (const auto& level : current->levels) {
    for (const TableRef& table : *level) {
      KORVEL_TRY(holds, table->holds_entry_in(start, end, Table::End::Excluded));
      if (holds) return true;
    }
  }
  return false;
}

void ColumnFamily::attach_tables(const TableList& tables) {
  const KeyOrder order(*comparator_);
  edit_state([&](CfState& state) {
    TableList level0 = state.level(0);
    TableList bottom = *state.levels.back();
    // A lone level is level 0, whose tables may overlap, so the search for a gap below would not
    // be valid in it.
    const bool has_sorted_bottom = state.levels.size() > 1;
    for (const TableRef& table : tables) {
      const TableMeta& meta = table->meta();
      if (has_sorted_bottom) {
        const auto at =
            bottom.begin() + static_cast<ptrdiff_t>(find_table(bottom, order, meta.smallest));
        // The table fits if it ends before its right neighbour starts. Between a to c and m to p,
        // a table from e to g goes in, while one from e to n goes to level 0. Inserting at `at`
        // keeps the order, so later tables are also checked against this one.
        if (at == bottom.end() || order.less(meta.largest, (*at)->meta().smallest)) {
          bottom.insert(at, table);
          continue;
        }
      }
      level0.insert(level0.begin(), table);
    }
    state.levels.back() = std::make_shared<const TableList>(std::move(bottom));
    // Has to be the second store: with a single level both write the same slot, and the list with
    // the new tables must remain.
    state.levels.front() = std::make_shared<const TableList>(std::move(level0));
  });
}

void ColumnFamily::replace_tables(const std::map<TableRef, TableRef>& replacements) {
  const auto is_replaced = [&](const TableRef& table) { return replacements.contains(table); };
  edit_state([&](CfState& state) {
    for (auto& level : state.levels) {
      if (std::ranges::none_of(*level, is_replaced)) continue;
      TableList tables = *level;
      for (TableRef& table : tables) {
        // The new table takes the very position of the old one, so the order of the level holds
        // without sorting, including age in level 0.
        if (is_replaced(table)) table = replacements.at(table);
      }
      level = std::make_shared<const TableList>(std::move(tables));
    }
  });
}

void ColumnFamily::remove_tables(const TableList& tables) {
  // The ids are removed from whichever level holds them. The bottom is named as output because it
  // exists already, so no level is opened.
  apply_compaction({.output_level = bottom_level(), .removed = table_ids(tables), .added = {}});
}

}  // namespace peladb
