/*
 * Words each cause of a failed lowering. message() visits the variant with Text, and the type of
 * the cause selects the overload. A cause added to the variant needs an overload here too, or the
 * visit does not compile.
 */
#include "planner/lower_error.h"

#include <fmt/format.h>

namespace korvel::planner {

namespace {

struct Text {
  std::string operator()(const LowerError::PatternRule& e) const {
    return fmt::format("pattern rule: {}", e.message);
  }
  std::string operator()(const LowerError::NoPostingFamily& e) const {
    return fmt::format(
        "token attribute `{}` has no posting family (only `word` is indexed; design/05 §2)",
        e.attr);
  }
  // The backticks make blanks in the literal visible, as in ` ?! `. The tests compare this text in
  // full, so a new wording must be changed there as well.
  std::string operator()(const LowerError::EmptyLiteral& e) const {
    return fmt::format("literal `{}` analyzes to zero tokens under analyzer v{}", e.literal,
                       e.analyzer_version);
  }
  // The limit error words itself, and its text is passed on without a prefix.
  std::string operator()(const base::LimitExceeded& e) const { return e.message(); }
  std::string operator()(const LowerError::BadRegex& e) const {
    return fmt::format("cannot compile regex `{}`: {}", e.pattern, e.reason);
  }
  // `known` arrives as one finished string, joined with commas by lower::structure_kind.
  std::string operator()(const LowerError::UnknownStructure& e) const {
    return fmt::format("unknown structure type `{}` (known: {}; design/05 §5)", e.name, e.known);
  }
  std::string operator()(const LowerError::RangeFilterUnsupported& e) const {
    return fmt::format(
        "range filter on `{}` needs the attribute-filter bitmap layer (design/07 §6), which is not "
        "implemented",
        e.field);
  }
  // The relation is printed before the structure, although the struct declares them the other way
  // round.
  std::string operator()(const LowerError::Unlowerable& e) const {
    return fmt::format("`{} {}` over a {} cannot lower: {}", e.relation, e.structure, e.child,
                       e.reason);
  }
  std::string operator()(const LowerError::OnlyNegativeClauses&) const {
    return "boolean query has only negative clauses; a MUST_NOT needs something to subtract from";
  }
  std::string operator()(const LowerError::NoClauses&) const {
    return "boolean query has no clauses";
  }
  std::string operator()(const dsl::ArityError& e) const {
    return fmt::format("invalid query AST: {}", e.message());
  }
  // Only text is left of the original error here: the converting constructor of LowerError has
  // already called its message(). The same holds for Postings.
  std::string operator()(const LowerError::Algebra& e) const {
    return fmt::format("algebra rejected the lowered tree: {}", e.message);
  }
  std::string operator()(const LowerError::Postings& e) const {
    return fmt::format("reading postings from the index failed: {}", e.message);
  }
  // Raised by TermExpander when the processor time lost on patterns exceeds its maximum, unlike
  // BadRegex, which means that the pattern did not compile.
  std::string operator()(const LowerError::SlowRegex& e) const {
    return fmt::format("regex `{}` takes too long to compare with the words of the index",
                       e.pattern);
  }
  std::string operator()(const LowerError::RequestOver&) const {
    return "the request has ended before its query was lowered";
  }
};

}  // namespace

std::string LowerError::message() const { return std::visit(Text{}, cause); }

}  // namespace korvel::planner
