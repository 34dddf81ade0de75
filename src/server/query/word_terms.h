// The terms that a query text is scored by and highlights: those of the units' dictionaries that
// its words and patterns can match. What the query excludes does not count.
//
// Threads: any.
#pragma once

#include <cstdint>
#include <expected>
#include <span>
#include <string>
#include <vector>

#include "dsl/query_node.h"
#include "planner/lower_error.h"
#include "planner/term_expansion.h"
#include "server/view/query_unit.h"

namespace korvel::server::query {

enum class PatternTerms : uint8_t {
  // For a query that is going to be lowered. A unit in which a pattern has too many terms will
  // refuse it, so collecting that pattern's terms ends with the first such unit.
  UpToRefusal,
  All,
};

// Ascending, each once.
std::expected<std::vector<std::string>, planner::LowerError> collect_query_terms(
    std::span<const QueryUnit> units, const dsl::QueryNode& query, PatternTerms pattern_terms,
    planner::TermExpander& expander);

// `terms` and those of all the query's words, whether a unit has them or not. Ascending, each once.
std::vector<std::string> with_literal_terms(std::vector<std::string> terms,
                                            const dsl::QueryNode& query, uint32_t analyzer_version);

}  // namespace korvel::server::query
