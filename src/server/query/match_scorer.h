// Scores documents of one unit, and reads no more than a score takes: the frequencies always,
// positions where terms can be each other's partners, structures where there are several sections.
// The scores are those of score::bm25 and score::bm25pff to the last bit.
//
// Threads: one at a time. Lifetime: the terms and the unit must outlive it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/budget_share.h"
#include "index/proximity_scorer.h"
#include "server/query/scoring_terms.h"

namespace korvel::server::query {

class MatchScorer {
 public:
  // Costs nothing until it is used.
  MatchScorer(const ScoringTerms& terms, const QueryUnit& unit)
      : terms_(terms), unit_(unit), memory_(*terms.budget) {}

  // The scorer's own walks, for a caller that finds its documents by them. It may move them
  // forward, but not beyond a document that it still wants scored.
  IndexResult<std::span<HeldTerm>> held_terms();

  // Goes to a document of the unit, not before the last one. What follows is about that document.
  // Fails when the request is over.
  IndexStatus move_to(uint32_t docno);

  // Adds up what `addend(idf, frequency)` gives for the terms that it holds, in the plan's order.
  template <typename Addend>
  double sum_over_terms(Addend addend) const {
    double sum = 0;
    if (order_.empty()) {
      for (const HeldTerm* term : present_) sum += addend(term->idf, term->walk.frequency());
      return sum;
    }
    addends_.assign(held_->size(), 0);
    for (const HeldTerm* term : present_) {
      addends_[term - held_->data()] = addend(term->idf, term->walk.frequency());
    }
    for (const uint32_t place : order_) sum += addends_[place];
    return sum;
  }
  // As ScoringTerms::bound_lengths.
  uint32_t bound_length() const { return terms_.bound_lengths(lengths_)[docno_]; }
  // A bound on the score where ScoringTerms::bounded_by_frequencies, and often the score itself.
  double frequency_sum() const;

  IndexResult<double> score();
  // Best first; valid until the next call. Only under proximity scoring.
  IndexResult<std::span<const index::ScoredSection>> sections();

 private:
  bool has_partners() const;
  IndexStatus read_positions();

  const ScoringTerms& terms_;
  const QueryUnit& unit_;
  base::BudgetShare memory_;  // for the walks
  std::optional<std::vector<HeldTerm>> held_;
  std::vector<uint32_t> order_;  // as ScoringTerms::order_with_copies
  mutable std::vector<double> addends_;
  index::DocumentLengths lengths_;
  std::optional<index::ProximityScorer> proximity_;

  uint32_t docno_ = 0;
  std::vector<HeldTerm*> present_;
  std::vector<std::span<const uint32_t>> positions_;  // of every term of the plan, once
};

}  // namespace korvel::server::query
