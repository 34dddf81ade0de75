/*
 * Recognises queries that come down to plain words, and gives those words after analysis.
 * WordShape::of tries the query as alternatives of single words first, then as a phrase, and falls
 * back to Other. The append functions walk the tree and push onto one shared vector as they go, so
 * after a false its contents are partial and must be discarded.
 */
#include "server/query/word_shape.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "planner/lower.h"

namespace korvel::server::query {
namespace {

using Words = std::vector<std::string>;

// Appends the words of a token that is nothing but a literal; false for any other node.
bool append_literal(const dsl::QueryNode& node, uint32_t analyzer_version, Words& words) {
  const auto* token = std::get_if<dsl::TokenConstraint>(&node.value);
  if (token == nullptr || token->attrs.size() != 1) return false;
  const dsl::AttrPredicate& predicate = token->attrs.front();
  const auto* literal = std::get_if<dsl::Literal>(&predicate.value);
  if (literal == nullptr || predicate.attr != "word" || predicate.op != dsl::AttrOp::Equals) {
    return false;
  }
  auto terms = planner::lower::literal_terms(analyzer_version, literal->source);
  if (terms) std::ranges::move(*terms, std::back_inserter(words));
  return terms.has_value();
}

bool append_alternatives(const dsl::QueryNode& node, uint32_t analyzer_version, Words& words) {
  if (const auto* boolean = std::get_if<dsl::Bool>(&node.value)) {
    // all_of holds for an empty list, hence the check before it. One clause that is not Should, at
    // any depth, rules out the whole query as alternatives.
    return !boolean->clauses.empty() &&
           std::ranges::all_of(boolean->clauses, [&](const dsl::BoolClause& clause) {
             return clause.occur == dsl::Occur::Should &&
                    append_alternatives(clause.query, analyzer_version, words);
           });
  }
  if (const auto* op = std::get_if<dsl::Op>(&node.value)) {
    return op->kind == dsl::OpKind::Union &&
           std::ranges::all_of(op->args, [&](const dsl::QueryNode& argument) {
             return append_alternatives(argument, analyzer_version, words);
           });
  }
  // A literal that analyzes to several terms is no single alternative: with two words before and
  // two terms added, the size is 4 instead of 3. Its terms stay behind in `words`.
  const size_t before = words.size();
  return append_literal(node, analyzer_version, words) && words.size() == before + 1;
}

bool append_phrase(const dsl::QueryNode& node, uint32_t analyzer_version, Words& words) {
  if (const auto* boolean = std::get_if<dsl::Bool>(&node.value)) {
    return boolean->clauses.size() == 1 && boolean->clauses.front().occur != dsl::Occur::MustNot &&
           append_phrase(boolean->clauses.front().query, analyzer_version, words);
  }
  // An argument may give several terms: two arguments of two terms each make a phrase of four
  // words.
  if (const auto* op = std::get_if<dsl::Op>(&node.value)) {
    return op->kind == dsl::OpKind::SequenceImm &&
           std::ranges::all_of(op->args, [&](const dsl::QueryNode& argument) {
             return append_literal(argument, analyzer_version, words);
           });
  }
  return append_literal(node, analyzer_version, words);
}

}  // namespace

WordShape WordShape::of(const dsl::QueryNode& query, uint32_t analyzer_version) {
  if (!query.validate()) return {};
  Words words;
  if (append_alternatives(query, analyzer_version, words)) {
    std::ranges::sort(words);
    words.erase(std::unique(words.begin(), words.end()), words.end());
    return {Kind::AnyOf, std::move(words)};
  }
  // Drops what the failed attempt left, which would otherwise precede the phrase's words.
  words.clear();
  return append_phrase(query, analyzer_version, words) ? of_phrase(std::move(words)) : WordShape();
}

WordShape WordShape::of_phrase(std::vector<std::string> words) {
  // A lone word can get here too, from a single clause that is neither Should nor MustNot, and
  // becomes Other.
  if (words.size() < 2 || words.size() > dsl::OP_ARGS_MAX) return {};
  return {Kind::Phrase, std::move(words)};
}

}  // namespace korvel::server::query
