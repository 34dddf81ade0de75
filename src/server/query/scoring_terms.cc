#include "server/query/scoring_terms.h"

#include <algorithm>
#include <utility>

namespace korvel::server::query {

IndexResult<ScoringTerms> ScoringTerms::create(const coordinator::UnitQuery& plan,
                                               const index::PinnedStats& stats) {
  ScoringTerms terms;
  terms.budget = plan.budget;
  terms.probes = std::vector<TermProbe>(plan.terms.begin(), plan.terms.end());
  KORVEL_TRY_ASSIGN(terms.idfs, index::score::resolve_idfs(plan.terms, stats));
  if (plan.score_mode == coordinator::ScoreMode::Bm25Pff) {
    KORVEL_TRY_ASSIGN(terms.proximity, index::ProximityScorer::create(plan.terms, stats, plan.pff));
    terms.bm25 = plan.pff.bm25;
    terms.average_length = terms.proximity->average_length();
    terms.plain_parameters = plan.pff == index::PffParams();
  } else {
    terms.average_length = index::score::average_length(stats.avg_doc_len);
  }
  terms.bounded_by_frequencies =
      terms.plain_parameters &&
      std::ranges::all_of(terms.idfs, [](double idf) { return idf >= 0; });
  return terms;
}

IndexResult<std::vector<HeldTerm>> ScoringTerms::open(const QueryUnit& unit) const {
  constexpr size_t USUAL_TERMS_MAX = 8;
  std::vector<HeldTerm> held;
  for (uint32_t i = 0; i < probes.size(); ++i) {
    KORVEL_TRY(walk, probes[i].open(unit));
    if (!walk) continue;
    if (held.empty()) held.reserve(std::min(probes.size(), USUAL_TERMS_MAX));
    held.push_back({i, idfs[i], *std::move(walk)});
  }
  return held;
}

}  // namespace korvel::server::query
