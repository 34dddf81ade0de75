// Keeps the best k of a unit's matches, and scores only those whose frequencies leave them a
// chance.
//
// Threads: one at a time. Lifetime: what it is made from must outlive it.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

#include "server/query/best_hits.h"
#include "server/query/match_scorer.h"

namespace korvel::server::query {

class MatchRanker {
 public:
  // `shared` is nullptr where the unit's own best k are wanted.
  MatchRanker(const ScoringTerms& terms, const QueryUnit& unit, uint64_t k, SharedThreshold* shared)
      : terms_(terms),
        unit_(unit),
        shared_(terms.bounded_by_frequencies ? shared : nullptr),
        scorer_(terms, unit),
        best_(k) {}

  const ScoringTerms& terms() const { return terms_; }
  const QueryUnit& unit() const { return unit_; }
  MatchScorer& scorer() { return scorer_; }

  // Matches that score below it need not be offered.
  double threshold() const { return std::max(best_.threshold(), floor()); }

  // In ascending order.
  IndexStatus offer(uint32_t docno) {
    KORVEL_TRY_VOID(scorer_.move_to(docno));
    if (terms_.bounded_by_frequencies && falls_short(scorer_.frequency_sum(), threshold())) {
      return {};
    }
    KORVEL_TRY(score, scorer_.score());
    if (score < floor()) return {};
    best_.offer({score, *unit_.reader().identity(docno), docno});
    if (shared_ != nullptr) shared_->offer(score);
    return {};
  }

  // Best first, without passages.
  std::vector<index::ScoredHit> take() && { return std::move(best_).take(floor()); }

 private:
  double floor() const { return shared_ != nullptr ? shared_->value() : NO_THRESHOLD; }

  const ScoringTerms& terms_;
  const QueryUnit& unit_;
  SharedThreshold* const shared_;
  MatchScorer scorer_;
  BestHits best_;
};

}  // namespace korvel::server::query
