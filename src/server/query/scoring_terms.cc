/*
 * Prepares the terms of a plan once, then opens them on one unit after another. create resolves
 * their weights and finds the repeated ones, open gives one walk for each distinct term that a
 * unit holds, and order_with_copies leads from the plan's order back to those walks. They all
 * speak of a term by its place in the plan, which a HeldTerm carries as `index`.
 */
#include "server/query/scoring_terms.h"

#include <algorithm>
#include <limits>
#include <map>
#include <utility>

namespace korvel::server::query {
namespace {

// For the terms "a", "b", "a" the first copies are 0, 1, 0 and the counts 2, 1, 0.
void count_copies(std::span<const std::string> plan_terms, ScoringTerms& terms) {
  terms.copies.assign(plan_terms.size(), 0);
  std::map<std::string_view, uint32_t> firsts;
  for (uint32_t i = 0; i < plan_terms.size(); ++i) {
    const uint32_t first = firsts.try_emplace(plan_terms[i], i).first->second;
    terms.first_copies.push_back(first);
    ++terms.copies[first];
  }
  terms.has_copies = firsts.size() < plan_terms.size();
}

}  // namespace

IndexResult<ScoringTerms> ScoringTerms::create(const coordinator::UnitQuery& plan,
                                               const index::PinnedStats& stats) {
  ScoringTerms terms;
  terms.budget = plan.budget;
  terms.probes = std::vector<TermProbe>(plan.terms.begin(), plan.terms.end());
  KORVEL_TRY_ASSIGN(terms.idfs, index::score::resolve_idfs(plan.terms, stats));
  count_copies(plan.terms, terms);
  if (plan.score_mode == coordinator::ScoreMode::Bm25Pff) {
    KORVEL_TRY_ASSIGN(terms.proximity, index::ProximityScorer::create(plan.terms, stats, plan.pff));
    terms.bm25 = plan.pff.bm25;
    terms.average_length = terms.proximity->average_length();
    terms.plain_parameters = plan.pff == index::PffParams();
  } else {
    terms.average_length = index::score::average_length(stats.avg_doc_len);
  }
  // With a negative idf a higher frequency lowers the score, so a sum over frequencies would no
  // longer be an upper bound.
  terms.bounded_by_frequencies =
      terms.plain_parameters &&
      std::ranges::all_of(terms.idfs, [](double idf) { return idf >= 0; });
  return terms;
}

IndexResult<std::vector<HeldTerm>> ScoringTerms::open(const QueryUnit& unit) const {
  constexpr size_t USUAL_TERMS_MAX = 8;
  std::vector<HeldTerm> held;
  for (uint32_t i = 0; i < probes.size(); ++i) {
    // A repeated term, already opened at its first place with the full count.
    if (copies[i] == 0) continue;
    KORVEL_TRY(walk, probes[i].open(unit));
    if (!walk) continue;
    // Waits for the first term found, so that a unit with none allocates nothing.
    if (held.empty()) held.reserve(std::min(probes.size(), USUAL_TERMS_MAX));
    held.push_back({i, copies[i], idfs[i], *std::move(walk)});
  }
  return held;
}

std::vector<uint32_t> ScoringTerms::order_with_copies(std::span<const HeldTerm> held) const {
  std::vector<uint32_t> order;
  if (!has_copies) return order;
  constexpr uint32_t NOT_HELD = std::numeric_limits<uint32_t>::max();
  std::vector<uint32_t> places(probes.size(), NOT_HELD);
  for (uint32_t place = 0; place < held.size(); ++place) places[held[place].index] = place;
  // For the plan "a", "b", "a" the result is 0, 1, 0. In a unit without "b" it is 0, 0.
  for (const uint32_t first : first_copies) {
    if (places[first] != NOT_HELD) order.push_back(places[first]);
  }
  return order;
}

}  // namespace korvel::server::query
