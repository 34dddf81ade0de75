/*
 * Turns a request's texts into a plan for the units in two steps: parse_query makes a ParsedQuery,
 * and plan_query or plan_text_query moves its parts into a UnitQuery. A request with query text is
 * parsed in its dialect and then expanded against the terms of the units; one without has its
 * terms analyzed and gets a selection instead of a query tree. Range filters get their types from
 * the schema on the way into the plan. What the client got wrong comes back as an invalid request.
 */
#include "server/query/parsed_query.h"

#include <utility>

#include <fmt/format.h>

#include "base/result.h"
#include "dsl/cqp_parser.h"
#include "dsl/lucene_parser.h"
#include "index/analyzer.h"
#include "server/common/engine_call.h"
#include "server/query/word_terms.h"

namespace korvel::server::run {
namespace {

ParsedQuery parse_terms(uint32_t analyzer_version, const QueryParams& params) {
  std::vector<std::string> terms;
  index::TokenList tokens;
  for (const std::string& raw : params.terms) {
    index::analyze::analyze(analyzer_version, raw, tokens);
    // One raw term may give several tokens or none, so the result can be longer or shorter than
    // the request's list, or empty.
    for (size_t i = 0; i < tokens.size(); ++i) terms.emplace_back(tokens.text(i));
  }
  coordinator::Selection selection{.kind = params.selection};
  // A copy, because the return below moves the terms away. Under Any the selection's own list
  // stays empty.
  if (selection.kind != coordinator::SelectionKind::Any) selection.terms = terms;
  return {.terms = std::move(terms), .selection = std::move(selection)};
}

Result<ParsedQuery> parse_text(std::span<const QueryUnit> units, const QueryParams& params) {
  auto patterns = std::make_shared<dsl::QueryPatterns>(*params.budget);
  auto node =
      params.lucene ? dsl::lucene::parse(params.query) : dsl::cqp::parse(params.query, *patterns);
  // Comes before the look at `node`, so that a request whose budget ran out while parsing is
  // answered as over and not as a mistake in the query.
  if (params.budget->is_over()) return request_over();
  if (!node) return invalid_request(node.error().render(params.query));
  // The sparse leg takes the terms without lowering the query, so no pattern is too wide for it.
  planner::TermExpander expander(*patterns);
  auto terms = query::collect_query_terms(
      units, *node, params.sparse ? query::PatternTerms::All : query::PatternTerms::UpToRefusal,
      expander);
  if (!terms) return std::unexpected<ServerError>(ServerError::QueryPlan{terms.error().message()});
  return ParsedQuery{
      .terms = *std::move(terms), .query = *std::move(node), .patterns = std::move(patterns)};
}

std::optional<schema::RawBound> raw_bound(std::string_view text, bool inclusive) {
  // An empty text leaves the side open whatever `inclusive` says, so no range can be bounded by
  // the empty string.
  if (text.empty()) return std::nullopt;
  return schema::RawBound{.text = text, .inclusive = inclusive};
}

}  // namespace

Result<ParsedQuery> parse_query(std::span<const QueryUnit> units, uint32_t analyzer_version,
                                const QueryParams& params) {
  if (!params.query.empty()) return parse_text(units, params);
  // Only the first unit is asked, so the units given here have to share one analyzer version.
  return parse_terms(units.empty() ? analyzer_version : units.front().reader().analyzer_version(),
                     params);
}

Result<std::vector<schema::TypedRange>> compile_range_filter(std::span<const RangeFilter> ranges,
                                                             const schema::Schema* schema) {
  std::vector<schema::TypedRange> compiled;
  for (const RangeFilter& range : ranges) {
    // Checked inside the loop, so a namespace without a schema is refused only when there is a
    // range to compile.
    if (schema == nullptr) {
      return invalid_request(fmt::format(
          "a range filter on {} needs a schema: without a declared type there is no defensible "
          "order (lexicographically \"10\" < \"9\")",
          range.field));
    }
    const schema::SchemaField* field = schema->find(range.field);
    if (field == nullptr) {
      return invalid_request(fmt::format("range on undeclared field {}", range.field));
    }
    auto typed = schema::value::parse_range(*field, raw_bound(range.lower, range.lower_inclusive),
                                            raw_bound(range.upper, range.upper_inclusive));
    if (!typed) return invalid_request(typed.error().message());
    compiled.push_back(*std::move(typed));
  }
  return compiled;
}

Result<coordinator::UnitQuery> plan_text_query(ParsedQuery parsed, const QueryParams& params,
                                               std::shared_ptr<const schema::Schema> schema) {
  // Has to run before the return below, which moves `schema` away. A bad range fails the request
  // before any of `parsed` is moved.
  KORVEL_TRY(ranges, compile_range_filter(params.ranges, schema.get()));
  return coordinator::UnitQuery{
      .terms = std::move(parsed.terms),
      .selection = std::move(parsed.selection),
      .query = std::move(parsed.query),
      .patterns = std::move(parsed.patterns),
      .score_mode = params.pff ? coordinator::ScoreMode::Bm25Pff : coordinator::ScoreMode::Bm25,
      .k = effective_k(params.k),
      .filters = params.filters,
      .ranges = std::move(ranges),
      .schema = std::move(schema),
      .budget = params.budget};
}

Result<coordinator::UnitQuery> plan_query(ParsedQuery parsed, const QueryParams& params,
                                          std::shared_ptr<const schema::Schema> schema,
                                          std::optional<uint32_t> vector_dim,
                                          uint64_t default_nprobe) {
  // Looks at `parsed` before it is moved. Terms that gave no token are fine as long as a vector or
  // the sparse leg can still find something.
  if (parsed.is_empty() && params.vector.empty() && !params.sparse) {
    return invalid_request("the query analyzed to zero terms");
  }
  KORVEL_TRY(plan, plan_text_query(std::move(parsed), params, std::move(schema)));
  if (!params.vector.empty()) {
    // Without a known dimension a vector of any length passes here. With 384 known, one of 768
    // numbers is refused.
    if (vector_dim && params.vector.size() != *vector_dim) {
      return invalid_request(
          fmt::format("query vector dimension {} does not match the namespace's {}",
                      params.vector.size(), *vector_dim));
    }
    plan.vector = params.vector;
    plan.nprobe = params.nprobe != 0 ? params.nprobe : default_nprobe;
  }
  plan.sparse = params.sparse;
  plan.sparse_terms = params.sparse_terms;
  return plan;
}

}  // namespace korvel::server::run
