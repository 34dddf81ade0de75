// Why a query cannot run on a unit. The messages reach clients unchanged.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

#include "algebra/algebra_error.h"
#include "base/limits.h"
#include "dsl/query_node.h"
#include "index/index_error.h"

namespace korvel::planner {

struct LowerError {
  struct PatternRule {
    std::string message;
  };
  // A token attribute that nothing is indexed under.
  struct NoPostingFamily {
    std::string attr;
  };
  struct EmptyLiteral {
    std::string literal;
    uint32_t analyzer_version;
  };
  struct BadRegex {
    std::string pattern;
    std::string reason;
  };
  // Comparing it with the terms takes too long.
  struct SlowRegex {
    std::string pattern;
  };
  struct UnknownStructure {
    std::string name;
    std::string known;
  };
  struct RangeFilterUnsupported {
    std::string field;
  };
  struct Unlowerable {
    std::string structure;
    std::string_view relation;
    std::string_view child;
    std::string_view reason;
  };
  struct OnlyNegativeClauses {};
  struct NoClauses {};
  struct Algebra {
    std::string message;
  };
  struct Postings {
    std::string message;
  };

  // The request ended before its query was lowered.
  struct RequestOver {};

  using Cause =
      std::variant<PatternRule, NoPostingFamily, EmptyLiteral, base::LimitExceeded, BadRegex,
                   UnknownStructure, RangeFilterUnsupported, Unlowerable, OnlyNegativeClauses,
                   NoClauses, dsl::ArityError, Algebra, Postings, SlowRegex, RequestOver>;

  template <typename T>
  requires std::is_constructible_v<Cause, T> LowerError(T cause) : cause(std::move(cause)) {}
  LowerError(const algebra::AlgebraError& error) : cause(Algebra{error.message()}) {}
  LowerError(const index::IndexError& error) : cause(Postings{error.message()}) {}

  std::string message() const;

  Cause cause;
};

}  // namespace korvel::planner
