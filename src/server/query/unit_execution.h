// Runs a plan on one unit: the text leg, the vector leg and the sparse leg, as far as the plan has
// them and all under the same filter. One context serves all units of a run, whether a client asked
// this node or a peer sent the work.
//
// Threads: any number may execute at once, each a unit of its own. Lifetime: the plan, the
// statistics and the cache must outlive the context.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "coordinator/dispatch.h"
#include "coordinator/unit_query.h"
#include "index/score.h"
#include "server/query/best_hits.h"
#include "server/query/text_search.h"
#include "server/view/query_unit.h"

namespace korvel::server {
class ProberCache;
}

namespace korvel::server::query {

class UnitExecContext {
 public:
  UnitExecContext(const coordinator::UnitQuery& plan, const index::PinnedStats& stats,
                  HitScope scope, UnitCells cells, ProberCache& probers);

  // `theta0` is the score floor of the dispatch. When the statistics lack a term of the plan, every
  // unit fails with TermNotPinned.
  coordinator::UnitResult execute_unit(const QueryUnit& unit, std::optional<double> theta0) const;

  // For a hit of the text leg, which comes without them under HitScope::Run.
  std::expected<std::vector<index::ScoredSection>, coordinator::DispatchError> passages_of(
      const QueryUnit& unit, uint32_t docno) const;

 private:
  const coordinator::UnitQuery& plan_;
  const UnitCells cells_;
  ProberCache& probers_;
  std::vector<index::SparseTerm> plain_sparse_terms_;  // for a plan that brings no weights
  // What the vector leg of the run has reached; none under HitScope::Unit.
  mutable std::optional<SharedThreshold> vector_threshold_;
  std::optional<coordinator::DispatchError> unpinned_;
  std::unique_ptr<TextSearch> text_;  // nullptr without a text leg, or with `unpinned_`
};

}  // namespace korvel::server::query
