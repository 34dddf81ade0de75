// What the tables of the parsers' tests share: query trees and refusals on one line, long texts.
#pragma once

#include <expected>
#include <string>
#include <string_view>

#include <fmt/format.h>

#include "dsl/parse_error.h"
#include "dsl/query_node.h"

namespace korvel::dsl {

// Prints a tree by visiting the node's value with one overload per alternative; overloads with
// children call outline() again, so nesting in the text follows the tree. Child pointers are
// dereferenced unchecked and must be set.
inline std::string outline(const QueryNode& node) {
  struct Outline {
    std::string operator()(const TokenConstraint& token) const {
      std::string out = "[";
      for (const auto& [attr, op, value] : token.attrs) {
        // More than the opening bracket means that a constraint stands before this one: [a=b &
        // c!=/d/i].
        if (out.size() > 1) out += " & ";
        out += attr + (op == AttrOp::Equals ? "=" : "!=");
        if (const auto* regex = std::get_if<Regex>(&value)) {
          out += "/" + regex->source + (regex->case_insensitive ? "/i" : "/");
        } else {
          // Literals get no quotes; the slashes alone tell a regex from them.
          out += std::get<Literal>(value).source;
        }
      }
      return out + "]";
    }
    // A TokenConstraint without attributes prints the same, so an outline does not tell the two
    // apart.
    std::string operator()(const Any&) const { return "[]"; }
    std::string operator()(const Cut& cut) const { return "<" + cut.structure.name + ">"; }
    std::string operator()(const Op& op) const {
      std::string out(op_kind_name(op.kind));
      // Zero counts as not given, for k below as well: range 3 and k 0 print as :3 with no k.
      if (op.range != 0) out += fmt::format(":{}", op.range);
      if (op.k != 0) out += fmt::format(" k={}", op.k);
      out += "(";
      for (const QueryNode& arg : op.args) {
        if (!out.ends_with("(")) out += " ";
        out += outline(arg);
      }
      return out + ")";
    }
    std::string operator()(const Var& var) const { return var.name + ":" + outline(*var.child); }
    std::string operator()(const Scope& scope) const {
      return fmt::format("{}-{}({})", scope.kind == ScopeKind::Within ? "in" : "around",
                         scope.structure.name, outline(*scope.child));
    }
    std::string operator()(const Bool& boolean) const {
      std::string out = "bool(";
      for (const auto& [occur, query] : boolean.clauses) {
        if (!out.ends_with("(")) out += " ";
        // A clause that is neither Must nor MustNot gets no sign.
        out += occur == Occur::Must ? "+" : occur == Occur::MustNot ? "-" : "";
        out += outline(query);
      }
      return out + ")";
    }
    std::string operator()(const RangeFilter& range) const {
      return fmt::format("{}:{}..{}", range.field, bound(range.lower), bound(range.upper));
    }
    // An inclusive bound is marked with =, an exclusive one stands bare, and anything else is
    // open: from 1 inclusive without an upper end gives =1..* after the field.
    static std::string bound(const RangeBound& bound) {
      if (const auto* inclusive = std::get_if<Inclusive>(&bound)) return "=" + inclusive->value;
      if (const auto* exclusive = std::get_if<Exclusive>(&bound)) return exclusive->value;
      return "*";
    }
  };
  return std::visit(Outline{}, node.value);
}

// Puts nothing between the copies: "ab" three times is "ababab", and a count of 0 gives an empty
// string.
inline std::string repeat(std::string_view text, size_t count) {
  std::string out;
  for (size_t i = 0; i < count; ++i) out += text;
  return out;
}

// The tree, or the message with the span it points at.
inline std::string outline(const std::expected<QueryNode, ParseError>& parsed) {
  // The dereferenced value is a QueryNode, so this calls the overload for trees, not itself.
  if (parsed) return outline(*parsed);
  const ParseError& error = parsed.error();
  return fmt::format("{} @{}-{}", error.message(), error.span.start, error.span.end);
}

}  // namespace korvel::dsl
