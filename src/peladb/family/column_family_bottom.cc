// The bottom level: the oldest, fully merged data, which is moved and shared partition by
// partition.
#include <unordered_map>
#include <unordered_set>

#include "peladb/family/column_family.h"

namespace peladb {

// Answers questions about the last level of the state and swaps tables in it. The reads take one
// state and work on that snapshot, so a publication meanwhile does not disturb them. Changes go
// through edit_state(), which publishes a copied list, sorted again by smallest key. There has to
// be at least one level throughout.
uint32_t ColumnFamily::bottom_level() const {
  return static_cast<uint32_t>(state()->levels.size() - 1);
}

std::vector<PartitionSummary> ColumnFamily::bottom_partitions() const {
  const CfStateRef current = state();
  std::vector<PartitionSummary> partitions;
  // The keys are views into the tables' metadata, which `current` keeps alive. Positions are
  // stored because a growing vector would invalidate pointers.
  std::unordered_map<std::string_view, size_t> positions;
  for (const TableRef& table : *current->levels.back()) {
    const TableMeta& meta = table->meta();
    if (!meta.partition) continue;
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
    // Once tiers differ the result stays empty: a later table either has a tier, which differs
    // again, or has none.
    if (summary.tier != meta.tier) summary.tier.reset();
    // An absent value orders below every present one.
    summary.newest = summary.newest && meta.created_at ? std::max(summary.newest, meta.created_at)
                                                       : std::nullopt;
  }
  return partitions;
}

TableList ColumnFamily::partition_tables(std::string_view partition) const {
  const CfStateRef current = state();
  TableList tables;
  for (const TableRef& table : *current->levels.back()) {
    if (table->meta().partition == partition) tables.push_back(table);
  }
  return tables;
}

bool ColumnFamily::bottom_overlaps(std::string_view low, std::string_view high) const {
  const CfStateRef current = state();
  for (const TableRef& table : *current->levels.back()) {
    // Both ends are inclusive: in byte order a table from d to g overlaps the range g to k, but
    // not h to k.
    if (comparator_->compare(low, table->meta().largest) <= 0 &&
        comparator_->compare(table->meta().smallest, high) <= 0) {
      return true;
    }
  }
  return false;
}

void ColumnFamily::add_to_bottom(TableRef table) { replace_in_bottom({std::move(table)}); }

void ColumnFamily::replace_in_bottom(const TableList& tables) {
  std::unordered_set<uint64_t> ids;
  for (const TableRef& table : tables) ids.insert(table->id());
  edit_state([&](CfState& state) {
    TableList level = *state.levels.back();
    // A table with the same id is taken out first, so replacing one never leaves it listed twice.
    std::erase_if(level, [&](const TableRef& table) { return ids.contains(table->id()); });
    level.insert(level.end(), tables.begin(), tables.end());
    sort_by_smallest(level);
    state.levels.back() = std::make_shared<const TableList>(std::move(level));
  });
}

}  // namespace peladb
