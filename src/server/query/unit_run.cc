/*
 * Turns a query into materialized hits over a list of opened units, in three phases that `explain`
 * times. resolve parses and plans the query and fixes the statistics before a unit runs, so that
 * the units score alike. execute dispatches the units, fuses their legs and fetches passages for
 * the winners, and run_on_units then materializes what is left. Errors travel up as results and
 * end the run, while the receipt is filled in along the way.
 */
#include "server/query/unit_run.h"

#include <algorithm>
#include <utility>

#include "base/hex.h"
#include "base/result.h"
#include "coordinator/dispatch.h"
#include "server/common/engine_call.h"
#include "server/query/materialize.h"
#include "server/query/parsed_query.h"
#include "server/query/rank_fusion.h"
#include "server/query/unit_execution.h"
#include "server/query/unit_statistics.h"

namespace korvel::server {

Receipt SearchTarget::plain_receipt() const {
  // Three opened units and one dropped give a total of 4. What happens while the units run is
  // entered later, by dispatch.
  const auto searched = static_cast<uint32_t>(opened.units.size());
  const auto dropped = static_cast<uint32_t>(opened.dropped.size());
  return {.segments_total = searched + dropped,
          .segments_searched = searched,
          .segments_dropped = dropped,
          .commit_mode = commit_mode};
}

namespace run {
namespace {

using coordinator::UnitQuery;
using index::ScoredHit;
using Stopwatch = std::chrono::steady_clock;

// How much of its digest names a segment in `explain`.
constexpr size_t SEGMENT_LABEL_BYTES = 8;

// All that is settled before a unit runs.
struct ResolvedQuery {
  UnitQuery plan;
  index::PinnedStats stats;
  std::vector<std::string> analyzed_terms;
};

Result<ResolvedQuery> resolve(const SearchTarget& target, const QueryParams& params) {
  const OpenUnits& opened = target.opened;
  KORVEL_TRY(parsed, parse_query(opened.units, target.analyzer_version, params));
  KORVEL_TRY(plan, plan_query(std::move(parsed), params, target.schema, target.vector_dim,
                              target.default_nprobe));
  KORVEL_TRY(stats, query::resolve_unit_stats(
                        target.tail_in_statistics ? opened.units : opened.sealed(), plan.terms));
  // Copied before terms are erased below, so that the caller still sees each term of the plan.
  std::vector<std::string> analyzed_terms = plan.terms;
  // A term that no document contains can add no hit, so it leaves a plain list of terms. When the
  // tail is not in the statistics, a count of 0 proves nothing, as the tail may hold the term.
  // `at` needs an entry for each term, which is why the statistics are resolved from the same list
  // first.
  if (!plan.query && target.tail_in_statistics) {
    std::erase_if(plan.terms, [&](const std::string& term) { return stats.dfs.at(term) == 0; });
  }
  return ResolvedQuery{std::move(plan), std::move(stats), std::move(analyzed_terms)};
}

Explain explain_units(std::span<const QueryUnit> units,
                      std::span<const coordinator::UnitReport> reports) {
  Explain explain;
  // Reports are matched to units by position, so both spans must have the same order and length.
  for (size_t i = 0; i < units.size(); ++i) {
    const auto digest = units[i].digest().segment;
    explain.units.push_back(
        {.segment =
             digest ? base::hex_string(digest->view().substr(0, SEGMENT_LABEL_BYTES)) : "tail",
         .outcome = std::string(to_string(reports[i].status)),
         .duration_us = reports[i].elapsed_us,
         .frames_read = reports[i].frames_read,
         .frames_skipped = reports[i].frames_skipped});
  }
  return explain;
}

// Runs every unit, and enters in the receipt what that took.
Result<coordinator::MergedHits> dispatch(std::span<const QueryUnit> units,
                                         const query::UnitExecContext& context,
                                         const coordinator::DispatchOptions& options,
                                         Receipt& receipt) {
  auto [merged, failures, reports] = coordinator::run_units(
      units.size(),
      [&](size_t unit, std::optional<double> floor) {
        return context.execute_unit(units[unit], floor);
      },
      options);
  if (!failures.empty()) return internal_failure(failures.front().second.message());
  receipt.enter_work(merged);
  if (options.timed) receipt.explain = explain_units(units, reports);
  // `merged` is a structured binding, which a return does not move implicitly; without std::move
  // the hits would be copied.
  return std::move(merged);
}

Result<std::vector<ScoredHit>> execute(const SearchTarget& target, const ResolvedQuery& resolved,
                                       const QueryParams& params, HitDetail detail,
                                       Receipt& receipt) {
  const std::span<const QueryUnit> units = target.opened.units;
  const UnitQuery& plan = resolved.plan;
  const query::UnitExecContext context(plan, resolved.stats, query::HitScope::Run, target.cells,
                                       target.probers);
  KORVEL_TRY(merged, dispatch(units, context, {.k = plan.k, .timed = params.explain}, receipt));
  std::vector<ScoredHit> hits;
  for (auto& [hit, matches_text] :
       fusion::rank_winners(plan, std::move(merged), fusion::fusion_mode_of(params.fusion))) {
    const QueryUnit& unit = units[hit.unit];
    // Such a winner came from a channel leg alone, so its docno is looked up by identity. A hit
    // that the unit can't place is left out of the answer.
    if (!matches_text) {
      const auto docno = unit.docno_of_identity(hit.identity);
      if (!docno) continue;
      hit.docno = *docno;
    } else if (detail == HitDetail::Full) {
      auto passages = context.passages_of(unit, hit.docno);
      if (!passages) return internal_failure(passages.error().message());
      hit.passages = *std::move(passages);
      // Charged winner by winner, so the run ends at the first one that the budget refuses.
      if (!plan.budget->charge(hit.passages.size() * sizeof(index::ScoredSection)))
        return request_over();
    }
    hits.push_back(std::move(hit));
  }
  if (detail == HitDetail::IdsOnly && params.id_order == IdOrder::DocnoAscending) {
    std::ranges::sort(hits, {},
                      [](const ScoredHit& hit) { return std::pair(hit.unit, hit.docno); });
  }
  return hits;
}

}  // namespace

Result<QueryOutcome> run_on_units(const SearchTarget& target, const QueryParams& params,
                                  HitDetail detail) {
  KORVEL_TRY(resolved, resolve(target, params));
  QueryOutcome outcome{.analyzed_terms = std::move(resolved.analyzed_terms),
                       .receipt = target.plain_receipt()};
  // There is nothing to run, for example after resolve has dropped the only term. The answer then
  // has no hits, and its plain receipt counts every opened unit as searched. `explain` stays
  // unset, as dispatch alone fills it.
  if (!resolved.plan.has_text_leg() && !resolved.plan.has_channel_leg()) return outcome;

  const auto resolved_at = Stopwatch::now();
  KORVEL_TRY(hits, execute(target, resolved, params, detail, outcome.receipt));
  const auto executed_at = Stopwatch::now();
  KORVEL_TRY_ASSIGN(outcome.hits,
                    materialize_hits(target.opened.units, resolved.plan.terms, std::move(hits),
                                     params.omit_fields || detail == HitDetail::IdsOnly,
                                     target.texts, *resolved.plan.budget));
  if (auto& explain = outcome.receipt.explain) {
    constexpr std::chrono::microseconds US{1};
    explain->phase_us = {{"resolve", (resolved_at - target.started) / US},
                         {"execute", (executed_at - resolved_at) / US},
                         {"materialize", (Stopwatch::now() - executed_at) / US}};
  }
  return outcome;
}

}  // namespace run
}  // namespace korvel::server
