/*
 * Opens the units of a view, bundles them with the node's settings into a search target, and hands
 * that to the ranked run or to the stream of all matches. Both entry points check the limits
 * before any unit is opened. A stream with a `k` goes through the same ranked run as a full query
 * and then strips the hits to ids and scores; without one it goes unit by unit.
 */
#include "server/query/local_run.h"

#include <utility>

#include "base/result.h"
#include "server/query/result_cache.h"
#include "server/query/unit_run.h"
#include "server/view/namespace_view.h"
#include "server/view/units.h"
#include "storage/database/lane_cache.h"
#include "storage/database/storage_db.h"

namespace korvel::server::run {
namespace {

// How many absent segments a query waits for.
constexpr size_t HYDRATIONS_PER_QUERY = 4;

// Leaves `started`, `texts` and `cells` unset. A ranked run fills them in afterwards, the
// unbounded stream does without.
SearchTarget target_of(const RunContext& node, const NamespaceView& view, const OpenUnits& opened) {
  return {.opened = opened,
          .probers = node.probers,
          .default_nprobe = node.default_nprobe,
          .schema = view.schema,
          .vector_dim = view.vector_dim,
          .analyzer_version = view.analyzer_version,
          .commit_mode = view.commit_mode,
          .tail_in_statistics = !node.units.has_bucket()};
}

// The root's statistics describe all its segments. Scores from fewer would differ in silence from
// those of other nodes.
Status check_statistics_hold(const NamespaceView& view, const OpenUnits& opened) {
  // Dropped segments stop a run only where the view carries statistics to disagree with. Without
  // them the query goes on over what was opened.
  if (opened.dropped.empty() || !view.stats) return {};
  return std::unexpected<ServerError>(
      ServerError::StatsUnpinned{.namespace_name = view.name,
                                 .pinned_segments = view.stats->segment_count,
                                 .local_segments = opened.sealed().size()});
}

Result<Explain::Figures> cache_figures(const RunContext& node) {
  const storage::LaneCacheStats lanes = node.storage.lane_cache().stats();
  KORVEL_TRY(results, node.results.stats());
  return Explain::Figures{
      {"lane_bytes", lanes.bytes},         {"lane_segments", lanes.segments},
      {"lane_hits", lanes.hits},           {"lane_reads", lanes.misses},
      {"lane_evictions", lanes.evictions}, {"result_entries", results.entries},
      {"result_bytes", results.bytes},     {"result_budget", results.budget_bytes}};
}

Result<QueryOutcome> run_ranked(const RunContext& node, const NamespaceView& view,
                                const QueryParams& params, HitDetail detail) {
  // Taken before the units are opened, so that the wait for absent segments falls after it.
  const auto started = std::chrono::steady_clock::now();
  KORVEL_TRY(opened, node.units.open_hydrated_units(view, *params.budget, HYDRATIONS_PER_QUERY));
  KORVEL_TRY_VOID(check_statistics_hold(view, opened));
  const auto texts = detail == HitDetail::Full ? node.units.bucket_text_source(view) : nullptr;

  SearchTarget target = target_of(node, view, opened);
  target.started = started;
  // The target only borrows the source: `texts` owns it and has to stay in scope until
  // run_on_units returns. It is null when ids alone are wanted.
  target.texts = texts.get();
  KORVEL_TRY_ASSIGN(target.cells, node.units.unit_cells(view, !params.vector.empty()));
  KORVEL_TRY(outcome, run_on_units(target, params, detail));
  // Figures are gathered only when the run has already put an explanation in the receipt. A
  // failure to read them fails the whole query, though its hits are there.
  if (outcome.receipt.explain) {
    KORVEL_TRY_ASSIGN(outcome.receipt.explain->cache_hits, cache_figures(node));
  }
  return outcome;
}

Result<Receipt> stream_best(const RunContext& node, const NamespaceView& view,
                            const QueryParams& params, IdScoreSink sink) {
  KORVEL_TRY(outcome, run_ranked(node, view, params, HitDetail::IdsOnly));
  std::vector<IdScore> pairs;
  pairs.reserve(outcome.hits.size());
  for (MaterializedHit& hit : outcome.hits) {
    // The pairs keep the order of the hits, even where two scores become equal as floats.
    pairs.push_back({std::move(hit.doc_id), static_cast<float>(hit.score)});
  }
  // The sink's answer is not needed, for no second list follows. It is called once even when there
  // are no hits, with an empty list.
  sink(std::move(pairs));
  return std::move(outcome.receipt);
}

Result<Receipt> stream_all(const RunContext& node, const NamespaceView& view,
                           const QueryParams& params, IdScoreSink sink) {
  KORVEL_TRY(opened, node.units.open_units(view));
  return stream_matches(target_of(node, view, opened), params, sink);
}

}  // namespace

Status check_top_k(const QueryParams& params, const base::Limits& limits) {
  if (params.k <= limits.max_top_k) return {};
  return invalid_request(
      base::LimitExceeded{base::LimitKind::TopK, params.k, limits.max_top_k}.message());
}

Status check_stream_params(const QueryParams& params, const base::Limits& limits) {
  // Has to be refused by itself: k = 0 means unbounded here, yet as a number it would pass the
  // check of the limit below.
  if (params.k == 0 && params.id_order == IdOrder::ScoreDescending) {
    return invalid_request(
        "ids_only with k = 0 (unbounded) cannot be ordered by score: scores-first requires a "
        "bound, because ranking the whole corpus has no incremental form. Ask for a k, or take "
        "ID_ORDER_DOCNO_ASC, which is what an unbounded stream is for");
  }
  return check_top_k(params, limits);
}

Result<QueryOutcome> run_local(const RunContext& node, const NamespaceView& view,
                               const QueryParams& params) {
  KORVEL_TRY_VOID(check_top_k(params, node.limits));
  return run_ranked(node, view, params, HitDetail::Full);
}

Result<StreamOutcome> stream_query(const RunContext& node, const NamespaceView& view,
                                   const QueryParams& params, IdScoreSink sink) {
  KORVEL_TRY_VOID(check_stream_params(params, node.limits));
  // The choice of path must agree with stream_order: k = 0 takes the stream in docno order, and
  // stream_order then reports DocnoAscending. With k = 10 it reports ScoreDescending, unless the
  // query asks for docno order.
  KORVEL_TRY(receipt, params.k != 0 ? stream_best(node, view, params, sink)
                                    : stream_all(node, view, params, sink));
  return StreamOutcome{.order = stream_order(params), .receipt = std::move(receipt)};
}

}  // namespace korvel::server::run
