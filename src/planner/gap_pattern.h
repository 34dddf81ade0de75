// Recognizes sequences with gaps. The query languages have no node for a gap: `a []{1,3} b` is the
// union of three sequences with one, two and three arbitrary tokens in the middle. Lowered as
// written, it would read and match everything three times.
#pragma once

#include <optional>
#include <vector>

#include "algebra/position_matcher.h"
#include "dsl/query_node.h"

namespace korvel::planner {

// The elements, which point into the query, and the gaps between them.
struct GapPattern {
  std::vector<const dsl::QueryNode*> elements;
  std::vector<algebra::Gap> gaps;
};

// What a sequence_imm operator, or a union of such, amounts to; nothing when it has no gaps or
// cannot be said in this way. A pattern whose gaps vary holds no named captures.
std::optional<GapPattern> find_gap_pattern(const dsl::Op& op);

}  // namespace korvel::planner
