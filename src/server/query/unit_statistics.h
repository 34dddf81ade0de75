// The statistics that all units of a query are scored with, summed over the units at hand.
//
// Threads: any. Terms that many segments have to read first are asked on the fork-join pool.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <string>

#include "index/score.h"
#include "server/common/server_error.h"
#include "server/view/query_unit.h"

namespace korvel::server::query {

// The parts of the statistics that add up, over units and over nodes.
struct UnitTotals {
  uint64_t doc_count = 0;
  uint64_t total_len = 0;
  uint64_t passage_total = 0;
  uint64_t passage_count = 0;
  // Of every term asked for, also one that no unit holds.
  std::map<std::string, uint64_t, std::less<>> dfs;
};

Result<UnitTotals> collect_unit_stats(std::span<const QueryUnit> units,
                                      std::span<const std::string> terms);

// Takes the averages; one over nothing is 0.
index::PinnedStats pin_statistics(UnitTotals totals);

// Both steps.
Result<index::PinnedStats> resolve_unit_stats(std::span<const QueryUnit> units,
                                              std::span<const std::string> terms);

}  // namespace korvel::server::query
