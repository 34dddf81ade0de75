/*
 * Measures subtrees while they are parsed and makes the final decision on a query. The parsers add
 * up children with measure_child, ask fits before building a node, and end with finish_query,
 * which reads the measures first because an oversized tree has not been built.
 */
#include "dsl/parsed_node.h"

#include <algorithm>
#include <utility>

#include "base/saturating.h"

namespace korvel::dsl {

using base::saturating_add;
using base::saturating_multiply;

void ParsedNode::measure_child(const ParsedNode& child, uint64_t count) {
  // Zero copies leave no child, so its depth must not count either.
  if (count == 0) return;
  nodes = saturating_add(nodes, saturating_multiply(child.nodes, count));
  args = saturating_add(args, count);
  // The walk stops at a list that is too long, before it goes into the children, so their depth no
  // longer matters.
  if (args > OP_ARGS_MAX) {
    levels = 1;
    wide = args;
  } else if (wide == 0) {
    levels = std::max(levels, child.levels + 1);
    wide = child.wide;
  }
}

bool ParsedNode::fits(uint64_t outside) const {
  return levels <= base::MAX_AST_DEPTH && wide == 0 &&
         saturating_add(outside, nodes) <= QUERY_NODES_MAX;
}

std::expected<QueryNode, ParseError> finish_query(ParsedNode root, uint64_t text_bytes) {
  using enum base::LimitKind;
  const Span whole{0, text_bytes};
  const auto refuse = [&](base::LimitExceeded limit) {
    return std::unexpected(ParseError::arity({limit}, whole));
  };
  if (root.levels > base::MAX_AST_DEPTH) {
    // Reports one level over the limit, however deep the query really is.
    return refuse({AstDepth, base::MAX_AST_DEPTH + 1, base::MAX_AST_DEPTH});
  }
  if (root.wide > 0) return refuse({OperatorCardinality, root.wide, OP_ARGS_MAX});
  if (root.nodes > QUERY_NODES_MAX) {
    return refuse({OperatorCardinality, root.nodes, QUERY_NODES_MAX});
  }
  if (const auto valid = root.node.validate(); !valid) {
    return std::unexpected(ParseError::arity(valid.error(), whole));
  }
  // Caches, plans and peers need the digest of every query. The form it covers nests deeper than
  // the tree and has its own bound.
  if (!root.node.digest()) {
    return std::unexpected(ParseError::too_deep(canonical::MAX_DEPTH, whole));
  }
  return std::move(root.node);
}

}  // namespace korvel::dsl
