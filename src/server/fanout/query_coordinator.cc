/*
 * Carries a prepared query through steps that feed one another: pinned statistics go into the
 * rounds, the gathered hits are ranked, and documents are fetched for the winners alone. A step
 * that returns an error ends the run with it. If the statistics stay unresolved, the segments of
 * the view are kept on this node, the query is prepared anew and it runs at most once more.
 * Queries share the statistics cache and the hydrations of their coordinator, while a prepared
 * query is used up by its run.
 */
#include "server/fanout/query_coordinator.h"

#include <chrono>
#include <utility>

#include "base/log_span.h"
#include "base/result.h"
#include "server/common/server_metrics.h"
#include "server/fanout/execution_rounds.h"
#include "server/fanout/peers.h"
#include "server/fanout/stats_pinning.h"
#include "server/fanout/winner_documents.h"
#include "server/query/rank_fusion.h"
#include "server/residency/residency.h"
#include "server/state/engine.h"
#include "server/view/units.h"

namespace korvel::server::fanout {
namespace {

class PhaseTimes {
 public:
  // A phase lasts from the previous call, or from construction, so no time between two calls is
  // lost. The division drops fractions of a microsecond.
  void end(const char* phase) {
    const auto began = std::exchange(began_, std::chrono::steady_clock::now());
    times_us_.emplace_back(phase, (began_ - began) / std::chrono::microseconds(1));
  }
  Explain explain() && { return {.phase_us = std::move(times_us_)}; }

 private:
  std::chrono::steady_clock::time_point began_ = std::chrono::steady_clock::now();
  Explain::Figures times_us_;
};

Receipt receipt_of(const PreparedQuery& query, const Gathered& gathered) {
  // The tail counts as one unit beside the sealed ones, so three segments give a total of 4.
  Receipt receipt{.segments_total = static_cast<uint32_t>(query.sealed_segments.size() + 1),
                  .commit_mode = query.view->commit_mode};
  receipt.enter_work(gathered.merged());
  // Its hits are true ones, but nobody knows what the writer has beyond them.
  if (query.writer_hint.out_of_reach && gathered.has_tail()) --receipt.segments_searched;
  // Must come after the correction above: with 4 units searched and the writer out of reach, 3
  // remain, and 4 - 3 - 0 leaves 1 dropped.
  receipt.segments_dropped =
      receipt.segments_total - receipt.segments_searched - receipt.segments_skipped_bloom;
  return receipt;
}

}  // namespace

QueryCoordinator::QueryCoordinator(Engine& engine)
    : QueryCoordinator(engine, make_network_peers()) {}

QueryCoordinator::QueryCoordinator(Engine& engine, std::shared_ptr<Peers> peers)
    : engine_(engine), peers_(std::move(peers)), hydrations_(engine.residency()) {}

Result<QueryOutcome> QueryCoordinator::run_distributed(PreparedQuery query) {
  // Taken before the query is moved away, as a second attempt needs the same view and parameters.
  const SharedView view = query.view;
  const QueryParams& params = query.params;
  const size_t missing = query.missing_segments.size();
  Result<QueryOutcome> outcome = run(std::move(query));
  if (outcome || !outcome.error().is<ServerError::StatsUnresolved>()) return outcome;

  // The others may not have fetched yet what this node is about to evict, and leaves out already.
  engine_.residency()->keep_for_use(view->sealed());
  KORVEL_TRY(with_kept, prepare_query(engine_, view, params));
  // With no more segments at hand than before, a second run would lack the same statistics, so the
  // first error stands.
  if (with_kept.missing_segments.size() == missing) return outcome;
  return run(std::move(with_kept));
}

Result<QueryOutcome> QueryCoordinator::run(PreparedQuery query) {
  const base::LogSpan span(base::LogLevel::Info, "server", "fanout",
                           {{"namespace", query.view->name},
                            {"sealed", query.sealed_segments.size()},
                            {"nodes", query.members.size()},
                            {"k", query.plan.k}});
  PhaseTimes phases;
  KORVEL_TRY(stats, pin_statistics(query, *peers_, segment_stats_, hydrations_));
  phases.end("stats");

  KORVEL_TRY(gathered, run_rounds(engine_, query, stats, *peers_, hydrations_));
  phases.end("exec");

  std::vector<index::ScoredHit> winners;
  const fusion::FusionMode mode = fusion::fusion_mode_of(query.params.fusion);
  for (fusion::Winner& winner : fusion::rank_winners(query.plan, gathered.merged(), mode))
    winners.push_back(std::move(winner.hit));
  QueryOutcome outcome{.analyzed_terms = query.plan.terms, .receipt = receipt_of(query, gathered)};
  phases.end("merge");

  // Has to precede the move of the winners below, and fills the documents that materializing then
  // reads.
  fetch_winner_documents(query, winners, *peers_, gathered);
  const auto texts = engine_.units().bucket_text_source(*query.view);
  KORVEL_TRY_ASSIGN(outcome.hits,
                    materialize_winners(query, std::move(winners), gathered.documents(),
                                        texts.get(), outcome.receipt));
  engine_.metrics().hits_unmaterialized_total.add(outcome.receipt.hits_unmaterialized);
  phases.end("materialize");

  // Moved out only after the last phase has ended, or that phase would be missing.
  if (query.params.explain) outcome.receipt.explain = std::move(phases).explain();
  return outcome;
}

}  // namespace korvel::server::fanout
