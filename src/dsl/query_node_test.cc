/*
 * Pins down which query trees are legal, how they are encoded and identified, and how they print.
 * Small builders make the trees, and sample() supplies one rich tree for the validation,
 * round-trip and printing tests. The tests of faults are tables that pair an input with its exact
 * message, where an empty message means that the input is accepted. Limits are probed on both
 * sides of the boundary, so a change to a limit or to an error text shows up here.
 */
#include "dsl/query_node.h"

#include <functional>

#include <gtest/gtest.h>

#include "base/hash.h"
#include "base/hex.h"

namespace korvel::dsl {
namespace {

using canonical::CanonicalValue;
using canonical::MapEntry;
using Map = CanonicalValue::Map;
using Array = CanonicalValue::Array;

// The braces build, from the outside in, the node, its constraint, the list of predicates and the
// one predicate.
QueryNode word(std::string text) {
  return {TokenConstraint{{{"word", AttrOp::Equals, Literal{std::move(text)}}}}};
}

// The window is fixed at 0; a test that needs another range builds the Op itself, as sample()
// does.
QueryNode op(OpKind kind, std::vector<QueryNode> args, uint32_t k = 0) {
  return {Op{kind, 0, k, std::move(args)}};
}

// Makes `count` equal arguments, for cases where only their number matters. Zero is allowed and
// gives an operator without arguments.
QueryNode any_args(OpKind kind, size_t count) {
  return op(kind, std::vector<QueryNode>(count, {Any{}}));
}

QueryNode cut(std::string name) { return {Cut{{std::move(name)}}}; }

// Puts `count` layers around `node`, the last one outermost. When each layer adds one level, a
// leaf ends up at depth count + 1.
QueryNode nested(size_t count, QueryNode node, const std::function<QueryNode(QueryNode)>& wrap) {
  for (size_t i = 0; i < count; ++i) node = wrap(std::move(node));
  return node;
}
QueryNode scope(QueryNode child) { return {Scope{ScopeKind::Within, {"s"}, std::move(child)}}; }

// One of everything that a tree can hold.
QueryNode sample() {
  // The quote inside the word makes the debug text escape something, and the second predicate
  // differs from the first in operator, pattern type and flag.
  const QueryNode token{TokenConstraint{{{"word", AttrOp::Equals, Literal{"pu\"mp"}},
                                         {"pos", AttrOp::NotEquals, Regex{"N.*", true}}}}};
  // All eight node types occur, as do the three kinds of clause and of range bound. The range is
  // negative and k is not zero, so losing a sign or falling back to a default would break the
  // round trip.
  return {Bool{{
      {Occur::Must, {Op{OpKind::SequenceStruct, -1, 3, {cut("s"), {Var{"a", token}}, {Any{}}}}}},
      {Occur::Should, {Scope{ScopeKind::Containing, {"sec"}, word("x")}}},
      {Occur::MustNot, {RangeFilter{"price", Inclusive{"10"}, Exclusive{"20"}}}},
      {Occur::Should, {RangeFilter{"year", Unbounded{}, Unbounded{}}}},
  }}};
}

TEST(QueryNodeTest, OperatorNamesReadBack) {
  // Runs over the numbers instead of a list of names, so a new operator is covered as soon as
  // OP_KIND_COUNT includes it.
  for (int kind = 0; kind < OP_KIND_COUNT; ++kind) {
    EXPECT_EQ(parse_op_kind(op_kind_name(OpKind(kind))), OpKind(kind));
  }
  EXPECT_EQ(op_kind_name(OpKind::SequenceImm), "sequence_imm");
  // Only the lower-case spelling is read; the form that debug_text() prints is not accepted.
  EXPECT_EQ(parse_op_kind("Union"), std::nullopt);
}

TEST(QueryNodeTest, ValidateReportsTheFirstFault) {
  const std::string cardinality = "(raise the setting `limits.max_operator_cardinality`)";
  // Exactly at the limit. All 64 captures share one name, which shows that nodes are counted and
  // not names; the case that wraps this tree in one more Var reaches 65.
  const QueryNode captures = op(OpKind::Union, std::vector<QueryNode>(64, {Var{"a", {{Any{}}}}}));
  // The depth cases work out as 63 scopes + 1 token = 64, which passes, and 64 + 1 = 65, which
  // fails. The InRange case has one argument and k = 257, so there it is k that breaks the bound.
  // An empty Bool is legal, while an empty Intersect is not.
  const std::pair<QueryNode, std::string> cases[] = {
      {sample(), ""},
      {nested(63, word("x"), scope), ""},
      {nested(64, word("x"), scope),
       "query AST depth exceeded: 65 > 64 (fixed by the format constant `MAX_AST_DEPTH`; raising "
       "it "
       "requires a feature epoch)"},
      {any_args(OpKind::Union, 256), ""},
      {any_args(OpKind::Union, 257), "operator cardinality exceeded: 257 > 256 " + cardinality},
      {op(OpKind::InRange, {word("x")}, 257),
       "operator cardinality exceeded: 257 > 256 " + cardinality},
      {{Bool{std::vector<BoolClause>(257)}},
       "operator cardinality exceeded: 257 > 256 " + cardinality},
      {{Bool{}}, ""},
      {captures, ""},
      {{Var{"b", captures}},
       "query captures exceeded: 65 > 64 (raise the setting `limits.max_query_captures`)"},
      {any_args(OpKind::Intersect, 0),
       "operator intersect: illegal arity 0 (expects at least one argument)"},
      {any_args(OpKind::Diff, 3), "operator diff: illegal arity 3 (expects exactly two arguments)"},
      {any_args(OpKind::Succ, 2), "operator succ: illegal arity 2 (expects exactly one argument)"},
      {any_args(OpKind::Between, 3), ""},
      {any_args(OpKind::Between, 4),
       "operator between: illegal arity 4 (expects two or three arguments)"},
      {op(OpKind::ChainStruct, {cut("s")}),
       "operator chain_struct: illegal arity 1 (expects a cut plus at least one argument)"},
      {op(OpKind::WithinStruct, {word("x"), word("y")}),
       "operator within_struct is a _struct variant: argument 0 must be a cut, found token"},
      {op(OpKind::WithinStruct, {cut("s"), cut("p")}),
       "cut 'p' is only legal as argument 0 of a _struct operator"},
      {scope({Var{"a", cut("p")}}), "cut 'p' is only legal as argument 0 of a _struct operator"},
      // Limits are checked before arity, whatever the order in the tree.
      {op(OpKind::Union, {any_args(OpKind::Diff, 1), any_args(OpKind::Union, 300)}),
       "operator cardinality exceeded: 300 > 256 " + cardinality},
  };
  // The whole text is compared, so a tree refused for the wrong reason fails as well.
  for (const auto& [node, message] : cases) {
    const auto valid = node.validate();
    EXPECT_EQ(valid ? "" : valid.error().message(), message);
  }
  // validate() stops such a tree at the cardinality limit, so this message can only be seen by
  // calling check_arity() directly.
  EXPECT_EQ(any_args(OpKind::Union, 257).check_arity().error().message(),
            "operator union: illegal arity 257 (exceeds the 256-argument cap)");
}

TEST(QueryNodeTest, CanonicalFormReadsBack) {
  // First the form is read back as it stands in memory, which tests the two conversions without
  // the byte encoding.
  const CanonicalValue form = sample().to_canonical();
  EXPECT_EQ(QueryNode::from_canonical(form).value(), sample());

  // Then it goes through bytes, so a value that changed its type or place in encoding would show
  // up as a different tree or a failed decode.
  const std::string bytes = canonical::encode(form).value();
  EXPECT_EQ(QueryNode::from_canonical(canonical::decode(bytes).value()).value(), sample());
}

TEST(QueryNodeTest, DigestCoversTheCanonicalForm) {
  // Spelled out byte by byte and not taken from encode(), so that a change of the format fails
  // here even if encoder and decoder still agree with each other. Such a change would give
  // existing queries new digests.
  const std::string preimage = *base::parse_hex(
      "5243414e01"
      "00000010"
      "6b6f7276656c2e71756572792e617374"
      "00000001"
      "0800000001"
      "05000000046e6f6465"
      "0500000003616e79");
  EXPECT_EQ(QueryNode{Any{}}.digest().value(), base::blake3(preimage));

  // The form of an operator nests two levels deeper a level: a valid tree can be too deep for it.
  const auto wrap = [](QueryNode node) { return op(OpKind::Union, {std::move(node)}); };
  // The last depth that still fits. One more layer adds two levels to the form, which takes it
  // past 128, while the tree itself is only 63 levels deep and within its own limit of 64.
  EXPECT_TRUE(nested(61, word("x"), wrap).digest());
  // Shows that the tree is legal, so the error below can only come from the depth of its canonical
  // form.
  ASSERT_TRUE(nested(62, word("x"), wrap).validate());
  EXPECT_EQ(nested(62, word("x"), wrap).digest().error().message(),
            "nesting exceeds MAX_DEPTH (128)");
}

TEST(QueryNodeTest, DecoderRefusesWhatIsNoQuery) {
  // Carries a field that an "any" node does not have; the table expects it to be accepted, so the
  // decoder passes over names it does not ask for.
  const CanonicalValue any{Map{{"node", {"any"}}, {"name", {"ignored"}}}};
  // Everything but the range and k is valid, so a fault can only come from the argument under
  // test. The same holds for the helpers below.
  const auto op_form = [](CanonicalValue range, CanonicalValue k) {
    return CanonicalValue{Map{{"node", {"op"}},
                              {"kind", {"union"}},
                              {"range", std::move(range)},
                              {"k", std::move(k)},
                              {"args", {Array{{Map{{"node", {"any"}}}}}}}}};
  };
  // Takes the whole predicate list, so that it can also be left empty, which the decoder must
  // refuse.
  const auto token_form = [](Array attrs) {
    return CanonicalValue{Map{{"node", {"token"}}, {"attrs", {std::move(attrs)}}}};
  };
  // The upper bound stays "unbounded", which is accepted, so the messages are about the lower one.
  const auto range_form = [](CanonicalValue lower) {
    return CanonicalValue{Map{{"node", {"range"}},
                              {"field", {"f"}},
                              {"lower", std::move(lower)},
                              {"upper", {"unbounded"}}}};
  };
  // Starts from a token and wraps it `count` times, so the tree it describes is count + 1 levels
  // deep. The maps are built by hand, so no QueryNode of that depth is needed.
  const auto scope_forms = [](int count) {
    CanonicalValue value = word("x").to_canonical();
    for (int i = 0; i < count; ++i) {
      Map outer{{"node", {"scope"}}, {"relation", {"within"}}, {"structure", {"s"}}};
      // Appended separately so that the value can be moved in; elements of an initializer list are
      // const and would be copied, the whole nested form again in every round.
      outer.push_back({"child", std::move(value)});
      value = {std::move(outer)};
    }
    return value;
  };
  // Unsigned on purpose. It is right for k but wrong for the range, which must be a signed integer
  // even when the number would fit both.
  const CanonicalValue zero{uint64_t{0}};
  // The overflow cases are one past the largest value: 2147483647 + 1 for the signed 32-bit range
  // and 4294967295 + 1 for the unsigned k. The last two show two separate depth checks: 64 scopes
  // make 65 levels, which still decode and then fail validation, while 65 scopes make 66 levels
  // and are refused during decoding.
  const std::pair<CanonicalValue, std::string_view> cases[] = {
      {any, ""},
      {op_form({int64_t{-1}}, zero), ""},
      {op_form(zero, zero), "canonical query decode: op.range is not an i64"},
      {op_form({int64_t{2147483648}}, zero),
       "canonical query decode: op range 2147483648 overflows i32"},
      {op_form({int64_t{0}}, {int64_t{0}}), "canonical query decode: op.k is not a u64"},
      {op_form({int64_t{0}}, {uint64_t{4294967296}}),
       "canonical query decode: op k 4294967296 overflows u32"},
      {{true}, "canonical query decode: expected a map node"},
      {{Map{}}, "canonical query decode: missing field node"},
      {{Map{{"node", {canonical::WordWithByte{}}}}},
       "canonical query decode: field node is not a string"},
      {{Map{{"node", {"all"}}}}, "canonical query decode: unknown node tag all"},
      {token_form({}), "canonical query decode: token with no predicates"},
      {token_form({{Map{{"attr", {"word"}}, {"op", {"EQ"}}}}}),
       "canonical query decode: unknown match op EQ"},
      {range_form({Map{{"incl", {"5"}}}}), ""},
      {range_form({Map{{"incl", {uint64_t{5}}}}}), "canonical query decode: malformed bound map"},
      {range_form({Map{{"incl", {"5"}}, {"excl", {"7"}}}}),
       "canonical query decode: malformed bound map"},
      {range_form({"open"}), "canonical query decode: malformed bound"},
      {scope_forms(64),
       "query AST depth exceeded: 65 > 64 (fixed by the format constant `MAX_AST_DEPTH`; raising "
       "it "
       "requires a feature epoch)"},
      {scope_forms(65), "canonical query decode: nesting exceeds 64"},
  };
  for (const auto& [form, message] : cases) {
    // Messages that start with "canonical query decode" come from decoding itself; the others are
    // passed on from validate().
    const auto node = QueryNode::from_canonical(form);
    EXPECT_EQ(node ? "" : node.error().message(), message);
  }
}

TEST(QueryNodeTest, DebugTextShowsEveryField) {
  EXPECT_EQ(QueryNode{Any{}}.debug_text(), "Any");
  // A union without arguments is not a legal query, yet it prints, since debug_text() does not
  // validate. It also pins the short "[]" for an empty list.
  EXPECT_EQ(any_args(OpKind::Union, 0).debug_text(),
            "Op {\n    kind: Union,\n    range: 0,\n    k: 0,\n    args: [],\n}");
  // A raw string, so the backslash in the quoted word is part of the expected output. The text
  // ends with the first of the two closing parentheses, with no line break after it. Token, Scope
  // and Range show two names, one for the node and one for the struct inside, while Op and Var
  // show only one.
  EXPECT_EQ(sample().debug_text(), R"(Bool(
    [
        BoolClause {
            occur: Must,
            query: Op {
                kind: SequenceStruct,
                range: -1,
                k: 3,
                args: [
                    Cut(
                        StructRef {
                            name: "s",
                        },
                    ),
                    Var {
                        name: "a",
                        child: Token(
                            TokenConstraint {
                                attrs: [
                                    AttrPredicate {
                                        attr: "word",
                                        op: Equals,
                                        value: Literal(
                                            "pu\"mp",
                                        ),
                                    },
                                    AttrPredicate {
                                        attr: "pos",
                                        op: NotEquals,
                                        value: Regex {
                                            source: "N.*",
                                            case_insensitive: true,
                                        },
                                    },
                                ],
                            },
                        ),
                    },
                    Any,
                ],
            },
        },
        BoolClause {
            occur: Should,
            query: Scope(
                Scope {
                    kind: Containing,
                    structure: StructRef {
                        name: "sec",
                    },
                    child: Token(
                        TokenConstraint {
                            attrs: [
                                AttrPredicate {
                                    attr: "word",
                                    op: Equals,
                                    value: Literal(
                                        "x",
                                    ),
                                },
                            ],
                        },
                    ),
                },
            ),
        },
        BoolClause {
            occur: MustNot,
            query: Range(
                RangeFilter {
                    field: "price",
                    lower: Inclusive(
                        "10",
                    ),
                    upper: Exclusive(
                        "20",
                    ),
                },
            ),
        },
        BoolClause {
            occur: Should,
            query: Range(
                RangeFilter {
                    field: "year",
                    lower: Unbounded,
                    upper: Unbounded,
                },
            ),
        },
    ],
))");
}

}  // namespace
}  // namespace korvel::dsl
