// The body of a CQP query is a sequence of elements, each with an optional quantifier. Fixed counts
// repeat an element. Variable counts are allowed on [] only and describe gaps: gaps that may be
// empty widen the sequence into a window, others expand it into a union with one alternative for
// every combination of gap lengths.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <vector>

#include "base/request_budget.h"
#include "dsl/parse_error.h"
#include "dsl/parsed_node.h"

namespace korvel::dsl::cqp {

// The most alternatives that gaps may expand to.
inline constexpr uint64_t ALTERNATIVE_CAP = 32;

// `min` is at most `max`. {1,1} stands for no quantifier.
struct Quantifier {
  uint32_t min = 1;
  uint32_t max = 1;

  bool is_fixed() const { return min == max; }
};

struct ParsedElement {
  ParsedNode node;
  Span span;
  Quantifier quantifier;
};

// Takes the elements in written order. What it keeps of them is bounded, however many there are.
class SequenceBuilder {
 public:
  // The budget pays for copies of repeated elements. Once it is over, the tree lacks some.
  explicit SequenceBuilder(base::RequestBudget& budget) : budget_(budget) {}

  void add(ParsedElement element);

  // The fewest nodes that the elements so far will take up.
  uint64_t nodes() const { return fixed_.nodes - 1; }

  // The sequence as one node, for a query that has `outside` nodes already.
  std::expected<ParsedNode, ParseError> build_sequence(uint64_t outside) &&;

 private:
  // An element to be repeated, or a gap if its quantifier is variable.
  struct Item {
    ParsedNode node;
    Quantifier quantifier;
  };
  struct QuantifierPlace {
    Quantifier quantifier;
    Span span;
  };

  void add_gap(const QuantifierPlace& gap);
  ParsedNode build_operator(OpKind kind, int32_t range, uint64_t outside);
  ParsedNode build_alternatives(uint64_t outside) const;
  ParsedNode measure_alternative(const std::vector<uint32_t>& counts) const;
  QueryNode build_alternative(const std::vector<uint32_t>& counts) const;
  bool next_counts(std::vector<uint32_t>& counts) const;
  bool pay_for_copies(uint64_t nodes) const;

  base::RequestBudget& budget_;
  std::vector<Item> items_;  // none once a result could not be built anyway
  ParsedNode fixed_;         // measures of an operator over everything but the gaps
  std::optional<QuantifierPlace> first_misplaced_;  // a variable quantifier on anything but []
  std::optional<QuantifierPlace> first_gap_;
  uint64_t gap_min_sum_ = 0;
  uint64_t gap_max_sum_ = 0;
  uint64_t alternatives_ = 1;  // at most ALTERNATIVE_CAP + 1
};

}  // namespace korvel::dsl::cqp
