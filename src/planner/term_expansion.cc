#include "planner/term_expansion.h"

#include <string>

#include "dsl/term_regex.h"

namespace korvel::planner {

namespace {

// Longer common beginnings of the matching terms narrow nothing any more.
constexpr int BOUND_BYTES_MAX = 64;

}  // namespace

std::expected<void, index::IndexError> visit_matching_terms(
    const index::UnitReader& unit, const re2::RE2& regex,
    base::FunctionRef<bool(std::string_view)> visit) {
  std::string first;
  std::string last;
  const bool bounded =
      dsl::is_anchored(regex) && regex.PossibleMatchRange(&first, &last, BOUND_BYTES_MAX);
  if (!bounded) first.clear();
  return unit.visit_terms(first, [&](std::string_view term) {
    if (bounded && term > last) return false;
    return !re2::RE2::PartialMatch({term.data(), term.size()}, regex) || visit(term);
  });
}

}  // namespace korvel::planner
