// What a read of a column family sees: its memtables and its levels of tables at one moment.
//
// A CfState never changes once it is published; every rotation, flush, compaction and ingestion
// publishes a new one. Whoever holds a reference can go on reading all of it, also when the family
// has moved on or is closed.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "peladb/table/table.h"

namespace peladb {

class MemTable;
class SortedRun;

// A full memtable that waits to be flushed.
struct ImmutableMemtable {
  std::shared_ptr<MemTable> memtable;
  uint64_t max_seq = 0;
};

// Level 0 holds tables in order of age, the newest first; their keys overlap. Each deeper level is
// sorted by smallest key, and its tables share no key. There is always a level 0.
using Levels = std::vector<std::shared_ptr<const TableList>>;

struct CfState {
  std::shared_ptr<MemTable> active;
  std::vector<std::shared_ptr<const ImmutableMemtable>> immutables;  // oldest first
  Levels levels;
  // For each level, its tables as reads search them. ColumnFamily keeps this in step with `levels`.
  std::vector<std::shared_ptr<const std::vector<SortedRun>>> runs;

  const TableList& level(size_t number) const { return *levels[number]; }
};

using CfStateRef = std::shared_ptr<const CfState>;

}  // namespace peladb
