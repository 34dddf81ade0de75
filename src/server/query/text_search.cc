/*
 * Answers a query one unit at a time, out of state that is worked out once for the plan. The
 * matching docnos are found first, cut down to those that the filter admits, and offered to a
 * ranker that keeps the best k; a plain union of terms can skip the list of docnos, and a bag of
 * terms takes a path of its own. Units share the terms and the finder unchanged, and for a whole
 * run also one threshold. Passages come last, for hits that are already chosen.
 */
#include "server/query/text_search.h"

#include <algorithm>
#include <utility>

#include "base/limits.h"
#include "base/result.h"
#include "server/query/bag_walk.h"
#include "server/query/match_finder.h"
#include "server/query/match_ranker.h"
#include "server/query/term_union.h"

namespace korvel::server::query {
namespace {

using coordinator::UnitOutcome;
using index::IndexError;

// Whatever `limits.max_top_k` says.
constexpr uint64_t SELECTION_K_MAX = 10'000;

}  // namespace

struct TextSearch::State {
  State(const coordinator::UnitQuery& unit_query, const index::PinnedStats& stats,
        ScoringTerms scoring_terms, HitScope hit_scope)
      : plan(unit_query),
        scope(hit_scope),
        terms(std::move(scoring_terms)),
        finder(plan, stats, terms),
        run_threshold(plan.k) {}

  Result<std::vector<uint32_t>> admitted_matches(const QueryUnit& unit, UnitFilter& filter) const;
  Result<uint64_t> offer_matches(MatchRanker& ranker, UnitFilter& filter) const;
  Result<UnitOutcome> rank_matches(const QueryUnit& unit, UnitFilter& filter);
  Result<UnitOutcome> collect(const QueryUnit& unit, UnitFilter& filter,
                              std::optional<double> floor);
  IndexStatus add_passages(const QueryUnit& unit, std::span<index::ScoredHit> hits) const;

  const coordinator::UnitQuery& plan;
  const HitScope scope;
  // Must stay above `finder`, which is given this member and not the constructor's argument:
  // members are built in the order of their declaration.
  const ScoringTerms terms;
  const MatchFinder finder;
  // The one member that is not const. Rankers get it only under HitScope::Run; otherwise each unit
  // is ranked as if it were alone.
  SharedThreshold run_threshold;
};

Result<std::vector<uint32_t>> TextSearch::State::admitted_matches(const QueryUnit& unit,
                                                                  UnitFilter& filter) const {
  KORVEL_TRY(docnos, finder.docnos(unit));
  if (docnos.empty() || !filter.restricts()) return docnos;
  KORVEL_TRY(admitted, filter.admitted_of(Roaring(docnos.size(), docnos.data())));
  // The admitted docnos are a part of those found, so the vector only shrinks and is then
  // overwritten in place: of 5, 9 and 12 with 9 and 12 admitted, it ends as 9, 12.
  docnos.resize(admitted.cardinality());
  admitted.toUint32Array(docnos.data());
  return docnos;
}

// Returns how many matches pass the filter.
Result<uint64_t> TextSearch::State::offer_matches(MatchRanker& ranker, UnitFilter& filter) const {
  // rank_union() knows no filter and counts every document it finds, so a filter that restricts
  // needs the list of docnos. It also relies on the bound by frequencies.
  if (terms.bounded_by_frequencies && !filter.restricts()) {
    KORVEL_TRY(any_term, finder.matches_any_term(ranker.unit()));
    if (any_term) return rank_union(ranker);
  }
  KORVEL_TRY(docnos, admitted_matches(ranker.unit(), filter));
  for (const uint32_t docno : docnos) KORVEL_TRY_VOID(ranker.offer(docno));
  return docnos.size();
}

Result<UnitOutcome> TextSearch::State::rank_matches(const QueryUnit& unit, UnitFilter& filter) {
  MatchRanker ranker(terms, unit, plan.k, scope == HitScope::Run ? &run_threshold : nullptr);
  // Before take(), which empties the ranker.
  KORVEL_TRY(matches, offer_matches(ranker, filter));
  // A query text reports all its matches as scored, a selection the hits of the unit by itself.
  return UnitOutcome{.hits = std::move(ranker).take(),
                     .scored = plan.query ? matches : std::min(matches, plan.k)};
}

Result<UnitOutcome> TextSearch::State::collect(const QueryUnit& unit, UnitFilter& filter,
                                               std::optional<double> floor) {
  if (plan.query) return rank_matches(unit, filter);
  KORVEL_TRY(admitted, filter.doc_ids());
  // A null set is not an empty one: only a set without documents ends the search of the unit here.
  if (admitted != nullptr && admitted->empty()) return UnitOutcome();
  if (is_bag_of_terms(plan)) return collect_bag_hits(plan, terms, unit, admitted, floor);
  // Bags have left by now, so this limit holds for the other selections alone. A k of 10'000 still
  // passes.
  if (plan.k > SELECTION_K_MAX) {
    return std::unexpected(
        IndexError(base::LimitExceeded{base::LimitKind::TopK, plan.k, SELECTION_K_MAX}));
  }
  if (plan.terms.empty()) return std::unexpected(IndexError(IndexError::Kind::EmptyQuery));
  return rank_matches(unit, filter);
}

// With walks of its own: what it reads is not counted among the frames of a bag.
IndexStatus TextSearch::State::add_passages(const QueryUnit& unit,
                                            std::span<index::ScoredHit> hits) const {
  if (!terms.proximity) return {};
  std::vector<index::ScoredHit*> by_docno;
  by_docno.reserve(hits.size());
  for (index::ScoredHit& hit : hits) by_docno.push_back(&hit);
  // Walks of postings never go backwards, while hits come best first. Sorting pointers leaves the
  // hits in their order: docnos 7, 2, 5 are visited as 2, 5, 7.
  std::ranges::sort(by_docno, {}, &index::ScoredHit::docno);

  MatchScorer scorer(terms, unit);
  for (index::ScoredHit* hit : by_docno) {
    KORVEL_TRY_VOID(scorer.move_to(hit->docno));
    KORVEL_TRY(sections, scorer.sections());
    hit->passages.assign(sections.begin(), sections.end());
  }
  return {};
}

Result<std::unique_ptr<TextSearch>> TextSearch::create(const coordinator::UnitQuery& plan,
                                                       const index::PinnedStats& stats,
                                                       HitScope scope) {
  KORVEL_TRY(terms, ScoringTerms::create(plan, stats));
  return std::unique_ptr<TextSearch>(
      new TextSearch(std::make_unique<State>(plan, stats, std::move(terms), scope)));
}

TextSearch::TextSearch(std::unique_ptr<State> state) : state_(std::move(state)) {}
// Defined here because the unique_ptr needs the complete State to delete it.
TextSearch::~TextSearch() = default;

// A plan without probes lacks them all in every unit but the tail, as none_of() holds for an empty
// range.
bool TextSearch::lacks_all_terms(const QueryUnit& unit) const {
  return !unit.is_tail() && std::ranges::none_of(state_->terms.probes, [&](const TermProbe& term) {
    return term.may_be_in(unit);
  });
}

Result<UnitOutcome> TextSearch::collect_unit_hits(const QueryUnit& unit, UnitFilter& filter,
                                                  std::optional<double> floor) const {
  KORVEL_TRY(outcome, state_->collect(unit, filter, floor));
  // Under HitScope::Run most hits of a unit may still lose to others, so reading their positions
  // is left to passages_of().
  if (state_->scope == HitScope::Unit) KORVEL_TRY_VOID(state_->add_passages(unit, outcome.hits));
  return outcome;
}

Result<std::vector<index::ScoredSection>> TextSearch::passages_of(const QueryUnit& unit,
                                                                  uint32_t docno) const {
  // add_passages() reads nothing of a hit but its docno.
  index::ScoredHit hit;
  hit.docno = docno;
  KORVEL_TRY_VOID(state_->add_passages(unit, std::span(&hit, 1)));
  return std::move(hit.passages);
}

Status TextSearch::visit_matches(const QueryUnit& unit, UnitFilter& filter,
                                 MatchVisitor visit) const {
  KORVEL_TRY(docnos, state_->admitted_matches(unit, filter));
  MatchScorer scorer(state_->terms, unit);
  // In ascending order, as the scorer moves forward. An error from `visit` ends the loop at once.
  for (const uint32_t docno : docnos) {
    KORVEL_TRY_VOID(scorer.move_to(docno));
    KORVEL_TRY(score, scorer.score());
    KORVEL_TRY_VOID(visit(docno, score));
  }
  return {};
}

}  // namespace korvel::server::query
