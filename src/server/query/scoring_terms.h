// How a query scores: its terms with their weights, and which short cuts its parameters allow.
// Worked out once for all units.
//
// Threads: constant; any number may read. Lifetime: the plan must outlive it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "coordinator/unit_query.h"
#include "index/proximity_scorer.h"
#include "index/score.h"
#include "server/query/term_probe.h"

namespace korvel::server::query {

// A score and its bound are computed in different orders, so rounding can put the bound a few last
// bits below the score. This factor is far larger than that error.
inline constexpr double BOUND_MARGIN = 1 + 0x1p-40;

// Whether no score under `bound` can reach `threshold`. A tie reaches it: identity decides then.
inline bool falls_short(double bound, double threshold) { return bound * BOUND_MARGIN < threshold; }

// A term of the query that a unit holds. One that the plan repeats is held once.
struct HeldTerm {
  uint32_t index;  // among the plan's terms
  uint32_t copies;
  double idf;
  TermWalk walk;
};

struct ScoringTerms {
  // Fails when a term has no statistics.
  static IndexResult<ScoringTerms> create(const coordinator::UnitQuery& plan,
                                          const index::PinnedStats& stats);

  // In the plan's order, which is the order of the sum.
  IndexResult<std::vector<HeldTerm>> open(const QueryUnit& unit) const;

  // For sums over a plan that repeats terms: the places among `held` of all its terms, copies
  // included, in the plan's order. Empty for any other plan, where that is the order of `held`.
  std::vector<uint32_t> order_with_copies(std::span<const HeldTerm> held) const;

  // The lengths that a bound is taken at: no section of a document is shorter.
  std::span<const uint32_t> bound_lengths(const index::DocumentLengths& lengths) const {
    return proximity ? lengths.shortest_section : lengths.whole;
  }
  double length_norm(uint32_t length) const {
    return index::score::length_norm(length, average_length, bm25);
  }

  base::RequestBudget* budget;    // the plan's; whoever scores many documents heeds it
  std::vector<TermProbe> probes;  // the plan's terms, repeated ones too
  std::vector<double> idfs;
  std::vector<uint32_t> first_copies;  // of each term, its first place in the plan
  std::vector<uint32_t> copies;        // counted at that place, else 0
  bool has_copies = false;
  std::optional<index::ProximityScorer> proximity;  // for units to copy; none under plain BM25
  index::Bm25Params bm25;
  double average_length = 1;  // of a section, or under plain BM25 of a document

  // The default parameters: proximity never raises a frequency, and structures earn no credit.
  bool plain_parameters = true;
  // Plain parameters, no negative idf: the BM25 sum of a document's frequencies bounds its score.
  bool bounded_by_frequencies = true;
};

}  // namespace korvel::server::query
