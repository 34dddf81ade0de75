// What each term of a bag can add at most to the score of a document, for every block of its
// postings in one unit, in a byte a block.
//
// Threads: a lane belongs to one walk over one unit.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "index/span_list.h"
#include "server/query/scoring_terms.h"

namespace korvel::server::query {

// Bounds what a term adds by its frequency and a length, with the scorer's own arithmetic.
class TermBound {
 public:
  TermBound(const ScoringTerms& terms, const index::PffParams& pff);

  // `length` is one of ScoringTerms::bound_lengths.
  double operator()(double idf, uint32_t frequency, uint32_t length) const {
    if (terms_.proximity && length == 0) return 0;
    return index::score::saturation(frequency * proximity_factor_, terms_.length_norm(length),
                                    terms_.bm25) *
           idf;
  }

 private:
  const ScoringTerms& terms_;
  double proximity_factor_ = 1;  // the most that an occurrence can count for
};

class BoundLane {
 public:
  // Docnos over which the terms' bounds stay the same.
  struct Range {
    double bound;   // their sum
    uint32_t last;  // NO_DOCUMENT behind all blocks
  };

  static IndexResult<BoundLane> prepare(const ScoringTerms& terms, const TermBound& bound,
                                        const QueryUnit& unit, std::span<const HeldTerm> held);

  // The range that begins at `docno`, which is not below the one asked about last.
  Range range_from(uint32_t docno);

  // An estimate of the documents with a term between two docnos of the current range.
  uint64_t documents_within(uint32_t first, uint32_t last) const;

  // `term` is a place among the held terms.
  uint64_t block_count(size_t term) const { return lists_[term].entries.size(); }

 private:
  double quantum_ = 1;
  std::vector<index::SpanList> lists_;
  std::vector<uint32_t> order_;  // as ScoringTerms::order_with_copies
  std::vector<double> bounds_;   // of the lists in the current range, for a sum in that order
};

}  // namespace korvel::server::query
