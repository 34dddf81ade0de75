// The second query language: terms, phrases and field:value clauses, joined by AND and OR or marked
// with +, - and NOT.
//
//   +engine -"steam engine" title:locomotive year:[1900 TO 1950}
//
// What it refuses, such as wildcards and fuzzy terms, it refuses by name with a hint.
#pragma once

#include <expected>
#include <string_view>

#include "dsl/parse_error.h"
#include "dsl/query_node.h"

namespace korvel::dsl::lucene {

// `query` is valid UTF-8. The tree has been validated and has a digest.
std::expected<QueryNode, ParseError> parse(std::string_view query);

}  // namespace korvel::dsl::lucene
