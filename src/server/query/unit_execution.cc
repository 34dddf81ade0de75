/*
 * Runs one plan against one unit at a time and gathers the hits of its legs into one outcome. The
 * constructor settles what the units share: it checks the term statistics, prepares the text
 * search and, in run scope, sets up one threshold that is passed to every unit's vector search.
 * execute_unit then takes the text leg first and the vector and sparse legs after it, under a
 * filter made for that unit. An error in one leg ends the unit, and hits gathered before it are
 * lost.
 */
#include "server/query/unit_execution.h"

#include <utility>

#include "base/assert.h"
#include "server/query/channel_legs.h"
#include "server/query/unit_filter.h"

namespace korvel::server::query {
namespace {

using coordinator::DispatchError;

std::unexpected<DispatchError> worker_failed(const QueryUnit& unit, std::string reason) {
  return std::unexpected<DispatchError>(
      DispatchError::WorkerFailed{.unit = unit.digest(), .reason = std::move(reason)});
}

}  // namespace

UnitExecContext::UnitExecContext(const coordinator::UnitQuery& plan,
                                 const index::PinnedStats& stats, HitScope scope, UnitCells cells,
                                 ProberCache& probers)
    : plan_(plan), cells_(std::move(cells)), probers_(probers) {
  if (scope == HitScope::Run) vector_threshold_.emplace(plan.k);
  // A constructor has no result to fail with, so the error is kept and execute_unit returns a copy
  // of it for each unit. The assertion below relies on this early return.
  if (auto pinned = coordinator::check_pinned_terms(stats, plan.terms); !pinned) {
    unpinned_ = std::move(pinned).error();
    return;
  }
  if (plan.has_text_leg()) {
    auto text = TextSearch::create(plan, stats, scope);
    KORVEL_ASSERT(text.has_value(), "every term of the plan has statistics");
    text_ = *std::move(text);
  }
  if (plan.sparse && plan.sparse_terms == nullptr) {
    for (const std::string& term : plan.terms) plain_sparse_terms_.push_back({term, 1});
  }
}

coordinator::UnitResult UnitExecContext::execute_unit(const QueryUnit& unit,
                                                      std::optional<double> theta0) const {
  if (unpinned_) return std::unexpected(*unpinned_);
  if (plan_.budget->is_over()) return worker_failed(unit, "the request is over");
  const bool is_terms_only = text_ != nullptr && !plan_.query && !plan_.has_channel_leg();
  // The skip is open only to plans that consist of plain terms, since a vector leg can find
  // documents that contain none of them.
  if (is_terms_only && text_->lacks_all_terms(unit)) {
    return coordinator::UnitOutcome{.skipped_bloom = true};
  }

  UnitFilter filter(unit, plan_);
  coordinator::UnitOutcome outcome{.omitted_bound = 0};
  if (text_ != nullptr) {
    auto hits = text_->collect_unit_hits(unit, filter, theta0);
    if (!hits) return worker_failed(unit, hits.error().message());
    outcome = *std::move(hits);
  }
  if (!plan_.has_channel_leg()) return outcome;

  // Asked for only now, because this works out the passing set of the whole unit. A null pointer
  // inside means no restriction, not an empty set.
  const auto admitted = filter.doc_ids();
  if (!admitted) return worker_failed(unit, admitted.error().message());
  const ChannelSearch search{.unit = unit,
                             .cells = cells_,
                             .admitted = *admitted,
                             .k = plan_.k,
                             .vector_threshold = vector_threshold_ ? &*vector_threshold_ : nullptr};
  if (!plan_.vector.empty()) {
    auto hits = search_vectors(search, plan_.vector, plan_.nprobe, probers_);
    if (!hits) return worker_failed(unit, std::move(hits).error());
    outcome.vector_hits = *std::move(hits);
  }
  if (plan_.sparse) {
    auto hits =
        search_impacts(search, plan_.sparse_terms ? *plan_.sparse_terms : plain_sparse_terms_);
    if (!hits) return worker_failed(unit, std::move(hits).error());
    outcome.sparse_hits = *std::move(hits);
  }
  return outcome;
}

std::expected<std::vector<index::ScoredSection>, DispatchError> UnitExecContext::passages_of(
    const QueryUnit& unit, uint32_t docno) const {
  // Precondition: the context has a text leg and no pinning error, since text_ is null otherwise.
  auto passages = text_->passages_of(unit, docno);
  if (!passages) return worker_failed(unit, passages.error().message());
  return *std::move(passages);
}

}  // namespace korvel::server::query
