/*
 * Scores one document at a time: move_to brings the walk of each held term to the docno and notes
 * the terms found there, and the scoring calls work on that set. Walks are opened at first use.
 * Positions are read only when the score may depend on them; otherwise the sum over frequencies is
 * the score.
 */
#include "server/query/match_scorer.h"

#include <algorithm>

namespace korvel::server::query {

IndexResult<std::span<HeldTerm>> MatchScorer::held_terms() {
  if (!held_) {
    KORVEL_TRY_ASSIGN(held_, terms_.open(unit_));
    for (const HeldTerm& term : *held_) memory_.hold(term.walk.held_bytes());
    order_ = terms_.order_with_copies(*held_);
    lengths_ = unit_.reader().lengths();
  }
  return *held_;
}

IndexStatus MatchScorer::move_to(uint32_t docno) {
  KORVEL_TRY_VOID(check_goes_on(*terms_.budget));
  KORVEL_TRY(held, held_terms());
  docno_ = docno;
  present_.clear();
  for (HeldTerm& term : held) {
    KORVEL_TRY_VOID(term.walk.seek(docno));
    if (term.walk.doc() == docno) present_.push_back(&term);
  }
  return {};
}

double MatchScorer::frequency_sum() const {
  const double norm = terms_.length_norm(bound_length());
  return sum_over_terms([&](double idf, uint32_t frequency) {
    return index::score::saturation(frequency, norm, terms_.bm25) * idf;
  });
}

IndexResult<double> MatchScorer::score() {
  if (!terms_.proximity || present_.empty()) return frequency_sum();
  const uint32_t length = lengths_.whole[docno_];
  if (terms_.plain_parameters && lengths_.shortest_section[docno_] == length) {
    if (!has_partners()) return frequency_sum();
    KORVEL_TRY_VOID(read_positions());
    return proximity_->score_undivided(length, positions_);
  }
  KORVEL_TRY(best_first, sections());
  return best_first.empty() ? 0 : best_first.front().score;
}

IndexResult<std::span<const index::ScoredSection>> MatchScorer::sections() {
  if (present_.empty()) return {};
  KORVEL_TRY_VOID(read_positions());
  return proximity_->score(unit_.reader(), docno_, positions_);
}

// Copies count as partners of each other: one term held twice gives 2 and true, while a common
// term beside a single other gives 1 and false.
bool MatchScorer::has_partners() const {
  uint32_t partners = 0;
  for (const HeldTerm* term : present_) {
    if (!terms_.proximity->is_common(term->index)) partners += term->copies;
  }
  return partners > 1;
}

// Also readies the proximity scorer, which most units never need.
IndexStatus MatchScorer::read_positions() {
  if (!proximity_) proximity_ = terms_.proximity;
  // Slots go by the term's index in the plan, so a term that the document lacks keeps an empty
  // span instead of shifting the others.
  positions_.assign(terms_.probes.size(), {});
  for (HeldTerm* term : present_) {
    KORVEL_TRY_ASSIGN(positions_[term->index], term->walk.positions());
  }
  return {};
}

}  // namespace korvel::server::query
