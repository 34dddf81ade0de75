// The canonical form of query trees, and back. Every key and name written here is part of every
// query's digest.
#include <limits>
#include <utility>

#include <fmt/format.h>

#include "base/result.h"
#include "dsl/query_node.h"

namespace korvel::dsl {

namespace {

using canonical::CanonicalValue;

constexpr std::string_view DIGEST_DOMAIN = "korvel.query.ast";
constexpr uint32_t DIGEST_VERSION = 1;

// Copies the text, so the form does not depend on the node it was made from.
CanonicalValue text(std::string_view value) { return {std::string(value)}; }

// Ends the recursion once the arguments are used up.
void add_entries(CanonicalValue::Map&) {}
template <typename... Rest>
void add_entries(CanonicalValue::Map& map, std::string_view key, CanonicalValue&& value,
                 Rest&&... rest) {
  // Entries stay in the order of the arguments, and nothing here sorts them. The callers write
  // their keys in ascending order, such as args, k, kind, node, range; a new key should go to its
  // sorted place. An odd number of arguments does not compile.
  map.push_back({std::string(key), std::move(value)});
  add_entries(map, std::forward<Rest>(rest)...);
}

// A map from keys and values in turn. An initializer list would copy every subtree once a level.
template <typename... Entries>
CanonicalValue map_of(Entries&&... entries) {
  CanonicalValue::Map map;
  // Two arguments, a key and a value, make one entry.
  map.reserve(sizeof...(entries) / 2);
  add_entries(map, std::forward<Entries>(entries)...);
  return {std::move(map)};
}

// A literal has no "ci" entry, as the flag exists for regular expressions alone.
CanonicalValue encode_pattern(const Pattern& pattern) {
  if (const auto* regex = std::get_if<Regex>(&pattern)) {
    return map_of("ci", CanonicalValue{regex->case_insensitive}, "kind", text("regex"), "source",
                  text(regex->source));
  }
  return map_of("kind", text("literal"), "source", text(std::get<Literal>(pattern).source));
}

CanonicalValue encode_predicate(const AttrPredicate& predicate) {
  return map_of("attr", text(predicate.attr), "op",
                text(predicate.op == AttrOp::Equals ? "eq" : "ne"), "value",
                encode_pattern(predicate.value));
}

// The clause gets a map of its own around the query, so a bool adds three levels to the form for
// one level of the tree.
CanonicalValue encode_clause(const BoolClause& clause) {
  const std::string_view occur = clause.occur == Occur::Must     ? "must"
                                 : clause.occur == Occur::Should ? "should"
                                                                 : "must_not";
  return map_of("occur", text(occur), "query", clause.query.to_canonical());
}

// The range [10 TO 20} gives {"incl": "10"} and {"excl": "20"}. An open end is the bare string
// "unbounded", which cannot be confused with a bound of that text, because real values sit inside
// a map.
CanonicalValue encode_bound(const RangeBound& bound) {
  if (const auto* inclusive = std::get_if<Inclusive>(&bound)) {
    return map_of("incl", text(inclusive->value));
  }
  if (const auto* exclusive = std::get_if<Exclusive>(&bound)) {
    return map_of("excl", text(exclusive->value));
  }
  return text("unbounded");
}

// Keeps the order of the items, so a b and b a have different forms.
template <typename Item, typename Encode>
CanonicalValue array_of(const std::vector<Item>& items, Encode encode) {
  CanonicalValue::Array array;
  array.reserve(items.size());
  for (const Item& item : items) array.push_back(encode(item));
  return {std::move(array)};
}

// Has one overload for each type of node, picked by std::visit in to_canonical, which the
// overloads call again for children. The tag under "node" is passed in and must be one that
// decode_node knows. The token [word=a] becomes {"attrs": [{"attr": "word", "op": "eq", "value":
// {"kind": "literal", "source": "a"}}], "node": "token"}.
struct NodeEncoder {
  std::string_view node_name;

  CanonicalValue operator()(const TokenConstraint& token) const {
    return map_of("attrs", array_of(token.attrs, encode_predicate), "node", text(node_name));
  }
  CanonicalValue operator()(const Any&) const { return map_of("node", text(node_name)); }
  CanonicalValue operator()(const Cut& cut) const {
    return map_of("node", text(node_name), "structure", text(cut.structure.name));
  }
  // k is widened to an unsigned and range to a signed 64-bit number. decode_op asks for exactly
  // these types, so changing one here breaks reading the form back.
  CanonicalValue operator()(const Op& op) const {
    return map_of("args",
                  array_of(op.args, [](const QueryNode& arg) { return arg.to_canonical(); }), "k",
                  CanonicalValue{uint64_t{op.k}}, "kind", text(op_kind_name(op.kind)), "node",
                  text(node_name), "range", CanonicalValue{int64_t{op.range}});
  }
  CanonicalValue operator()(const Var& var) const {
    return map_of("child", var.child->to_canonical(), "name", text(var.name), "node",
                  text(node_name));
  }
  CanonicalValue operator()(const Scope& scope) const {
    return map_of("child", scope.child->to_canonical(), "node", text(node_name), "relation",
                  text(scope.kind == ScopeKind::Within ? "within" : "containing"), "structure",
                  text(scope.structure.name));
  }
  CanonicalValue operator()(const Bool& boolean) const {
    return map_of("clauses", array_of(boolean.clauses, encode_clause), "node", text(node_name));
  }
  CanonicalValue operator()(const RangeFilter& range) const {
    return map_of("field", text(range.field), "lower", encode_bound(range.lower), "node",
                  text(node_name), "upper", encode_bound(range.upper));
  }
};

template <typename T>
using Decoded = std::expected<T, AstDecodeError>;

// Makes the Decode kind of error, for forms that cannot be read. Trees that can be read but break
// a rule of validate get an ArityError instead.
std::unexpected<AstDecodeError> refuse(std::string why) {
  return std::unexpected(AstDecodeError{AstDecodeError::Decode{std::move(why)}});
}

// A map whose fields are looked up by name; fields that nobody asks for are ignored.
class Fields {
 public:
  // The result refers to the map inside `value` and copies nothing, so `value` must outlive it.
  static Decoded<Fields> of(const CanonicalValue& value) {
    const auto* map = std::get_if<CanonicalValue::Map>(&value.value);
    if (map == nullptr) return refuse("expected a map node");
    return Fields(*map);
  }

  // Returns the first entry with the key, as a pointer into the map.
  Decoded<const CanonicalValue*> find(std::string_view key) const {
    for (const canonical::MapEntry& entry : map_) {
      if (entry.key == key) return &entry.value;
    }
    return refuse(fmt::format("missing field {}", key));
  }

  Decoded<std::string> text(std::string_view key) const {
    KORVEL_TRY(value, find(key));
    const auto* string = std::get_if<std::string>(&value->value);
    if (string == nullptr) return refuse(fmt::format("field {} is not a string", key));
    return *string;
  }

  // A field that must hold a T; `fault` says what it is otherwise.
  template <typename T>
  Decoded<const T*> get(std::string_view key, std::string_view fault) const {
    KORVEL_TRY(value, find(key));
    const T* payload = std::get_if<T>(&value->value);
    if (payload == nullptr) return refuse(std::string(fault));
    return payload;
  }

 private:
  explicit Fields(const CanonicalValue::Map& map) : map_(map) {}

  const CanonicalValue::Map& map_;
};

Decoded<QueryNode> decode_node(const CanonicalValue& value, uint64_t depth);

// Depth counts nodes of the tree, not the maps and arrays between them, so it grows by one here
// and for the members of an op or a bool.
Decoded<ChildNode> decode_child(const Fields& fields, std::string_view key, uint64_t depth) {
  KORVEL_TRY(value, fields.find(key));
  KORVEL_TRY(child, decode_node(*value, depth + 1));
  return ChildNode(std::move(child));
}

// Reads the fields in a fixed order and stops at the first fault. The number of arguments is not
// looked at here; from_canonical runs validate on the finished tree.
Decoded<QueryNode> decode_op(const Fields& fields, uint64_t depth) {
  Op op;
  KORVEL_TRY(kind_name, fields.text("kind"));
  const auto kind = parse_op_kind(kind_name);
  if (!kind) return refuse("unknown operator " + kind_name);
  op.kind = *kind;

  KORVEL_TRY(range, fields.get<int64_t>("range", "op.range is not an i64"));
  // Must come before the cast, which would silently turn 2147483648 into a negative range.
  if (!std::in_range<int32_t>(*range)) {
    return refuse(fmt::format("op range {} overflows i32", *range));
  }
  op.range = static_cast<int32_t>(*range);

  // The number must be held as unsigned: a signed 5 is refused although its value would fit.
  KORVEL_TRY(k, fields.get<uint64_t>("k", "op.k is not a u64"));
  if (!std::in_range<uint32_t>(*k)) return refuse(fmt::format("op k {} overflows u32", *k));
  op.k = static_cast<uint32_t>(*k);

  KORVEL_TRY(args, fields.get<CanonicalValue::Array>("args", "op.args is not an array"));
  for (const CanonicalValue& item : *args) {
    KORVEL_TRY(arg, decode_node(item, depth + 1));
    op.args.push_back(std::move(arg));
  }
  return QueryNode{std::move(op)};
}

// The reverse of encode_clause for each item. An empty list of clauses passes at this stage.
Decoded<QueryNode> decode_bool(const Fields& fields, uint64_t depth) {
  Bool boolean;
  KORVEL_TRY(items, fields.get<CanonicalValue::Array>("clauses", "bool.clauses is not an array"));
  for (const CanonicalValue& item : *items) {
    KORVEL_TRY(clause, Fields::of(item));
    KORVEL_TRY(name, clause.text("occur"));
    Occur occur;
    if (name == "must") {
      occur = Occur::Must;
    } else if (name == "should") {
      occur = Occur::Should;
    } else if (name == "must_not") {
      occur = Occur::MustNot;
    } else {
      return refuse("unknown occur " + name);
    }
    KORVEL_TRY(query, clause.find("query"));
    KORVEL_TRY(node, decode_node(*query, depth + 1));
    boolean.clauses.push_back({occur, std::move(node)});
  }
  return QueryNode{std::move(boolean)};
}

// The source of a regular expression is taken over as text and not compiled here. A "ci" entry on
// a literal is ignored like other fields that are not asked for.
Decoded<Pattern> decode_pattern(const CanonicalValue& value) {
  KORVEL_TRY(fields, Fields::of(value));
  KORVEL_TRY(kind, fields.text("kind"));
  if (kind == "literal") {
    KORVEL_TRY(source, fields.text("source"));
    return Literal{std::move(source)};
  }
  if (kind == "regex") {
    KORVEL_TRY(source, fields.text("source"));
    KORVEL_TRY(case_insensitive, fields.get<bool>("ci", "regex.ci is not a bool"));
    return Regex{std::move(source), *case_insensitive};
  }
  return refuse("unknown pattern " + kind);
}

// Takes no depth, since predicates hold patterns and no further nodes.
Decoded<QueryNode> decode_token(const Fields& fields) {
  TokenConstraint token;
  KORVEL_TRY(items, fields.get<CanonicalValue::Array>("attrs", "token.attrs is not an array"));
  if (items->empty()) return refuse("token with no predicates");
  for (const CanonicalValue& item : *items) {
    KORVEL_TRY(predicate, Fields::of(item));
    KORVEL_TRY(attr, predicate.text("attr"));
    KORVEL_TRY(op, predicate.text("op"));
    // Once other names are ruled out, whatever is not "eq" below must be "ne".
    if (op != "eq" && op != "ne") return refuse("unknown match op " + op);
    KORVEL_TRY(value, predicate.find("value"));
    KORVEL_TRY(pattern, decode_pattern(*value));
    token.attrs.push_back(
        {std::move(attr), op == "eq" ? AttrOp::Equals : AttrOp::NotEquals, std::move(pattern)});
  }
  return QueryNode{std::move(token)};
}

// The relation is checked before the child is decoded, so an unknown one is refused without
// walking the subtree. It also lets the choice of kind below treat the remaining name as
// "containing".
Decoded<QueryNode> decode_scope(const Fields& fields, uint64_t depth) {
  KORVEL_TRY(relation, fields.text("relation"));
  if (relation != "within" && relation != "containing") return refuse("unknown scope " + relation);
  KORVEL_TRY(structure, fields.text("structure"));
  KORVEL_TRY(child, decode_child(fields, "child", depth));
  const ScopeKind kind = relation == "within" ? ScopeKind::Within : ScopeKind::Containing;
  return QueryNode{Scope{kind, {std::move(structure)}, std::move(child)}};
}

Decoded<RangeBound> decode_bound(const Fields& fields, std::string_view key) {
  KORVEL_TRY(value, fields.find(key));
  // A string other than "unbounded" falls through and is refused as a malformed bound, because it
  // is not a map.
  if (const auto* word = std::get_if<std::string>(&value->value); word && *word == "unbounded") {
    return Unbounded{};
  }
  const auto* map = std::get_if<CanonicalValue::Map>(&value->value);
  if (map == nullptr) return refuse("malformed bound");
  // Unlike the other maps, this one may have no extra entries: with both "incl" and "excl" present
  // it would be unclear which limit holds.
  if (map->size() == 1) {
    const auto& [relation, limit] = map->front();
    if (const auto* bound = std::get_if<std::string>(&limit.value)) {
      if (relation == "incl") return Inclusive{*bound};
      if (relation == "excl") return Exclusive{*bound};
    }
  }
  return refuse("malformed bound map");
}

Decoded<QueryNode> decode_range(const Fields& fields) {
  KORVEL_TRY(field, fields.text("field"));
  KORVEL_TRY(lower, decode_bound(fields, "lower"));
  KORVEL_TRY(upper, decode_bound(fields, "upper"));
  return QueryNode{RangeFilter{std::move(field), std::move(lower), std::move(upper)}};
}

// Picks the decoder by the "node" tag. The decoders of nodes with children call back here with a
// larger depth.
Decoded<QueryNode> decode_node(const CanonicalValue& value, uint64_t depth) {
  // Comes before anything is read, so a form of whatever depth stops the recursion one call past
  // the bound. The root has depth 0.
  if (depth > base::MAX_AST_DEPTH) {
    return refuse(fmt::format("nesting exceeds {}", base::MAX_AST_DEPTH));
  }
  KORVEL_TRY(fields, Fields::of(value));
  KORVEL_TRY(node, fields.text("node"));
  if (node == "op") return decode_op(fields, depth);
  if (node == "any") return QueryNode{Any{}};
  if (node == "cut") {
    KORVEL_TRY(structure, fields.text("structure"));
    return QueryNode{Cut{{std::move(structure)}}};
  }
  if (node == "var") {
    KORVEL_TRY(name, fields.text("name"));
    KORVEL_TRY(child, decode_child(fields, "child", depth));
    return QueryNode{Var{std::move(name), std::move(child)}};
  }
  if (node == "bool") return decode_bool(fields, depth);
  if (node == "token") return decode_token(fields);
  if (node == "scope") return decode_scope(fields, depth);
  if (node == "range") return decode_range(fields);
  return refuse("unknown node tag " + node);
}

}  // namespace

// An arity error keeps its own wording; the prefix marks faults of the form itself.
std::string AstDecodeError::message() const {
  if (const auto* arity = std::get_if<ArityError>(&cause)) return arity->message();
  return "canonical query decode: " + std::get<Decode>(cause).text;
}

// Builds the form of the whole subtree anew on each call, which costs time and memory in
// proportion to its size.
CanonicalValue QueryNode::to_canonical() const {
  return std::visit(NodeEncoder{node_name()}, value);
}

// Works in two stages: decode_node restores the shape, then validate checks the complete tree as
// it does for parsed queries. A caller thus gets either a validated tree or an error whose cause
// tells which stage refused it.
std::expected<QueryNode, AstDecodeError> QueryNode::from_canonical(const CanonicalValue& value) {
  KORVEL_TRY(node, decode_node(value, 0));
  if (auto valid = node.validate(); !valid) {
    return std::unexpected(AstDecodeError{std::move(valid).error()});
  }
  return node;
}

// Encodes the tree on each call and keeps no result. It can fail for a valid tree, as the form
// nests deeper than the tree and has a bound of its own; finish_query relies on that failure to
// refuse such queries.
std::expected<base::ContentDigest, canonical::CanonicalError> QueryNode::digest() const {
  return canonical::digest(DIGEST_DOMAIN, DIGEST_VERSION, to_canonical());
}

}  // namespace korvel::dsl
