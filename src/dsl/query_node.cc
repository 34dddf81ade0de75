/*
 * Decides whether a query tree is legal, and gives trees their deep copies, comparison and error
 * texts. Validation is two recursive walks: the first checks sizes and depth and counts captures
 * in a counter shared by the whole walk, the second checks what operators demand of their
 * arguments. The order matters, because the second walk has no depth check of its own. Both stop
 * at the first fault and hand it up unchanged as an ArityError.
 */
#include "dsl/query_node.h"

#include <array>
#include <utility>

#include <fmt/format.h>

#include "base/result.h"

namespace korvel::dsl {

namespace {

using Status = std::expected<void, ArityError>;

constexpr uint64_t CAPTURES_MAX = 64;

// The cause may be any alternative of ArityError::cause; the result converts to whichever
// std::expected the caller returns.
template <typename Cause>
std::unexpected<ArityError> fail(Cause cause) {
  return std::unexpected(ArityError{std::move(cause)});
}

// The bound itself is still allowed: 256 against 256 passes, 257 fails.
Status check_bound(base::LimitKind limit, uint64_t observed, uint64_t bound) {
  if (observed > bound) return fail(base::LimitExceeded{limit, observed, bound});
  return {};
}

// Why `op` does not take `count` arguments; empty if it does.
std::string_view arity_fault(OpKind op, uint64_t count) {
  switch (op) {
    // Kinds with a fixed count return here and never reach the general checks below.
    case OpKind::Diff:
      return count == 2 ? "" : "expects exactly two arguments";
    case OpKind::Succ:
    case OpKind::Pred:
      return count == 1 ? "" : "expects exactly one argument";
    case OpKind::Between:
      return count == 2 || count == 3 ? "" : "expects two or three arguments";
    default:
      break;
  }
  // Comes before the check for zero, so a struct operator with no arguments is also told about the
  // cut.
  if (is_struct_kind(op) && count < 2) return "expects a cut plus at least one argument";
  if (count == 0) return "expects at least one argument";
  if (count > OP_ARGS_MAX) return "exceeds the 256-argument cap";
  return "";
}

Status check_op_arity(const Op& op) {
  const std::string_view name = op_kind_name(op.kind);
  const std::string_view fault = arity_fault(op.kind, op.args.size());
  if (!fault.empty()) return fail(ArityError::IllegalArity{op.args.size(), name, fault});

  size_t first = 0;
  if (is_struct_kind(op.kind)) {
    // Argument 0 exists, since arity_fault has already refused a struct operator with fewer than
    // two arguments.
    if (!std::holds_alternative<Cut>(op.args[0].value)) {
      return fail(ArityError::StructFirstNotCut{name, op.args[0].node_name()});
    }
    // The leading cut is skipped because check_arity() refuses every Cut it is called on.
    first = 1;
  }
  for (size_t i = first; i < op.args.size(); ++i) KORVEL_TRY_VOID(op.args[i].check_arity());
  return {};
}

}  // namespace

// The members that create, copy, compare or destroy the child are defined here because QueryNode
// is still incomplete where the header declares ChildNode.
ChildNode::ChildNode(QueryNode node) : node_(std::make_unique<QueryNode>(std::move(node))) {}
ChildNode::ChildNode(const ChildNode& other) : node_(std::make_unique<QueryNode>(*other.node_)) {}
// The copy is finished before the old child is released, so assigning from itself or from a part
// of its own subtree works, and a copy that throws leaves this node as it was.
ChildNode& ChildNode::operator=(const ChildNode& other) { return *this = ChildNode(other); }
ChildNode::~ChildNode() = default;
bool ChildNode::operator==(const ChildNode& other) const { return *node_ == *other.node_; }

// Defaulted here, where the element types of the vectors are complete.
bool Op::operator==(const Op&) const = default;
bool Bool::operator==(const Bool&) const = default;
bool QueryNode::operator==(const QueryNode&) const = default;

std::string ArityError::message() const {
  struct Text {
    std::string operator()(const StructFirstNotCut& e) const {
      return fmt::format("operator {} is a _struct variant: argument 0 must be a cut, found {}",
                         e.op, e.found);
    }
    std::string operator()(const CutOutsideStruct& e) const {
      return fmt::format("cut '{}' is only legal as argument 0 of a _struct operator", e.structure);
    }
    std::string operator()(const base::LimitExceeded& e) const { return e.message(); }
    std::string operator()(const IllegalArity& e) const {
      return fmt::format("operator {}: illegal arity {} ({})", e.op, e.arity, e.reason);
    }
  };
  return std::visit(Text{}, cause);
}

std::string_view QueryNode::node_name() const {
  // Must follow the order of the variant's alternatives; the assertion below catches a wrong count
  // but not a wrong order.
  static constexpr std::array<std::string_view, 8> NAMES = {"token", "any",   "cut",  "op",
                                                            "var",   "scope", "bool", "range"};
  static_assert(NAMES.size() == std::variant_size_v<decltype(value)>);
  return NAMES[value.index()];
}

Status QueryNode::validate() const {
  uint64_t captures = 0;
  KORVEL_TRY_VOID(check_limits(OP_ARGS_MAX, 1, captures));
  // Compared after the walk, so a depth or cardinality fault anywhere in the tree is reported
  // before too many captures.
  KORVEL_TRY_VOID(check_bound(base::LimitKind::QueryCaptures, captures, CAPTURES_MAX));
  return check_arity();
}

Status QueryNode::check_limits(uint64_t bound, uint64_t depth, uint64_t& captures) const {
  using enum base::LimitKind;
  // Checked before descending, which also bounds the recursion: the first node that is too deep
  // ends the walk.
  KORVEL_TRY_VOID(check_bound(AstDepth, depth, base::MAX_AST_DEPTH));
  if (const auto* op = std::get_if<Op>(&value)) {
    KORVEL_TRY_VOID(check_bound(OperatorCardinality, op->args.size(), bound));
    // The count parameter shares the bound of the argument list, so k = 257 fails even with a
    // single argument.
    KORVEL_TRY_VOID(check_bound(OperatorCardinality, op->k, bound));
    for (const QueryNode& arg : op->args) {
      KORVEL_TRY_VOID(arg.check_limits(bound, depth + 1, captures));
    }
  } else if (const auto* var = std::get_if<Var>(&value)) {
    // Counts nodes, not distinct names: two captures named "a" count as two.
    ++captures;
    return var->child->check_limits(bound, depth + 1, captures);
  } else if (const auto* scope = std::get_if<Scope>(&value)) {
    return scope->child->check_limits(bound, depth + 1, captures);
  } else if (const auto* boolean = std::get_if<Bool>(&value)) {
    KORVEL_TRY_VOID(check_bound(OperatorCardinality, boolean->clauses.size(), bound));
    for (const BoolClause& clause : boolean->clauses) {
      KORVEL_TRY_VOID(clause.query.check_limits(bound, depth + 1, captures));
    }
  }
  return {};
}

Status QueryNode::check_arity() const {
  if (const auto* op = std::get_if<Op>(&value)) return check_op_arity(*op);
  if (const auto* var = std::get_if<Var>(&value)) return var->child->check_arity();
  if (const auto* scope = std::get_if<Scope>(&value)) return scope->child->check_arity();
  // A cut in its legal place is never visited, so one that gets here is misplaced.
  if (const auto* cut = std::get_if<Cut>(&value)) {
    return fail(ArityError::CutOutsideStruct{cut->structure.name});
  }
  if (const auto* boolean = std::get_if<Bool>(&value)) {
    for (const BoolClause& clause : boolean->clauses) KORVEL_TRY_VOID(clause.query.check_arity());
  }
  return {};
}

}  // namespace korvel::dsl
