// Finds the terms of units that the patterns of a query match. The engine needs linear time, but a
// pattern of 200 bytes can take a millisecond a term, so the search ends when it takes too long,
// and also when its request is over.
//
// Threads: any number at once, each on units of its own. Lifetime: the patterns must outlive it.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <expected>
#include <string_view>

#include "base/function_ref.h"
#include "base/request_budget.h"
#include "dsl/query_node.h"
#include "dsl/term_regex.h"
#include "index/unit_reader.h"
#include "planner/lower_error.h"

namespace korvel::planner {

// The most terms of one unit that a pattern may match.
inline constexpr uint64_t EXPANSION_MAX = 1024;

// How much longer than ordinary ones the patterns of a query may keep one thread busy. So a pattern
// is refused for what it is, and not because the dictionary is large.
inline constexpr std::chrono::seconds EXPANSION_TIME_MAX{5};

class TermExpander {
 public:
  // All units and patterns share the time, which is that of all threads together.
  explicit TermExpander(dsl::QueryPatterns& patterns,
                        std::chrono::nanoseconds time_max = EXPANSION_TIME_MAX)
      : patterns_(patterns), time_max_(time_max) {}

  // Calls `visit` with every matching term in byte order, until it returns false. Reads only the
  // part of the dictionary where matches can stand.
  std::expected<void, LowerError> visit_matching_terms(
      const index::UnitReader& unit, const dsl::Regex& pattern,
      base::FunctionRef<bool(std::string_view)> visit);

  // That of the patterns.
  base::RequestBudget& budget() const { return patterns_.budget(); }

 private:
  dsl::QueryPatterns& patterns_;
  const std::chrono::nanoseconds time_max_;
  std::atomic<int64_t> lost_ns_ = 0;
};

}  // namespace korvel::planner
