#include "server/fanout/prepared_query.h"

#include <algorithm>
#include <utility>

#include "base/result.h"
#include "planner/term_expansion.h"
#include "planner/unit_lowering.h"
#include "server/bucket/cas_state.h"
#include "server/bucket/membership.h"
#include "server/fanout/unit_index.h"
#include "server/query/parsed_query.h"
#include "server/query/unit_execution.h"
#include "server/query/word_terms.h"
#include "server/state/engine.h"
#include "server/view/units.h"
#include "storage/channel/vector_generation.h"
#include "storage/read/segment_reader.h"

namespace korvel::server::fanout {
namespace {

using coordinator::UnitDigest;

// A writer that isn't among the live nodes has just joined them if its lease is live, else it is
// dead. To wait for that one would cost each query seconds.
WriterHint find_writer(Engine& engine, const Members& members, const std::string& name) {
  CasState& cas = *engine.cas();
  if (cas.holds_lease(name)) return {};
  auto writer = cas.holders().writer(name);
  if (!writer) return {.out_of_reach = true};
  if (!*writer || (*writer)->address == cas.options().holder) return {};
  const bool has_lapsed = (*writer)->expires_at_ms < engine.clock().wall_ms();
  if (has_lapsed && !members.has_address((*writer)->address)) return {.out_of_reach = true};
  return {.address = std::move((*writer)->address)};
}

std::shared_ptr<const index::JoinedSegment> empty_unit(const NamespaceView& view) {
  const auto no_documents = std::make_shared<const index::SegmentRun>(
      index::SegmentBuilder::build(std::vector<index::IndexDocument>(), view.analyzer_version));
  return std::make_shared<const index::JoinedSegment>(std::vector{no_documents},
                                                      std::make_shared<index::RunTerms>());
}

Status check_lowers(const index::UnitReader& unit, const dsl::QueryNode& query,
                    planner::TermExpander& expander) {
  const auto lowered = planner::lower_unit_query(unit, query, expander);
  if (!lowered) return std::unexpected(ServerError::QueryPlan{lowered.error().message()});
  return {};
}

// What an empty unit refuses, all would. A pattern may also be too wide for a unit here: then its
// terms have not all been collected, and no other unit could be scored.
Status check_text(const run::ParsedQuery& parsed, const NamespaceView& view,
                  const OpenUnits& local) {
  planner::TermExpander expander(*parsed.patterns);
  KORVEL_TRY_VOID(check_lowers(*empty_unit(view), *parsed.query, expander));
  if (parsed.terms.size() <= planner::EXPANSION_MAX) return {};
  for (const QueryUnit& unit : local.units)
    KORVEL_TRY_VOID(check_lowers(unit.reader(), *parsed.query, expander));
  return {};
}

// Selections and the sparse leg have refusals of their own. Left to the units, the query would end
// as a success in which all of them are dropped.
Status check_runs(const coordinator::UnitQuery& plan, const NamespaceView& view,
                  ProberCache& probers) {
  if (!plan.sparse && (plan.query || !plan.selection)) return {};
  const auto empty = empty_unit(view);
  const QueryUnit unit(empty);
  KORVEL_TRY(stats, query::resolve_unit_stats({&unit, 1}, plan.terms));
  const auto outcome = query::UnitExecContext(plan, stats, query::HitScope::Unit, {}, probers)
                           .execute_unit(unit, std::nullopt);
  if (!outcome) return internal_failure(outcome.error().message());
  return {};
}

// A view is built before its segments are fetched, and so may not know what they can tell by now.
std::optional<uint32_t> known_vector_dim(const NamespaceView& view, const OpenUnits& local) {
  if (view.vector_dim) return view.vector_dim;
  for (const QueryUnit& unit : local.sealed()) {
    const storage::SegmentRecord& record = *unit.record();
    if (!record.vector) continue;
    const auto summary = storage::channels::load_vector_summary(unit.segment()->db(),
                                                                record.segment, *record.vector);
    if (summary) return summary->dimension;
  }
  return std::nullopt;
}

Result<coordinator::UnitQuery> plan_for_all_nodes(const NamespaceView& view, const OpenUnits& local,
                                                  const QueryParams& params,
                                                  uint64_t default_nprobe) {
  KORVEL_TRY(parsed, run::parse_query(local.units, view.analyzer_version, params));
  if (parsed.query) {
    if (!params.sparse) KORVEL_TRY_VOID(check_text(parsed, view, local));
    // A word counts even if only other nodes have it.
    parsed.terms =
        query::with_literal_terms(std::move(parsed.terms), *parsed.query, view.analyzer_version);
  }
  const auto vector_dim = params.vector.empty() ? std::nullopt : known_vector_dim(view, local);
  return run::plan_query(std::move(parsed), params, view.schema, vector_dim, default_nprobe);
}

}  // namespace

bool has_live_peers(Engine& engine) {
  return engine.membership() != nullptr &&
         std::ranges::any_of(engine.membership()->live_nodes(),
                             [&](const NodeRecord& live) { return live.node != engine.node_id(); });
}

Result<PreparedQuery> prepare_query(Engine& engine, SharedView view, const QueryParams& params) {
  Members members(engine.membership()->live_nodes(), engine.node_id());
  WriterHint writer = find_writer(engine, members, view->name);
  KORVEL_TRY(local, writer.address ? engine.units().open_segments(*view)
                                   : engine.units().open_units(*view));
  KORVEL_TRY(plan, plan_for_all_nodes(*view, local, params, engine.options().ivf_nprobe));
  KORVEL_TRY_VOID(check_runs(plan, *view, engine.prober_cache()));
  KORVEL_TRY(parts, query::collect_unit_stats(local.sealed(), plan.terms));

  const UnitIndex held(local);
  std::vector<base::ContentDigest> sealed;
  std::vector<base::ContentDigest> missing;
  for (const SealedSegment& segment : view->sealed()) {
    sealed.push_back(segment.record.base_digest);
    if (held.find(UnitDigest::sealed(sealed.back())) == nullptr) missing.push_back(sealed.back());
  }
  return PreparedQuery{.params = params,
                       .view = std::move(view),
                       .local_units = std::move(local),
                       .plan = std::move(plan),
                       .local_parts = std::move(parts),
                       .sealed_segments = std::move(sealed),
                       .missing_segments = std::move(missing),
                       .members = std::move(members),
                       .writer_hint = std::move(writer)};
}

}  // namespace korvel::server::fanout
