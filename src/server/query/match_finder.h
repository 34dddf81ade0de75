// Which documents of a unit match a query, before filters and scores: those that its text or its
// selection describes, or for a bag of terms all that hold one.
//
// Threads: any number may ask at once. Lifetime: what it is made from must outlive it.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "coordinator/unit_query.h"
#include "planner/term_expansion.h"
#include "server/common/server_error.h"
#include "server/query/phrase_matcher.h"
#include "server/query/scoring_terms.h"
#include "server/query/word_shape.h"

namespace korvel::server::query {

// Without a text, and without a selection that asks for more than any term.
inline bool is_bag_of_terms(const coordinator::UnitQuery& plan) {
  return !plan.query &&
         (!plan.selection || plan.selection->kind == coordinator::SelectionKind::Any);
}

class MatchFinder {
 public:
  MatchFinder(const coordinator::UnitQuery& plan, const index::PinnedStats& stats,
              const ScoringTerms& terms);

  // Whether the matches are just the documents that hold a term of the plan.
  Result<bool> matches_any_term(const QueryUnit& unit) const;

  // Ascending.
  Result<std::vector<uint32_t>> docnos(const QueryUnit& unit) const;

 private:
  // What the query means under one analyzer.
  struct Reading {
    uint32_t analyzer_version = 0;
    WordShape shape;
    std::optional<PhraseMatcher> phrase;
    // Set when the query is alternatives of words that include all terms of the plan: the words
    // that are not among these terms.
    std::optional<std::vector<TermProbe>> unscored_words;
  };

  // nullptr for a unit with another analyzer than the first one asked about.
  const Reading* reading_for(const QueryUnit& unit) const;
  void read_query(uint32_t analyzer_version) const;
  Result<std::vector<uint32_t>> stream_docnos(const index::UnitReader& unit) const;

  const coordinator::UnitQuery& plan_;
  const index::PinnedStats& stats_;
  const ScoringTerms& terms_;
  const std::shared_ptr<dsl::QueryPatterns> patterns_;
  mutable planner::TermExpander expander_;
  mutable std::once_flag read_;
  mutable Reading reading_;
};

}  // namespace korvel::server::query
