// Turns a query into streams over one unit. Every unit is lowered for itself: its analyzer version
// decides what a literal means, its dictionary what a pattern matches.
//
// Threads: any number may lower at once, each result belongs to one thread.
#pragma once

#include <expected>
#include <memory>
#include <string>
#include <vector>

#include "algebra/window_stream.h"
#include "base/budget_share.h"
#include "dsl/query_node.h"
#include "index/unit_reader.h"
#include "planner/lower_error.h"
#include "planner/term_expansion.h"

namespace korvel::planner {

// The stream reads the unit, which must outlive it. Whoever has evaluated it asks the unit's
// stream_status() whether all of that could be read, and the budget whether the request is over.
struct LoweredQuery {
  std::unique_ptr<base::BudgetShare> memory;  // of the stream, which must not outlive it
  std::unique_ptr<algebra::WindowStream> stream;
  std::vector<std::string> capture_names;  // by the capture ids in the windows
};

// Validates the query first: it may come from a peer. One expander serves all units of a query; the
// streams draw on its budget.
std::expected<LoweredQuery, LowerError> lower_unit_query(const index::UnitReader& unit,
                                                         const dsl::QueryNode& query,
                                                         TermExpander& expander);
// For a single unit, without a budget.
std::expected<LoweredQuery, LowerError> lower_unit_query(const index::UnitReader& unit,
                                                         const dsl::QueryNode& query);
std::expected<LoweredQuery, LowerError> lower_unit_query(index::UnitReader&& temporary,
                                                         const dsl::QueryNode& query) = delete;

}  // namespace korvel::planner
