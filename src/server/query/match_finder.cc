/*
 * Finds the docnos of a unit's matches in one of three ways, tried in this order: the union of the
 * documents of the scoring terms, the phrase matcher, or an operator stream read to its end. The
 * query's words are read once, under the analyzer of the first unit that needs it, and all threads
 * share that reading. A unit with another analyzer cannot use it and falls to the stream, unless
 * the plan is a bag of terms, which needs no reading.
 */
#include "server/query/match_finder.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include <fmt/format.h>

#include "algebra/operators.h"
#include "base/fork_join.h"
#include "planner/doc_set.h"
#include "planner/term_streams.h"
#include "planner/unit_lowering.h"
#include "server/query/term_union.h"

namespace korvel::server::query {
namespace {

using coordinator::SelectionKind;
using index::IndexError;
using Stream = std::unique_ptr<algebra::WindowStream>;

IndexResult<Stream> to_index_result(std::expected<Stream, algebra::AlgebraError> stream) {
  if (!stream) return std::unexpected(IndexError::from_algebra_error(stream.error()));
  return *std::move(stream);
}

// The stream draws on `memory`.
IndexResult<Stream> selection_stream(const index::UnitReader& unit,
                                     const coordinator::Selection& selection,
                                     base::BudgetShare& memory) {
  // Kind Any does not come here, since docnos() answers it with the union. What is neither a
  // phrase nor SameSection is taken by sentence.
  const bool is_phrase = selection.kind == SelectionKind::Phrase;
  algebra::StreamList arguments;
  if (!is_phrase) {
    const auto structure = selection.kind == SelectionKind::SameSection
                               ? index::StructureKind::Section
                               : index::StructureKind::Sentence;
    KORVEL_TRY(starts, to_index_result(unit.structure_starts(static_cast<uint16_t>(structure))));
    // The starts go in before the terms: for terms a and b the operator gets starts, a, b. A
    // phrase gets a, b alone.
    arguments.push_back(std::move(starts));
  }
  const auto open = [&](const std::string& term) -> IndexResult<Stream> {
    KORVEL_TRY(positions, unit.position_stream(term));
    positions->set_budget(memory);
    return positions;
  };
  KORVEL_TRY(terms, planner::term_streams(selection.terms, open));
  std::ranges::move(terms, std::back_inserter(arguments));
  KORVEL_TRY(stream,
             to_index_result(algebra::ops::build_operator(
                 is_phrase ? dsl::OpKind::SequenceImm : dsl::OpKind::WithinStruct,
                 std::move(arguments), is_phrase ? 0 : static_cast<int32_t>(selection.range), 0)));
  stream->set_budget(memory);
  return stream;
}

// The words that are not terms; none unless every term is a word. `words` ascend.
std::optional<std::vector<TermProbe>> words_beyond(std::span<const std::string> words,
                                                   std::span<const std::string> terms) {
  // Both lists must be sorted for the search by halves. Words {a, b, c} with terms {a, c} give
  // {b}; terms {a, d} give nullopt. Equal lists give an empty list, which is not the same as
  // nullopt: it says that the terms cover the query.
  if (!std::ranges::is_sorted(terms) || !std::ranges::includes(words, terms)) return std::nullopt;
  std::vector<TermProbe> others;
  for (const std::string& word : words) {
    if (!std::ranges::binary_search(terms, word)) others.emplace_back(word);
  }
  return others;
}

}  // namespace

// `patterns_` must stay declared before `expander_`, which is built from it.
MatchFinder::MatchFinder(const coordinator::UnitQuery& plan, const index::PinnedStats& stats,
                         const ScoringTerms& terms)
    : plan_(plan),
      stats_(stats),
      terms_(terms),
      patterns_(plan.patterns ? plan.patterns : std::make_shared<dsl::QueryPatterns>(*plan.budget)),
      expander_(*patterns_, planner::EXPANSION_TIME_MAX * base::ForkJoinPool::shared().threads()) {}

// Runs once, under `read_`. A plan with neither text nor selection is a bag of terms and never
// gets here, so the selection can be dereferenced when there is no text.
void MatchFinder::read_query(uint32_t analyzer_version) const {
  reading_.analyzer_version = analyzer_version;
  WordShape& shape = reading_.shape;
  if (plan_.query) {
    shape = WordShape::of(*plan_.query, analyzer_version);
  } else if (plan_.selection->kind == SelectionKind::Phrase) {
    shape = WordShape::of_phrase(plan_.selection->terms);
  }
  if (shape.kind == WordShape::Kind::Phrase) reading_.phrase.emplace(shape.words, stats_);
  if (shape.kind == WordShape::Kind::AnyOf) {
    reading_.unscored_words = words_beyond(shape.words, plan_.terms);
  }
}

const MatchFinder::Reading* MatchFinder::reading_for(const QueryUnit& unit) const {
  const uint32_t analyzer_version = unit.reader().analyzer_version();
  // Callers that arrive during the reading wait for it and then compare versions. If the first
  // unit has analyzer 3, one with analyzer 4 gets nullptr, whichever thread asks.
  std::call_once(read_, [&] { read_query(analyzer_version); });
  return reading_.analyzer_version == analyzer_version ? &reading_ : nullptr;
}

Result<bool> MatchFinder::matches_any_term(const QueryUnit& unit) const {
  if (is_bag_of_terms(plan_)) return true;
  const Reading* reading = reading_for(unit);
  // False is always a correct answer here, only a slower one: the stream finds the same matches
  // without this shortcut.
  if (reading == nullptr || !reading->unscored_words) return false;
  // A peer's plan names the terms of the peer's units, and this one may have more.
  for (const TermProbe& word : *reading->unscored_words) {
    // A word with no document in this unit adds no match, so the union of the terms stays
    // complete. One that has documents would be missed by it.
    KORVEL_TRY(doc_freq, word.doc_freq(unit));
    if (doc_freq != 0) return false;
  }
  return true;
}

Result<std::vector<uint32_t>> MatchFinder::docnos(const QueryUnit& unit) const {
  KORVEL_TRY(any_term, matches_any_term(unit));
  if (any_term) return union_docnos(terms_, unit);
  const Reading* reading = reading_for(unit);
  if (reading != nullptr && reading->phrase) return reading->phrase->docnos(unit, *plan_.budget);
  return stream_docnos(unit.reader());
}

Result<std::vector<uint32_t>> MatchFinder::stream_docnos(const index::UnitReader& unit) const {
  planner::LoweredQuery lowered;
  if (plan_.query) {
    auto query = planner::lower_unit_query(unit, *plan_.query, expander_);
    if (!query) return std::unexpected(ServerError::QueryPlan{query.error().message()});
    lowered = *std::move(query);
  } else {
    // The share is kept beside the stream that draws on it, so that both live until the docnos are
    // collected.
    lowered.memory = std::make_unique<base::BudgetShare>(*plan_.budget);
    KORVEL_TRY_ASSIGN(lowered.stream, selection_stream(unit, *plan_.selection, *lowered.memory));
  }
  std::vector<uint32_t> docnos = planner::doc_set::collect_docnos(*lowered.stream);
  // collect_docnos returns a bare list, so these two checks are what tells a stream that was cut
  // short from one that came to its end. Both must pass before the list is used.
  KORVEL_TRY_VOID(check_goes_on(*plan_.budget));
  KORVEL_TRY_VOID(unit.stream_status());
  // The docnos ascend, so the last one speaks for all. With 100 documents the highest valid docno
  // is 99.
  if (!docnos.empty() && docnos.back() >= unit.doc_count()) {
    return internal_failure(fmt::format(
        "unit has no doc_version for docno {} — segment is inconsistent", docnos.back()));
  }
  return docnos;
}

}  // namespace korvel::server::query
