// From the texts of a request to the plan that units run: the query in its dialect or its terms,
// and its ranges under the namespace's schema.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "coordinator/unit_query.h"
#include "server/common/server_error.h"
#include "server/query/query_params.h"
#include "server/view/query_unit.h"

namespace korvel::server::run {

// Either `query` or `selection` is there.
struct ParsedQuery {
  // Of a query text: the terms of the units that it can match, ascending and each once. Else the
  // request's terms, analyzed, in their order and with their repeats.
  std::vector<std::string> terms;
  std::optional<dsl::QueryNode> query{};
  std::shared_ptr<dsl::QueryPatterns> patterns{};  // of `query`
  std::optional<coordinator::Selection> selection{};

  // A request without query text whose terms gave no token.
  bool is_empty() const { return !query && terms.empty(); }
};

// `analyzer_version` is the namespace's, for when there is no unit to go by.
Result<ParsedQuery> parse_query(std::span<const QueryUnit> units, uint32_t analyzer_version,
                                const QueryParams& params);

// `schema` is nullptr when the namespace has none.
Result<std::vector<schema::TypedRange>> compile_range_filter(std::span<const RangeFilter> ranges,
                                                             const schema::Schema* schema);

// The plan's text leg and its filters; the other legs are off.
Result<coordinator::UnitQuery> plan_text_query(ParsedQuery parsed, const QueryParams& params,
                                               std::shared_ptr<const schema::Schema> schema);

// With all its legs. Refuses a query that has none, and a vector of another length than
// `vector_dim`.
Result<coordinator::UnitQuery> plan_query(ParsedQuery parsed, const QueryParams& params,
                                          std::shared_ptr<const schema::Schema> schema,
                                          std::optional<uint32_t> vector_dim,
                                          uint64_t default_nprobe);

}  // namespace korvel::server::run
