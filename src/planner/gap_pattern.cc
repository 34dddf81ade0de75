/*
 * Turns sequences with arbitrary tokens inside them into elements and ranges of gaps. A single
 * sequence gives gaps of one length each. A union is read branch by branch, and becomes a pattern
 * only if the branches have equal elements and cover every combination of lengths in the ranges.
 */
#include "planner/gap_pattern.h"

#include <algorithm>
#include <set>
#include <utility>

namespace korvel::planner {

namespace {

using dsl::OpKind;
using dsl::QueryNode;

bool is_any(const QueryNode& node) { return std::holds_alternative<dsl::Any>(node.value); }

// A node that fails the limit check counts as having captures, so a union that contains it is not
// turned into a pattern with ranges.
bool has_captures(const QueryNode& node) {
  uint64_t captures = 0;
  return !node.check_limits(dsl::OP_ARGS_MAX, 1, captures) || captures > 0;
}

// One sequence with gaps of fixed lengths.
struct FixedPattern {
  std::vector<const QueryNode*> elements;
  std::vector<uint32_t> gaps;
};

// Arbitrary tokens between others are a gap. At either end of the sequence one of them stays an
// element: there must be a token in its place.
FixedPattern read_sequence(const std::vector<QueryNode>& args) {
  // There is one gap fewer than elements, and neighbours have a gap of 0. `a [] [] b` gives the
  // elements a and b with the gap 2; `[] a []` keeps three elements with the gaps 0 and 0.
  FixedPattern pattern;
  uint32_t gap = 0;
  for (size_t i = 0; i < args.size(); ++i) {
    if (is_any(args[i]) && i > 0 && i + 1 < args.size()) {
      ++gap;
      continue;
    }
    if (i > 0) pattern.gaps.push_back(gap);
    pattern.elements.push_back(&args[i]);
    gap = 0;
  }
  return pattern;
}

bool same_elements(const FixedPattern& a, const FixedPattern& b) {
  return std::equal(a.elements.begin(), a.elements.end(), b.elements.begin(), b.elements.end(),
                    [](const QueryNode* x, const QueryNode* y) { return *x == *y; });
}

}  // namespace

std::optional<GapPattern> find_gap_pattern(const dsl::Op& op) {
  if (op.kind == OpKind::SequenceImm) {
    FixedPattern fixed = read_sequence(op.args);
    // Equal sizes mean that no token was folded into a gap.
    if (fixed.elements.size() == op.args.size()) return std::nullopt;
    GapPattern pattern{std::move(fixed.elements), {}};
    for (const uint32_t gap : fixed.gaps) pattern.gaps.push_back({gap, gap});
    return pattern;
  }
  if (op.kind != OpKind::Union || op.args.size() < 2) return std::nullopt;

  std::optional<FixedPattern> first;
  std::vector<algebra::Gap> range;
  std::set<std::vector<uint32_t>> lengths;
  for (const QueryNode& arg : op.args) {
    const auto* sequence = std::get_if<dsl::Op>(&arg.value);
    if (!sequence || sequence->kind != OpKind::SequenceImm || sequence->args.size() < 2) {
      return std::nullopt;
    }
    FixedPattern fixed = read_sequence(sequence->args);
    if (!first) {
      for (const uint32_t gap : fixed.gaps) range.push_back({gap, gap});
    } else if (!same_elements(*first, fixed)) {
      return std::nullopt;
    }
    // Equal elements imply equally many gaps, so the index is valid for both lists.
    for (size_t i = 0; i < range.size(); ++i) {
      range[i] = {std::min(range[i].least, fixed.gaps[i]), std::max(range[i].most, fixed.gaps[i])};
    }
    lengths.insert(fixed.gaps);
    if (!first) first = std::move(fixed);
  }

  // Every combination of lengths must be there.
  uint64_t combinations = 1;
  // The set counts repeated branches once. Lengths 1, 2 and 3 fill the range 1 to 3. Branches with
  // the gaps (0, 1) and (1, 0) span four combinations but supply two, so a pattern would match too
  // much. Stopping early also keeps the product small.
  for (const auto& [least, most] : range) {
    combinations *= most - least + 1;
    if (combinations > lengths.size()) return std::nullopt;
  }
  if (std::any_of(first->elements.begin(), first->elements.end(),
                  [](const QueryNode* element) { return has_captures(*element); })) {
    return std::nullopt;
  }
  return GapPattern{std::move(first->elements), std::move(range)};
}

}  // namespace korvel::planner
