/*
 * Turns quantified elements into a single node. add() measures the elements and stores them while
 * a result could still be built; build_sequence() comes last, consumes the builder and picks the
 * form: a bare element, an immediate sequence, a window if the gaps may all be empty, or a union
 * over gap lengths. Sizes are computed before anything is copied. A tree over the limits comes
 * back with its measures but without arguments, so the caller has to look at the measures.
 */
#include "dsl/cqp_sequence.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace korvel::dsl::cqp {

void SequenceBuilder::add(ParsedElement element) {
  const Quantifier quantifier = element.quantifier;
  // An element repeated {0} times leaves no trace, not even in the measures.
  if (quantifier.max == 0) return;

  if (quantifier.is_fixed()) {
    fixed_.measure_child(element.node, quantifier.min);
  } else if (std::holds_alternative<Any>(element.node.node.value)) {
    add_gap({quantifier, element.span});
  } else {
    if (!first_misplaced_) first_misplaced_ = {quantifier, element.span};
    return;
  }

  // fixed_ goes on counting after the items are gone, so the refusal can name the full number of
  // arguments.
  if (fixed_.args > OP_ARGS_MAX) {
    items_ = {};
  } else if (quantifier.is_fixed() || alternatives_ <= ALTERNATIVE_CAP) {
    // A gap at least doubles the alternatives, so at most five are stored (2^5 = 32). Those left
    // out are not missed: a window needs just their sums, and a union over the cap is refused.
    items_.push_back({std::move(element.node), quantifier});
  }
}

void SequenceBuilder::add_gap(const QuantifierPlace& gap) {
  if (!first_gap_) first_gap_ = gap;
  const auto [min, max] = gap.quantifier;
  gap_min_sum_ += min;
  gap_max_sum_ += max;
  // {1,3} and {0,1} give 3 * 2 = 6. The clamp keeps the product within 64 bits, and once over the
  // cap it stays over it.
  alternatives_ = std::min(alternatives_ * (uint64_t{max} - min + 1), ALTERNATIVE_CAP + 1);
}

std::expected<ParsedNode, ParseError> SequenceBuilder::build_sequence(uint64_t outside) && {
  const auto refuse = [](std::string_view reason, Quantifier quantifier, Span span) {
    return std::unexpected(
        ParseError::quantifier_not_expressible(reason, quantifier.min, quantifier.max, span));
  };
  if (first_misplaced_) {
    return refuse("a variable quantifier is only supported on '[]'", first_misplaced_->quantifier,
                  first_misplaced_->span);
  }
  // One gap with a non-zero minimum makes all gaps expand, including those that may be empty.
  if (gap_min_sum_ > 0) {
    if (alternatives_ > ALTERNATIVE_CAP) {
      return refuse("expanding a non-zero-minimum quantifier exceeds the alternative cap",
                    first_gap_->quantifier, first_gap_->span);
    }
    return build_alternatives(outside);
  }
  if (first_gap_ && fixed_.args == 0) {
    return refuse("a gap needs at least one neighbouring token constraint", first_gap_->quantifier,
                  first_gap_->span);
  }
  // What is left of the gaps is the width of the window.
  std::erase_if(items_, [](const Item& item) { return !item.quantifier.is_fixed(); });
  // Gaps around a lone element add nothing: "a" []{0,3} is just "a".
  if (fixed_.args == 1) return std::move(items_.front().node);
  if (!first_gap_) return build_operator(OpKind::SequenceImm, 0, outside);
  // At least two arguments are left here. "a" []{0,3} "b" gives 2 + 3 - 1 = 4.
  const uint64_t range =
      std::min<uint64_t>(fixed_.args + gap_max_sum_ - 1, std::numeric_limits<int32_t>::max());
  return build_operator(OpKind::Sequence, static_cast<int32_t>(range), outside);
}

ParsedNode SequenceBuilder::build_operator(OpKind kind, int32_t range, uint64_t outside) {
  ParsedNode result = std::move(fixed_);
  Op op{kind, range, 0, {}};
  const auto count_copies = [&] {
    uint64_t nodes = 0;
    for (const Item& item : items_) nodes += item.node.nodes * (item.quantifier.min - 1);
    return nodes;
  };
  // fits() goes first, so copies are counted only for a tree within the limits, and the budget is
  // charged before the first copy is made.
  if (result.fits(outside) && pay_for_copies(count_copies())) {
    op.args.reserve(result.args);
    for (Item& item : items_) {
      // The copies come before the move, which takes the node out of the item.
      for (uint32_t i = 1; i < item.quantifier.min; ++i) op.args.push_back(item.node.node);
      op.args.push_back(std::move(item.node.node));
    }
  }
  result.node = {std::move(op)};
  return result;
}

ParsedNode SequenceBuilder::build_alternatives(uint64_t outside) const {
  ParsedNode result{.node = {Op{OpKind::Union, 0, 0, {}}}};
  if (fixed_.args > OP_ARGS_MAX) {
    // Every alternative is too long, and the first one is what the query is refused for.
    ParsedNode first = fixed_;
    // The items are gone by now, but the shortest gaps add gap_min_sum_ tokens: 300 words and
    // []{1,2} measure 301.
    first.measure_child(ParsedNode{}, gap_min_sum_);
    result.measure_child(first);
    return result;
  }

  std::vector<uint32_t> shortest;
  shortest.reserve(items_.size());
  for (const Item& item : items_) shortest.push_back(item.quantifier.min);

  std::vector<uint32_t> counts = shortest;
  // A dry run over the same combinations as the building loop below, at most 32 of them.
  do {
    result.measure_child(measure_alternative(counts));
  } while (next_counts(counts));
  if (!result.fits(outside) || !pay_for_copies(result.nodes)) return result;

  std::vector<QueryNode>& args = std::get<Op>(result.node.value).args;
  args.reserve(result.args);
  counts = shortest;
  do {
    args.push_back(build_alternative(counts));
  } while (next_counts(counts));
  return result;
}

ParsedNode SequenceBuilder::measure_alternative(const std::vector<uint32_t>& counts) const {
  ParsedNode sequence;
  for (size_t i = 0; i < items_.size(); ++i) sequence.measure_child(items_[i].node, counts[i]);
  // A single [] needs no operator around it. It is the only node that can stand alone here.
  return sequence.args == 1 ? ParsedNode{} : sequence;
}

QueryNode SequenceBuilder::build_alternative(const std::vector<uint32_t>& counts) const {
  Op sequence{OpKind::SequenceImm, 0, 0, {}};
  for (size_t i = 0; i < items_.size(); ++i) {
    sequence.args.insert(sequence.args.end(), counts[i], items_[i].node.node);
  }
  // Has to agree with measure_alternative(), which counts a lone [] without an operator.
  if (sequence.args.size() == 1) return std::move(sequence.args.front());
  return {std::move(sequence)};
}

bool SequenceBuilder::pay_for_copies(uint64_t nodes) const {
  // Most of it for the canonical form, which is there while the digest is taken.
  constexpr uint64_t NODE_BYTES = 1024;
  // Without copies the budget is not asked, so a plain sequence is built even when the budget is
  // used up.
  return nodes == 0 || budget_.charge(nodes * NODE_BYTES);
}

// The gaps turn like an odometer whose last wheel is the fastest.
bool SequenceBuilder::next_counts(std::vector<uint32_t>& counts) const {
  // {1,2} and {0,1} run through (1,0), (1,1), (2,0), (2,1). A fixed item has equal bounds and
  // passes the turn on to its left.
  for (size_t i = items_.size(); i-- > 0;) {
    const auto [min, max] = items_[i].quantifier;
    if (counts[i] < max) {
      ++counts[i];
      return true;
    }
    counts[i] = min;
  }
  return false;
}

}  // namespace korvel::dsl::cqp
