// Expressions over whole terms, the one way in which patterns of a query are compiled: the parser
// checks them with it and the planner finds the terms they match.
//
// The engine works in linear time whatever the pattern; in exchange it has no look-around and no
// references back to groups.
#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <string>
#include <string_view>

#include <re2/re2.h>

namespace korvel::dsl {

// The most memory that a compiled pattern may take, and all patterns of a query together.
inline constexpr int64_t REGEX_BYTES_MAX = 10'485'760;

using CompiledRegex = std::expected<std::unique_ptr<re2::RE2>, std::string>;

// Test a term with re2::RE2::PartialMatch: the expression is anchored itself. The error is one line
// that says what is wrong with the pattern.
CompiledRegex compile_term_regex(std::string_view source, bool case_insensitive);

// Whether a compiled pattern matches from the beginning of a term only. One that closes the group
// around it may not: a)|(b also finds the terms that end in b. False when in doubt.
bool is_anchored(const re2::RE2& regex);

// Compiles the patterns of one query. A pattern of ten bytes, such as \pL{400}, can take half a
// second, so a query may not have many of that kind.
class QueryRegexCompiler {
 public:
  CompiledRegex compile(std::string_view source, bool case_insensitive);

 private:
  int64_t instructions_ = 0;
};

}  // namespace korvel::dsl
