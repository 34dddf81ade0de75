/*
 * Finds the k best documents of one unit by moving a target docno upwards. BoundLane gives the
 * range around the target with a score bound; walk_range leaves the range once that bound falls
 * short of the threshold, and otherwise step moves the terms' cursors and has a document scored if
 * it holds a term and passes the filter. Bounds and scores of what is left out go through omit,
 * which keeps the largest. The order of the checks decides what the counters show.
 */
#include "server/query/bag_walk.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "server/query/best_hits.h"
#include "server/query/bound_lane.h"
#include "server/query/match_scorer.h"

namespace korvel::server::query {
namespace {

using coordinator::UnitOutcome;
using index::NO_DOCUMENT;

// No document has the largest docno, so it ends a walk.
uint32_t after(uint32_t docno) { return docno == NO_DOCUMENT ? NO_DOCUMENT : docno + 1; }

class BagWalk {
 public:
  BagWalk(const coordinator::UnitQuery& plan, const ScoringTerms& terms, const QueryUnit& unit,
          const FilterSet* filter, double floor)
      : terms_(terms),
        unit_(unit),
        filter_(filter),
        floor_(floor),
        term_bound_(terms, plan.pff),
        scorer_(terms, unit),
        best_(plan.k) {}

  IndexResult<UnitOutcome> run() && {
    KORVEL_TRY_ASSIGN(held_, scorer_.held_terms());
    if (!held_.empty()) {
      KORVEL_TRY_ASSIGN(lane_, BoundLane::prepare(terms_, term_bound_, unit_, held_));
      for (uint32_t target = 0; target != NO_DOCUMENT;) {
        KORVEL_TRY_ASSIGN(target, walk_range(target, lane_.range_from(target)));
      }
    }
    const uint64_t candidates = filter_ != nullptr ? filter_->len() : unit_.doc_count();
    // Covers documents that were not scored, such as those without any of the terms, whose score
    // is 0. With 10 candidates and 7 scored the bound becomes at least 0; with no candidates it
    // stays as it was.
    if (candidates > outcome_.scored) omit(0);
    count_frames();
    outcome_.hits = std::move(best_).take();
    return std::move(outcome_);
  }

 private:
  double threshold() const { return std::max(best_.threshold(), floor_); }
  void omit(double bound) { outcome_.omitted_bound = std::max(outcome_.omitted_bound, bound); }

  // These two return the docno at which the walk goes on.
  IndexResult<uint32_t> walk_range(uint32_t target, const BoundLane::Range& range) {
    while (target <= range.last && target != NO_DOCUMENT) {
      const uint32_t admitted =
          filter_ != nullptr ? filter_->seek(target).value_or(NO_DOCUMENT) : target;
      // Asked before the bound, so a range in which the filter admits nothing adds neither to the
      // omitted bound nor to the skipped count.
      if (admitted > range.last || admitted == NO_DOCUMENT) return after(range.last);
      // Tested again after each step, as a new hit may have raised the threshold. The skipped
      // count therefore starts at target, not at the range's first docno.
      if (falls_short(range.bound, threshold())) {
        omit(range.bound);
        outcome_.skipped += lane_.documents_within(target, range.last);
        return after(range.last);
      }
      KORVEL_TRY_ASSIGN(target, step(target, admitted));
    }
    return target;
  }

  // `admitted` is the first docno from `target` on that passes the filter.
  IndexResult<uint32_t> step(uint32_t target, uint32_t admitted) {
    uint32_t nearest = NO_DOCUMENT;
    for (HeldTerm& term : held_) {
      KORVEL_TRY_VOID(term.walk.seek(target));
      nearest = std::min(nearest, term.walk.doc());
    }
    // With target 10, nearest 14 and admitted 20 the walk stops at 14 first and only then goes on
    // to 20. The cursors are moved at each stop, which can show in frames_read.
    if (nearest > target) return nearest;
    if (admitted > target) return admitted;
    KORVEL_TRY_VOID(consider(target));
    return target + 1;
  }

  IndexStatus consider(uint32_t docno) {
    KORVEL_TRY_VOID(scorer_.move_to(docno));
    if (terms_.proximity) {
      if (const double bound = document_bound(); falls_short(bound, threshold())) {
        omit(bound);
        ++outcome_.skipped;
        return {};
      }
    }
    KORVEL_TRY(score, scorer_.score());
    ++outcome_.scored;
    // A score equal to the threshold is not below it, so ties are still offered to best_.
    if (score < threshold()) {
      omit(score);
    } else if (const auto left_out = best_.offer({score, *unit_.reader().identity(docno), docno})) {
      omit(*left_out);
    }
    return {};
  }

  double document_bound() const {
    const uint32_t length = scorer_.bound_length();
    return scorer_.sum_over_terms(
        [&](double idf, uint32_t frequency) { return term_bound_(idf, frequency, length); });
  }

  void count_frames() {
    for (size_t i = 0; i < held_.size(); ++i) {
      const uint64_t entered = held_[i].walk.blocks_entered();
      // The min keeps the unsigned difference from wrapping. A term with 2 copies, 10 blocks and 3
      // of them entered adds 6 to the frames read and 14 to those skipped.
      const uint64_t passed = lane_.block_count(i) - std::min(entered, lane_.block_count(i));
      outcome_.frames_read += entered * held_[i].copies;
      outcome_.frames_skipped += passed * held_[i].copies;
    }
  }

  const ScoringTerms& terms_;
  const QueryUnit& unit_;
  const FilterSet* const filter_;
  const double floor_;
  const TermBound term_bound_;
  MatchScorer scorer_;
  std::span<HeldTerm> held_;  // the scorer's
  BoundLane lane_;
  BestHits best_;
  UnitOutcome outcome_;
};

}  // namespace

IndexResult<UnitOutcome> collect_bag_hits(const coordinator::UnitQuery& plan,
                                          const ScoringTerms& terms, const QueryUnit& unit,
                                          const FilterSet* filter, std::optional<double> floor) {
  // With no room for a hit nothing is examined, so no finite bound can be given for what was left
  // out.
  if (plan.k == 0) return UnitOutcome{.omitted_bound = std::numeric_limits<double>::infinity()};
  return BagWalk(plan, terms, unit, filter, floor.value_or(NO_THRESHOLD)).run();
}

}  // namespace korvel::server::query
