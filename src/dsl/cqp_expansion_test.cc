// Repetitions and gaps, checked against an expansion that copies everything first and validates
// then.
#include <random>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "dsl/cqp_parser.h"
#include "dsl/cqp_sequence.h"
#include "dsl/parsed_node.h"

namespace korvel::dsl::cqp {
namespace {

// Larger trees are not worth the time: they are refused for their size.
constexpr uint64_t PLAIN_NODES_MAX = 150'000;

// Random queries, expanded as plainly as possible: everything is copied, then validated.
class PlainExpansion {
 public:
  explicit PlainExpansion(uint32_t seed) : random_(seed) {}

  // The text given to the parser and the tree expected from it.
  struct Query {
    std::string text;
    QueryNode node;
  };

  // Builds text and tree side by side from one or two random elements and a closing "w". Each
  // level puts its elements in parentheses, so that a label or quantifier applies to the whole
  // nested query.
  Query query(int depth) {
    Query result;
    std::vector<Element> elements;
    for (int count = 1 + pick(2); count > 0; --count) {
      Query element = depth > 0 && pick(3) > 0 ? query(depth - 1) : Query{"[]", {Any{}}};
      if (depth > 0) element.text = "(" + element.text + ")";
      // The label wraps the node before the quantifier is chosen, so a repetition copies the label
      // too.
      if (pick(8) == 0) element = {"v:" + element.text, {Var{"v", element.node}}};
      Quantifier quantifier;
      if (pick(2) == 0) {
        constexpr uint32_t COUNTS[] = {0, 1, 2, 3, 15, 60, 120, 250};
        quantifier.min = quantifier.max = COUNTS[pick(std::size(COUNTS))];
        // Only a bare wildcard may get a maximum above its minimum; a labelled one is a Var by now
        // and keeps an exact count.
        if (std::holds_alternative<Any>(element.node.value)) quantifier.max += pick(3);
        element.text += fmt::format("{{{},{}}}", quantifier.min, quantifier.max);
      }
      result.text += element.text;
      elements.push_back({std::move(element.node), quantifier.min, quantifier.max});
    }
    result.text += "\"w\"";
    elements.push_back({parse("\"w\"").value(), 1, 1});
    result.node = sequence(elements);
    // One query in 40 gets 60 scopes. Three nested levels of them make 180, enough to reach the
    // refusal for depth.
    for (int scopes = pick(40) == 0 ? 60 : pick(2); scopes > 0; --scopes) {
      result.text += " within s";
      auto* op = std::get_if<Op>(&result.node.value);
      // The first scope on a sequence with a window becomes a cut in front of its arguments. The
      // kind has then changed, so further scopes wrap the node instead.
      if (op != nullptr && op->kind == OpKind::Sequence) {
        op->kind = OpKind::SequenceStruct;
        op->args.insert(op->args.begin(), {Cut{{"s"}}});
      } else {
        result.node = {Scope{ScopeKind::Within, {"s"}, std::move(result.node)}};
      }
    }
    return result;
  }

  // Copies made so far, one node each at least.
  uint64_t copies() const { return copies_; }

 private:
  struct Element {
    QueryNode node;
    uint32_t min, max;
  };

  // A plain remainder instead of a standard distribution, whose results differ between libraries,
  // keeps the queries of a seed the same everywhere.
  int pick(int bound) { return static_cast<int>(random_() % static_cast<uint32_t>(bound)); }

  QueryNode sequence(const std::vector<Element>& elements) {
    // Ends as the sum of the maxima less one, the largest distance from first to last position.
    // For [] []{0,2} "w" that is 1 + 2 + 1 - 1 = 3.
    int32_t window = -1;
    bool has_gap = false;
    bool is_window = true;
    for (const auto& [node, min, max] : elements) {
      window += static_cast<int32_t>(max);
      has_gap |= min < max;
      // A gap that may be empty fits into a window. One with a minimum above zero does not, and
      // then every combination of counts is spelled out.
      is_window &= min == max || min == 0;
    }
    if (has_gap && !is_window) {
      Op alternatives{OpKind::Union, 0, 0, {}};
      expand(elements, 0, {}, alternatives.args);
      return {std::move(alternatives)};
    }
    Op op{has_gap ? OpKind::Sequence : OpKind::SequenceImm, has_gap ? window : 0, 0, {}};
    for (const auto& [node, min, max] : elements) {
      // Gaps add no argument here, since the window already makes room for them.
      if (min == max) append(op.args, node, min);
    }
    return op.args.size() == 1 ? op.args[0] : QueryNode{std::move(op)};
  }

  // Goes through the counts from low to high, earlier elements first; the order matters because
  // the trees are compared as they stand. []{1,3} "w" gives three alternatives, with one, two and
  // three wildcards.
  void expand(const std::vector<Element>& elements, size_t next, std::vector<QueryNode> prefix,
              std::vector<QueryNode>& alternatives) {
    if (next == elements.size()) {
      alternatives.push_back({Op{OpKind::SequenceImm, 0, 0, std::move(prefix)}});
      return;
    }
    const auto& [node, min, max] = elements[next];
    for (uint32_t count = min; count <= max; ++count) {
      std::vector<QueryNode> longer = prefix;
      append(longer, node, count);
      expand(elements, next + 1, std::move(longer), alternatives);
    }
  }

  void append(std::vector<QueryNode>& args, const QueryNode& node, uint32_t count) {
    if (copies_ > PLAIN_NODES_MAX) return;
    // Counted before copying, so a large repetition is never built. The tree is incomplete from
    // then on, and the test has to skip it.
    copies_ += count * size(node);
    if (copies_ <= PLAIN_NODES_MAX) args.insert(args.end(), count, node);
  }

 public:
  static uint64_t size(const QueryNode& node) {
    uint64_t nodes = 1;
    if (const auto* op = std::get_if<Op>(&node.value)) {
      for (const QueryNode& arg : op->args) nodes += size(arg);
    } else if (const auto* var = std::get_if<Var>(&node.value)) {
      nodes += size(*var->child);
    } else if (const auto* scope = std::get_if<Scope>(&node.value)) {
      nodes += size(*scope->child);
    }
    return nodes;
  }

 private:
  std::mt19937 random_;
  uint64_t copies_ = 0;
};

TEST(CqpExpansionTest, AgreesWithPlainExpansion) {
  int valid = 0;
  for (uint32_t seed = 0; seed < 400; ++seed) {
    PlainExpansion expansion(seed);
    const auto [text, node] = expansion.query(3);
    if (expansion.copies() > PLAIN_NODES_MAX) continue;

    uint64_t captures = 0;
    const auto limits = node.check_limits(256, 1, captures);
    const uint64_t size = PlainExpansion::size(node);
    std::string expected;
    // The order of these checks decides which refusal is expected when a query breaks several
    // limits. A digest that fails after all others pass stands for excessive nesting.
    if (!limits) {
      expected = limits.error().message();
    } else if (size > QUERY_NODES_MAX) {
      expected = base::LimitExceeded{base::LimitKind::OperatorCardinality, size, QUERY_NODES_MAX}
                     .message();
    } else if (const auto checked = node.validate(); !checked) {
      expected = checked.error().message();
    } else if (!node.digest()) {
      expected = "query nests deeper than the limit of 128";
    }

    const auto parsed = parse(text);
    ASSERT_EQ(parsed ? "" : parsed.error().message(), expected) << "seed " << seed << ": " << text;
    if (!parsed) continue;
    ASSERT_TRUE(*parsed == node) << "seed " << seed << ": " << text;
    ++valid;
  }
  // Guards against a run in which nearly every query is skipped or refused and no trees are
  // compared.
  EXPECT_GT(valid, 50);
}

}  // namespace
}  // namespace korvel::dsl::cqp
