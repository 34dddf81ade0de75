// Expressions over whole terms, the one way in which patterns of a query are compiled: the parser
// checks them with it and the planner finds the terms they match.
//
// The engine works in linear time whatever the pattern; in exchange it has no look-around and no
// references back to groups.
#pragma once

#include <cstdint>
#include <expected>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include <re2/re2.h>

#include "base/request_budget.h"

namespace korvel::dsl {

// The most memory that a compiled pattern may take, and all patterns of a query together.
inline constexpr int64_t REGEX_BYTES_MAX = 10'485'760;

using CompiledRegex = std::expected<std::unique_ptr<re2::RE2>, std::string>;

// Test a term with re2::RE2::PartialMatch: the expression is anchored itself. The error is one line
// that says what is wrong with the pattern.
CompiledRegex compile_term_regex(std::string_view source, bool case_insensitive);

struct TermPattern {
  std::shared_ptr<const re2::RE2> regex;
  // Only terms between these two can match, both included; nothing: any can.
  std::optional<std::pair<std::string, std::string>> range;
};

// The compiled patterns of one query, for all its units. A pattern of ten bytes, such as \pL{400},
// can take half a second, so it is compiled once, and a query may not have many of that kind.
//
// Threads: any number at once. Lifetime: the budget must outlive it.
class QueryPatterns {
 public:
  explicit QueryPatterns(base::RequestBudget& budget = base::RequestBudget::unlimited())
      : budget_(budget) {}
  ~QueryPatterns() { budget_.refund(charged_); }

  using Compiled = std::expected<TermPattern, std::string>;

  // For a parser: checks a pattern where it stands in the query, so a repeated one counts again.
  // The error is that of compile_term_regex, or says that the patterns are too large together.
  std::expected<void, std::string> add(std::string_view source, bool case_insensitive);

  // Adds the pattern unless that has been done.
  Compiled compile(std::string_view source, bool case_insensitive);

  base::RequestBudget& budget() const { return budget_; }

 private:
  Compiled add_locked(std::string_view source, bool case_insensitive);
  Compiled compile_first(std::string_view source, bool case_insensitive);

  base::RequestBudget& budget_;
  std::mutex mutex_;  // guards the rest
  std::map<std::pair<std::string, bool>, Compiled> compiled_;
  int64_t instructions_ = 0;
  size_t unicode_classes_ = 0;
  uint64_t charged_ = 0;
};

}  // namespace korvel::dsl
