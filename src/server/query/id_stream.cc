/*
 * Hands out the id and score of the matches in one batch per unit, without ranking them or cutting
 * them to k. stream_matches() prepares a single plan and search from the statistics of all units,
 * then lets matches_of() collect one unit after another. A sink that returns false ends the run
 * early, which still counts as success.
 */
#include "server/query/id_stream.h"

#include <utility>

#include "base/result.h"
#include "server/query/parsed_query.h"
#include "server/query/text_search.h"
#include "server/query/unit_filter.h"
#include "server/query/unit_run.h"
#include "server/query/unit_statistics.h"

namespace korvel::server::run {
namespace {

Result<std::vector<IdScore>> matches_of(const QueryUnit& unit, const coordinator::UnitQuery& plan,
                                        const query::TextSearch& search) {
  std::vector<IdScore> pairs;
  Roaring docnos;
  UnitFilter filter(unit, plan);
  KORVEL_TRY_VOID(search.visit_matches(unit, filter, [&](uint32_t docno, double score) -> Status {
    docnos.add(docno);
    pairs.push_back({{}, static_cast<float>(score)});
    return {};
  }));
  // Ids are filled in by position alone, so the matches must have come in the order in which the
  // fields are visited, or ids and scores would be paired wrongly.
  auto pair = pairs.begin();
  KORVEL_TRY_VOID(unit.visit_fields(
      docnos, [&](uint32_t, const StoredFields& fields) { (pair++)->doc_id = fields.doc_id(); }));
  return pairs;
}

}  // namespace

Result<Receipt> stream_matches(const SearchTarget& target, const QueryParams& params,
                               IdScoreSink sink) {
  const std::span<const QueryUnit> units = target.opened.units;
  KORVEL_TRY(parsed, parse_query(units, target.analyzer_version, params));
  if (parsed.is_empty()) {
    return invalid_request(
        "the query analyzed to zero terms (ids_only is the lexical bulk path — QX-021; channel "
        "queries use Query/QueryStream)");
  }
  // Needs parsed.terms, so it must come before `parsed` is moved into the plan.
  KORVEL_TRY(stats, query::resolve_unit_stats(units, parsed.terms));
  KORVEL_TRY(plan, plan_text_query(std::move(parsed), params, target.schema));
  KORVEL_TRY(search, query::TextSearch::create(plan, stats, query::HitScope::Run));
  for (const QueryUnit& unit : units) {
    KORVEL_TRY(pairs, matches_of(unit, plan, *search));
    if (!sink(std::move(pairs))) break;
  }
  return target.plain_receipt();
}

}  // namespace korvel::server::run
