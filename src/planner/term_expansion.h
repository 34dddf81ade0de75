// Finds the terms of a unit that an expression of a query matches.
#pragma once

#include <cstdint>
#include <expected>
#include <string_view>

#include <re2/re2.h>

#include "base/function_ref.h"
#include "index/unit_reader.h"

namespace korvel::planner {

// The most terms of one unit that a pattern may match.
inline constexpr uint64_t EXPANSION_MAX = 1024;

// Calls `visit` with every matching term in byte order, until it returns false. `regex` comes from
// dsl::compile_term_regex. Reads only the part of the dictionary where matches can stand.
std::expected<void, index::IndexError> visit_matching_terms(
    const index::UnitReader& unit, const re2::RE2& regex,
    base::FunctionRef<bool(std::string_view)> visit);

}  // namespace korvel::planner
