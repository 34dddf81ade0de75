// What the parsers build a query tree from.
//
// A query that is too large is refused only once its whole text has parsed, since a syntax error
// further on comes first. Yet 28 bytes such as ((([]{256}){256}){256}){256} ask for billions of
// nodes. So every subtree carries its measures, and a subtree that is certain to be refused is
// measured but not built.
#pragma once

#include <cstdint>
#include <expected>

#include "dsl/parse_error.h"
#include "dsl/query_node.h"

namespace korvel::dsl {

// The most nodes a query may have in all.
inline constexpr uint64_t QUERY_NODES_MAX = 65'536;

// The number of nodes that a node with `text_bytes` of names and patterns counts as. Long texts
// count as several, which bounds the copies of a repeated node in bytes as well.
constexpr uint64_t node_weight(uint64_t text_bytes) { return 1 + text_bytes / 1024; }

struct ParsedNode {
  QueryNode node = {};  // has no children if the subtree is only measured
  uint64_t nodes = 1;   // in the whole subtree
  uint64_t args = 0;    // children of the top node
  // How the walk that checks a tree's limits fares: the levels it reaches up to the first list of
  // arguments that is too long, and the length of that list; 0 if there is none.
  uint64_t levels = 1;
  uint64_t wide = 0;

  // Adds `count` copies of `child` to the measures. Children come in order.
  void measure_child(const ParsedNode& child, uint64_t count = 1);

  // Whether the subtree may be built, in a query that has `outside` nodes already.
  bool fits(uint64_t outside) const;
};

// `child` with a single parent, which make_parent(QueryNode) builds around it.
template <typename MakeParent>
ParsedNode wrap(ParsedNode child, uint64_t weight, uint64_t outside, MakeParent make_parent) {
  ParsedNode parent{.node = {Cut{}}, .nodes = weight};
  parent.measure_child(child);
  if (parent.fits(outside)) parent.node = make_parent(std::move(child.node));
  return parent;
}

// The checks that every parsed query ends with. A refusal spans the whole text.
std::expected<QueryNode, ParseError> finish_query(ParsedNode root, uint64_t text_bytes);

}  // namespace korvel::dsl
