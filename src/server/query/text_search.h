// The text leg of one query: finds and scores the best documents of each unit. What depends on the
// query alone is worked out once, so that a unit costs next to nothing. Make one for each run; the
// plan and the statistics must outlive it.
//
// Threads: any number may collect at once, each on a unit of its own.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "base/function_ref.h"
#include "coordinator/unit_outcome.h"
#include "coordinator/unit_query.h"
#include "index/score.h"
#include "server/common/server_error.h"
#include "server/query/unit_filter.h"
#include "server/view/query_unit.h"

namespace korvel::server::query {

// Whose best k a unit is asked for.
enum class HitScope : uint8_t {
  // Its own, with their passages: what a peer is sent.
  Unit,
  // Those of all units together: a unit may leave out what others have beaten already, and hits
  // come without passages, which passages_of() gives for the final ones.
  Run,
};

class TextSearch {
 public:
  // Fails when a term of the plan has no statistics.
  static Result<std::unique_ptr<TextSearch>> create(const coordinator::UnitQuery& plan,
                                                    const index::PinnedStats& stats,
                                                    HitScope scope);
  ~TextSearch();

  // Whether the unit's term filter rules out every term of the plan. Never for the tail.
  bool lacks_all_terms(const QueryUnit& unit) const;

  // The hits, best first, the counters and the bound on what is left out. Only bags of terms heed
  // `floor`.
  Result<coordinator::UnitOutcome> collect_unit_hits(const QueryUnit& unit, UnitFilter& filter,
                                                     std::optional<double> floor) const;

  // The document's sections that hold a term, best first; none under plain BM25.
  Result<std::vector<index::ScoredSection>> passages_of(const QueryUnit& unit,
                                                        uint32_t docno) const;

  // Every match that passes the filter, in docno order with its score; the plan's k plays no part.
  using MatchVisitor = base::FunctionRef<Status(uint32_t docno, double score)>;
  Status visit_matches(const QueryUnit& unit, UnitFilter& filter, MatchVisitor visit) const;

 private:
  struct State;

  explicit TextSearch(std::unique_ptr<State> state);

  std::unique_ptr<State> state_;
};

}  // namespace korvel::server::query
