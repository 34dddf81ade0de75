// Reads of a column family: point lookups over all its sources, and the sources of a scan.
#include <algorithm>
#include <utility>

#include "base/clock.h"
#include "base/result.h"
#include "peladb/family/column_family.h"
#include "peladb/memtable/mem_table.h"
#include "peladb/table/bloom.h"
#include "peladb/table/level_iterator.h"
#include "peladb/table/table_index.h"
#include "peladb/table/table_iterator.h"
#include "peladb/table/table_reader.h"

namespace peladb {

namespace {

// The newest version of one key that the sources looked at so far hold.
struct Version {
  bool found = false;
  bool deleted = false;
  uint64_t sequence = 0;
  std::string_view memtable_value;
  TableLookup table_lookup;
  std::shared_ptr<const TableReader>
      table;  // where table_lookup comes from; none for a memtable's version

  // Between equal sequences the source that was asked first stands.
  bool beaten_by(uint64_t other) const { return !found || other > sequence; }
};

void look_in_memtable(const MemTable& memtable, std::string_view key, uint64_t read_seq,
                      int64_t now, Version& best) {
  const MemLookup lookup = memtable.get(key, read_seq, now);
  if (!lookup.found || !best.beaten_by(lookup.sequence)) return;
  best.found = true;
  best.deleted = lookup.deleted;
  best.sequence = lookup.sequence;
  best.memtable_value = lookup.value;
}

struct TableCounts {
  uint64_t bloom_negatives = 0;
  uint64_t probes = 0;
};

Status look_in_table(const Table& table, std::string_view key, uint64_t hash, uint64_t read_seq,
                     int64_t now, Version& best, TableCounts& counts) {
  KORVEL_TRY(reader, table.reader());
  if (!reader->may_contain(key, hash)) {
    ++counts.bloom_negatives;
    return {};
  }
  ++counts.probes;
  KORVEL_TRY(lookup, reader->find(key, read_seq, now));
  if (!lookup.found || !best.beaten_by(lookup.sequence)) return {};
  best.found = true;
  best.deleted = lookup.deleted;
  best.sequence = lookup.sequence;
  best.table_lookup = std::move(lookup);
  best.table = std::move(reader);
  return {};
}

// Sequences decide, not the order of the sources: an ingestion can put a newer version into a table
// than the memtables hold. A source that has nothing newer than what was found is not asked.
Result<Version> find_newest(const CfState& state, const KeyOrder& order, std::string_view key,
                            uint64_t read_seq, int64_t now, TableCounts& counts) {
  Version best;
  look_in_memtable(*state.active, key, read_seq, now, best);
  for (auto memtable = state.immutables.rbegin(); memtable != state.immutables.rend(); ++memtable) {
    if (!best.beaten_by((*memtable)->max_seq)) continue;
    look_in_memtable(*(*memtable)->memtable, key, read_seq, now, best);
  }
  const uint64_t hash = bloom_hash(key);
  for (const TableRef& table : state.level(0)) {
    const TableMeta& meta = table->meta();
    if (!best.beaten_by(meta.max_seq) || order.less(key, meta.smallest) ||
        order.less(meta.largest, key)) {
      continue;
    }
    KORVEL_TRY_VOID(look_in_table(*table, key, hash, read_seq, now, best, counts));
  }
  for (size_t number = 1; number < state.levels.size(); ++number) {
    const TableList& tables = state.level(number);
    const size_t position = state.level_indexes[number]->find(key, 0);
    if (position == tables.size()) continue;
    const TableMeta& meta = tables[position]->meta();
    if (!best.beaten_by(meta.max_seq) || order.less(key, meta.smallest)) continue;
    KORVEL_TRY_VOID(look_in_table(*tables[position], key, hash, read_seq, now, best, counts));
  }
  return best;
}

// Which tables can hold keys of a scan's range.
class ScanRange {
 public:
  ScanRange(const KeyOrder& order, const Bound& lower, const Bound& upper)
      : order_(order), lower_(lower), upper_(upper) {}

  bool overlaps(const TableRef& table) const { return !ends_before(table) && !starts_after(table); }

  // Those of a sorted level.
  std::span<const TableRef> select(const TableList& tables) const {
    const auto first = std::partition_point(
        tables.begin(), tables.end(), [&](const TableRef& table) { return ends_before(table); });
    const auto last = std::partition_point(
        first, tables.end(), [&](const TableRef& table) { return !starts_after(table); });
    return {first, last};
  }

 private:
  bool ends_before(const TableRef& table) const {
    if (lower_.kind == Bound::Kind::Unbounded) return false;
    const int difference = order_.compare(table->meta().largest, lower_.key);
    return difference < 0 || (difference == 0 && lower_.kind == Bound::Kind::Excluded);
  }
  bool starts_after(const TableRef& table) const {
    if (upper_.kind == Bound::Kind::Unbounded) return false;
    const int difference = order_.compare(table->meta().smallest, upper_.key);
    return difference > 0 || (difference == 0 && upper_.kind == Bound::Kind::Excluded);
  }

  const KeyOrder& order_;
  const Bound& lower_;
  const Bound& upper_;
};

}  // namespace

Status ColumnFamily::get(const CfState& state, std::string_view key, uint64_t read_seq,
                         std::string& value) const {
  get_count_.add();
  TableCounts counts;
  auto newest = find_newest(state, KeyOrder(*comparator_), key, read_seq,
                            korvel::base::coarse_wall_clock_ns(), counts);
  if (counts.bloom_negatives != 0) bloom_negative_count_.add(counts.bloom_negatives);
  if (counts.probes != 0) table_probe_count_.add(counts.probes);
  if (!newest) return std::unexpected(std::move(newest).error());
  if (!newest->found || newest->deleted) return std::unexpected(DbError::not_found());
  if (newest->table == nullptr) {
    value.assign(newest->memtable_value);
    return {};
  }
  value.clear();
  return newest->table->append_value(newest->table_lookup, value);
}

Result<uint64_t> ColumnFamily::latest_seq(std::string_view key) const {
  const CfStateRef current = state();
  TableCounts ignored;
  KORVEL_TRY(newest, find_newest(*current, KeyOrder(*comparator_), key, UINT64_MAX, 0, ignored));
  return newest.sequence;
}

DbIterator ColumnFamily::new_iterator(CfStateRef state, uint64_t read_seq,
                                      std::unique_ptr<InternalIterator> own_writes, Bound lower,
                                      Bound upper, CacheUse cache_use) const {
  const KeyOrder order(*comparator_);
  const ScanRange range(order, lower, upper);
  DbIterator::Sources sources;
  sources.comparator = comparator_;
  if (own_writes != nullptr) sources.iterators.push_back(std::move(own_writes));
  sources.iterators.push_back(std::make_unique<MemTableIter>(*state->active));
  for (auto memtable = state->immutables.rbegin(); memtable != state->immutables.rend();
       ++memtable) {
    sources.iterators.push_back(std::make_unique<MemTableIter>(*(*memtable)->memtable));
  }
  for (const TableRef& table : state->level(0)) {
    if (!range.overlaps(table)) continue;
    sources.iterators.push_back(
        std::make_unique<LevelIterator>(std::span(&table, 1), *comparator_, cache_use));
  }
  for (size_t number = 1; number < state->levels.size(); ++number) {
    const auto tables = range.select(state->level(number));
    if (tables.empty()) continue;
    sources.iterators.push_back(std::make_unique<LevelIterator>(tables, *comparator_, cache_use));
  }
  sources.owner = std::move(state);
  return DbIterator::from_sources(std::move(sources), read_seq,
                                  korvel::base::coarse_wall_clock_ns(), lower, upper);
}

}  // namespace peladb
