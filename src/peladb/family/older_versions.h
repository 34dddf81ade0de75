// Tells a compaction whether a key has older versions that the job does not see: in a memtable, or
// in a table that is not among its inputs. While there may be any, a deletion has to stay, or the
// value it deleted would come back.
//
// Threads: one at a time. Keys are asked for in ascending order.
#pragma once

#include <memory>
#include <set>
#include <string_view>
#include <vector>

#include "peladb/common/comparator.h"
#include "peladb/family/column_family_state.h"

namespace peladb {

class TableReader;

class OlderVersions {
 public:
  // `state` is taken after the sequence up to which the job drops anything: whatever is written
  // later is newer. [low, high] is the job's key range, `inputs` the ids of its tables.
  OlderVersions(CfStateRef state, const std::set<uint64_t>& inputs, const Comparator& comparator,
                std::string_view low, std::string_view high);
  ~OlderVersions();

  // False only when certainly no version of `key` below `sequence` lies outside the job.
  bool may_exist(std::string_view key, uint64_t sequence);

 private:
  // A table that reaches into the job's range.
  struct Candidate {
    const Table* table;
    std::shared_ptr<const TableReader> reader;  // opened by the first key that needs it
  };

  // Whether a table that spans `key` may hold it.
  static bool may_contain(Candidate& candidate, std::string_view key, uint64_t hash);

  const CfStateRef state_;
  const KeyOrder order_;
  std::vector<const MemTable*> memtables_;
  std::vector<const Table*> ahead_;  // tables that start behind the last key, the next one last
  std::vector<Candidate> spanning_;  // tables that the last key lies in
};

}  // namespace peladb
