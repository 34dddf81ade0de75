// The text form of a query tree that `korva parse` shows: names and fields as in query_node.h, one
// item a line, four blanks a level.
#include <array>
#include <string>
#include <string_view>

#include <fmt/format.h>

#include "base/text.h"
#include "dsl/query_node.h"

namespace korvel::dsl {

namespace {

// Looked up by the number of an OpKind, so the names must stand in the enumerators' order. The
// array type refuses a surplus name, but a missing one would compile and leave an empty name at
// the end.
constexpr std::array<std::string_view, OP_KIND_COUNT> OP_KIND_NAMES = {
    "Intersect",     "Union",        "Diff",        "Contains",       "Succ",     "Pred",
    "Between",       "InRange",      "Within",      "Chain",          "Sequence", "SequenceImm",
    "InRangeStruct", "WithinStruct", "ChainStruct", "SequenceStruct",
};

// A print overload appends its value where the text now ends, with no line break before or after
// it. Only line() and end() start new lines, so the same value prints alike as a root, a field or
// a list item.
class TreePrinter {
 public:
  // Moves the text out, so it can only be called on a printer that is given up.
  std::string take() && { return std::move(out_); }

  void print(const QueryNode& node) {
    // The variant's alternatives go to print_node, not print, because TokenConstraint, Scope and
    // RangeFilter have both: print_node writes the outer name, as in "Token(", and then print
    // writes the struct itself. Under one name, wrap() would call itself without end.
    std::visit([this](const auto& value) { print_node(value); }, node.value);
  }

 private:
  void print_node(const TokenConstraint& token) { wrap("Token", token); }
  void print_node(const Any&) { out_ += "Any"; }
  void print_node(const Cut& cut) { wrap("Cut", cut.structure); }
  void print_node(const Op& op) {
    record("Op", "kind", op.kind, "range", op.range, "k", op.k, "args", op.args);
  }
  void print_node(const Var& var) { record("Var", "name", var.name, "child", *var.child); }
  void print_node(const Scope& scope) { wrap("Scope", scope); }
  void print_node(const Bool& boolean) { wrap("Bool", boolean.clauses); }
  void print_node(const RangeFilter& range) { wrap("Range", range); }

  void print(const TokenConstraint& token) { record("TokenConstraint", "attrs", token.attrs); }
  void print(const AttrPredicate& predicate) {
    record("AttrPredicate", "attr", predicate.attr, "op", predicate.op, "value", predicate.value);
  }
  void print(const Pattern& pattern) {
    if (const auto* regex = std::get_if<Regex>(&pattern)) {
      record("Regex", "source", regex->source, "case_insensitive", regex->case_insensitive);
    } else {
      wrap("Literal", std::get<Literal>(pattern).source);
    }
  }
  void print(const StructRef& structure) { record("StructRef", "name", structure.name); }
  void print(const Scope& scope) {
    record("Scope", "kind", scope.kind, "structure", scope.structure, "child", *scope.child);
  }
  void print(const BoolClause& clause) {
    record("BoolClause", "occur", clause.occur, "query", clause.query);
  }
  void print(const RangeFilter& range) {
    record("RangeFilter", "field", range.field, "lower", range.lower, "upper", range.upper);
  }
  void print(const RangeBound& bound) {
    if (const auto* inclusive = std::get_if<Inclusive>(&bound)) {
      wrap("Inclusive", inclusive->value);
    } else if (const auto* exclusive = std::get_if<Exclusive>(&bound)) {
      wrap("Exclusive", exclusive->value);
    } else {
      out_ += "Unbounded";
    }
  }

  void print(OpKind kind) { out_ += OP_KIND_NAMES[static_cast<uint8_t>(kind)]; }
  void print(AttrOp op) { out_ += op == AttrOp::Equals ? "Equals" : "NotEquals"; }
  void print(ScopeKind kind) { out_ += kind == ScopeKind::Within ? "Within" : "Containing"; }
  void print(Occur occur) {
    out_ += occur == Occur::Must ? "Must" : occur == Occur::Should ? "Should" : "MustNot";
  }
  void print(const std::string& text) { base::append_quoted(out_, text); }
  // A string literal passed to print() would land here, since a pointer converts to bool before it
  // converts to std::string. Fixed words are therefore appended to out_ directly.
  void print(bool value) { out_ += value ? "true" : "false"; }
  void print(int32_t value) { out_ += fmt::to_string(value); }
  void print(uint32_t value) { out_ += fmt::to_string(value); }

  template <typename Item>
  void print(const std::vector<Item>& items) {
    // Without this an empty list would spread its brackets over two lines.
    if (items.empty()) {
      out_ += "[]";
      return;
    }
    out_ += '[';
    for (const Item& item : items) line("", item);
    end(']');
  }

  template <typename Payload>
  void wrap(std::string_view name, const Payload& payload) {
    out_ += name;
    out_ += '(';
    // The empty field name makes line() leave out the "name: " part.
    line("", payload);
    end(')');
  }

  // `fields` are names and values in turn.
  template <typename... Fields>
  void record(std::string_view name, const Fields&... fields) {
    out_ += name;
    out_ += " {";
    print_fields(fields...);
    end('}');
  }
  // Ends the recursion below, which takes two arguments a step; a name without a value does not
  // compile.
  void print_fields() {}
  template <typename Value, typename... Rest>
  void print_fields(std::string_view name, const Value& value, const Rest&... rest) {
    line(name, value);
    print_fields(rest...);
  }

  template <typename Value>
  void line(std::string_view field, const Value& value) {
    // The level stays raised until the value is printed, so its nested lines and closing bracket
    // align with this line. For an Op at the root, "args: [" is indented by 4 blanks, its items by
    // 8 and the "]" by 4 again.
    ++level_;
    start_line();
    out_ += field;
    if (!field.empty()) out_ += ": ";
    print(value);
    out_ += ',';
    --level_;
  }
  void end(char bracket) {
    // By now line() has restored the level, so the bracket lines up with the line that opened it.
    start_line();
    out_ += bracket;
  }
  void start_line() {
    out_ += '\n';
    out_.append(4 * level_, ' ');
  }

  std::string out_;
  size_t level_ = 0;
};

}  // namespace

std::string QueryNode::debug_text() const {
  TreePrinter printer;
  printer.print(*this);
  return std::move(printer).take();
}

}  // namespace korvel::dsl
