/*
 * Gathers the terms that a query is scored by. One walk over the query tree sorts the wanted words
 * into literals and patterns. Literals are analyzed once per analyzer version and kept if a unit
 * of that version holds them; patterns are expanded against the units' readers. Both fill one
 * ordered set, which makes the result ascending and free of duplicates. with_literal_terms shares
 * the walk and the analysis but consults no unit.
 */
#include "server/query/word_terms.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <utility>

#include "base/result.h"
#include "planner/lower.h"
#include "server/query/term_probe.h"

namespace korvel::server::query {
namespace {

// What a query holds for each of its terms until it ends, roughly: here, in its statistics and in
// its plan.
constexpr uint64_t TERM_BYTES = 400;

using TermSet = std::set<std::string, std::less<>>;
using LowerStatus = std::expected<void, planner::LowerError>;

// What a query asks of words, without what it excludes.
struct WantedWords {
  // Both lists point into the query, which has to outlive them.
  std::vector<const dsl::Literal*> literals;
  std::vector<const dsl::Regex*> patterns;
};

void collect_word_terms(const dsl::QueryNode& node, WantedWords& words) {
  if (const auto* token = std::get_if<dsl::TokenConstraint>(&node.value)) {
    for (const dsl::AttrPredicate& predicate : token->attrs) {
      if (predicate.attr != "word" || predicate.op != dsl::AttrOp::Equals) continue;
      if (const auto* literal = std::get_if<dsl::Literal>(&predicate.value)) {
        words.literals.push_back(literal);
      } else {
        // std::get throws for anything but a Regex, so this relies on the value being either a
        // Literal or a Regex.
        words.patterns.push_back(&std::get<dsl::Regex>(predicate.value));
      }
    }
  } else if (const auto* op = std::get_if<dsl::Op>(&node.value)) {
    for (const dsl::QueryNode& argument : op->args) collect_word_terms(argument, words);
  } else if (const auto* scope = std::get_if<dsl::Scope>(&node.value)) {
    collect_word_terms(*scope->child, words);
  } else if (const auto* capture = std::get_if<dsl::Var>(&node.value)) {
    collect_word_terms(*capture->child, words);
  } else if (const auto* boolean = std::get_if<dsl::Bool>(&node.value)) {
    for (const dsl::BoolClause& clause : boolean->clauses) {
      // Skips the whole subtree, so a word that occurs only below a MustNot adds nothing, even if
      // a Should inside that subtree holds it.
      if (clause.occur != dsl::Occur::MustNot) collect_word_terms(clause.query, words);
    }
  }
}

std::vector<uint32_t> analyzer_versions(std::span<const QueryUnit> units) {
  std::vector<uint32_t> versions;
  for (const QueryUnit& unit : units) {
    const uint32_t version = unit.reader().analyzer_version();
    if (std::ranges::find(versions, version) == versions.end()) versions.push_back(version);
  }
  return versions;
}

IndexResult<bool> any_unit_holds(std::span<const QueryUnit> units, uint32_t analyzer_version,
                                 const TermProbe& term) {
  for (const QueryUnit& unit : units) {
    // The term came from this version's analysis, so units of other versions have no say: a unit
    // of version 2 cannot vouch for a term of version 1.
    if (unit.reader().analyzer_version() != analyzer_version) continue;
    KORVEL_TRY(doc_freq, term.doc_freq(unit));
    if (doc_freq != 0) return true;
  }
  return false;
}

std::vector<std::string> terms_of_literals(const WantedWords& words, uint32_t analyzer_version) {
  std::vector<std::string> terms;
  for (const dsl::Literal* literal : words.literals) {
    // It is for lowering to refuse one without tokens.
    if (auto of_literal = planner::lower::literal_terms(analyzer_version, literal->source)) {
      std::ranges::move(*of_literal, std::back_inserter(terms));
    }
  }
  return terms;
}

IndexStatus add_literal_terms(std::span<const QueryUnit> units, const WantedWords& words,
                              TermSet& terms) {
  for (const uint32_t version : analyzer_versions(units)) {
    for (std::string& term : terms_of_literals(words, version)) {
      // The term was found for an earlier literal or another version, which spares probing the
      // units again.
      if (terms.contains(term)) continue;
      KORVEL_TRY(held, any_unit_holds(units, version, TermProbe(term)));
      if (held) terms.insert(std::move(term));
    }
  }
  return {};
}

LowerStatus add_matching_terms(std::span<const QueryUnit> units, const dsl::Regex& pattern,
                               PatternTerms pattern_terms, planner::TermExpander& expander,
                               TermSet& terms) {
  for (const QueryUnit& unit : units) {
    // `count` covers every term visited in this unit, also those already in the set, as the limit
    // applies to a pattern's expansion in one unit; `bytes` covers only the new ones. A unit with
    // 10 matches, 4 of them known, counts 10 and charges 6 times TERM_BYTES plus the lengths of
    // those 6.
    uint64_t count = 0;
    uint64_t bytes = 0;
    const auto refused = [&] {
      return pattern_terms == PatternTerms::UpToRefusal && count > planner::EXPANSION_MAX;
    };
    KORVEL_TRY_VOID(
        expander.visit_matching_terms(unit.reader(), pattern, [&](std::string_view term) {
          if (!terms.contains(term)) {
            terms.emplace(term);
            bytes += TERM_BYTES + term.size();
          }
          ++count;
          // False ends the visit. The term that exceeds the limit, number EXPANSION_MAX + 1, has
          // been inserted by then and is charged too if it is new.
          return !refused();
        }));
    // Charged once per unit after its visit, so the new terms are in the set before the budget is
    // asked.
    if (bytes != 0 && !expander.budget().charge(bytes)) {
      return std::unexpected(planner::LowerError::RequestOver{});
    }
    // Ends this pattern only; the caller goes on with the next one.
    if (refused()) break;
  }
  return {};
}

LowerStatus add_pattern_terms(std::span<const QueryUnit> units, const WantedWords& words,
                              PatternTerms pattern_terms, planner::TermExpander& expander,
                              TermSet& terms) {
  // The case flag is part of the key, since the same source can match more terms when case is
  // ignored. The views refer to the query's own strings.
  std::set<std::pair<std::string_view, bool>> seen;
  for (const dsl::Regex* pattern : words.patterns) {
    if (!seen.emplace(pattern->source, pattern->case_insensitive).second) continue;
    KORVEL_TRY_VOID(add_matching_terms(units, *pattern, pattern_terms, expander, terms));
  }
  return {};
}

}  // namespace

std::expected<std::vector<std::string>, planner::LowerError> collect_query_terms(
    std::span<const QueryUnit> units, const dsl::QueryNode& query, PatternTerms pattern_terms,
    planner::TermExpander& expander) {
  WantedWords words;
  collect_word_terms(query, words);
  TermSet terms;
  // Literals go first: a pattern that matches one of their terms then finds it in the set and is
  // not charged for it.
  KORVEL_TRY_VOID(add_literal_terms(units, words, terms));
  KORVEL_TRY_VOID(add_pattern_terms(units, words, pattern_terms, expander, terms));
  return std::vector(terms.begin(), terms.end());
}

std::vector<std::string> with_literal_terms(std::vector<std::string> terms,
                                            const dsl::QueryNode& query,
                                            uint32_t analyzer_version) {
  WantedWords words;
  collect_word_terms(query, words);
  // The query's patterns contribute nothing here, as matching them would take a dictionary.
  std::ranges::move(terms_of_literals(words, analyzer_version), std::back_inserter(terms));
  std::ranges::sort(terms);
  terms.erase(std::ranges::unique(terms).begin(), terms.end());
  return terms;
}

}  // namespace korvel::server::query
