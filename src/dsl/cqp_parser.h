// The default query language: constraints on token positions, written one after the other.
//
//   [word="red" & pos!="N"] []{0,3} "fire engine" within sentence
#pragma once

#include <expected>
#include <string_view>

#include "dsl/parse_error.h"
#include "dsl/query_node.h"
#include "dsl/term_regex.h"

namespace korvel::dsl::cqp {

// `query` is valid UTF-8. The tree has been validated and has a digest.
std::expected<QueryNode, ParseError> parse(std::string_view query);
// The same, for a caller who goes on to use the compiled patterns.
std::expected<QueryNode, ParseError> parse(std::string_view query, QueryPatterns& patterns);

}  // namespace korvel::dsl::cqp
