// Reads of a column family: point lookups over all its sources, and the sources of a scan.
#include <algorithm>
#include <utility>

#include "base/clock.h"
#include "base/result.h"
#include "peladb/family/column_family.h"
#include "peladb/memtable/mem_table.h"
#include "peladb/table/bloom.h"
#include "peladb/table/level_iterator.h"
#include "peladb/table/sorted_run.h"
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

// Takes over the memtable's version only if it is newer than best; a removal counts as a version
// too, so it hides older values. It never resets best.table, so find_newest() has to ask the
// memtables before the tables: get() reads a null table as a memtable's version.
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

// Succeeds without touching best when the filter rules the key out, when the table lacks the key
// or when its version is no newer. An error means the table could not be read, so what it holds
// stays unknown.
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
  // The reader is kept along with the lookup, because get() fetches the value from it after the
  // search has ended.
  best.table = std::move(reader);
  return {};
}

// Sequences decide, not the order of the sources: an ingestion can put a newer version into a table
// than the memtables hold. A source that has nothing newer than what was found is not asked.
Result<Version> find_newest(const CfState& state, const KeyOrder& order, std::string_view key,
                            uint64_t read_seq, int64_t now, TableCounts& counts) {
  Version best;
  look_in_memtable(*state.active, key, read_seq, now, best);
  // The list is oldest first, so walking it backwards meets new versions early. With sequence 7
  // found, a memtable whose max_seq is 7 or less is skipped.
  for (auto memtable = state.immutables.rbegin(); memtable != state.immutables.rend(); ++memtable) {
    if (!best.beaten_by((*memtable)->max_seq)) continue;
    look_in_memtable(*(*memtable)->memtable, key, read_seq, now, best);
  }
  const uint64_t hash = bloom_hash(key);
  for (const auto& level : state.runs) {
    for (const SortedRun& run : *level) {
      const std::span<const TableRef> tables = run.tables_from(key);
      if (tables.empty()) continue;
      const Table& table = *tables.front();
      // A key in the gap between two tables gets the later one here: with tables b to d and f to
      // h, a search for e arrives at f to h and stops at its smallest key, without opening a
      // reader.
      if (!best.beaten_by(table.meta().max_seq) || order.less(key, table.meta().smallest)) continue;
      // An error ends the whole lookup even if a version was found, since the unreadable table
      // might hold a newer one.
      KORVEL_TRY_VOID(look_in_table(table, key, hash, read_seq, now, best, counts));
    }
  }
  return best;
}

// The tables that can hold keys of a scan's range.
std::span<const TableRef> tables_between(const SortedRun& run, const KeyOrder& order,
                                         const Bound& lower, const Bound& upper) {
  std::span<const TableRef> tables =
      lower.kind == Bound::Kind::Unbounded ? run.tables() : run.tables_from(lower.key);
  // The first table may end exactly at the excluded key, and then nothing in it lies beyond the
  // bound. For keys after d, a table b to d is dropped.
  if (lower.kind == Bound::Kind::Excluded && !tables.empty() &&
      !order.less(lower.key, tables.front()->meta().largest)) {
    tables = tables.subspan(1);
  }
  if (upper.kind == Bound::Kind::Unbounded) return tables;
  const auto starts_in_range = [&](const TableRef& table) {
    const int difference = order.compare(table->meta().smallest, upper.key);
    return difference < 0 || (difference == 0 && upper.kind == Bound::Kind::Included);
  };
  // Most scans end in their first table.
  if (tables.size() > 1 && !starts_in_range(tables[1])) tables = tables.first(1);
  // Smallest keys ascend within a run, so the tables that start in range form a prefix, and a
  // binary search finds its end.
  return {tables.begin(), std::ranges::partition_point(tables, starts_in_range)};
}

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

// Returns 0 for a key without any version, and the removal's sequence for a removed key. The time
// passed is 0, as only the sequence matters here and an expired version counts as well.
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
  DbIterator::Sources sources;
  sources.comparator = comparator_;
  if (own_writes != nullptr) sources.iterators.push_back(std::move(own_writes));
  sources.iterators.push_back(std::make_unique<MemTableIter>(*state->active));
  for (auto memtable = state->immutables.rbegin(); memtable != state->immutables.rend();
       ++memtable) {
    sources.iterators.push_back(std::make_unique<MemTableIter>(*(*memtable)->memtable));
  }
  for (const auto& level : state->runs) {
    for (const SortedRun& run : *level) {
      const auto tables = tables_between(run, order, lower, upper);
      if (tables.empty()) continue;
      sources.iterators.push_back(std::make_unique<LevelIterator>(tables, *comparator_, cache_use));
    }
  }
  // Moved last, as the loops above still read it. The iterator then owns the state, which keeps
  // the memtables and tables behind its sources alive.
  sources.owner = std::move(state);
  return DbIterator::from_sources(std::move(sources), read_seq,
                                  korvel::base::coarse_wall_clock_ns(), lower, upper);
}

}  // namespace peladb
