// QueryNode is a parsed query. Both query languages build this tree, caches and plans identify it
// by its digest, peers exchange its canonical form, and the planner lowers it onto streams.
//
// Trees are plain values: a node owns its children and a copy is a deep copy. Every producer
// validates what it hands out, so trees are at most 64 levels deep and walking one may recurse.
#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/digest.h"
#include "base/limits.h"
#include "canonical/canonical_value.h"
#include "dsl/op_kind.h"

namespace korvel::dsl {

struct QueryNode;
struct BoolClause;

// A single owned child. Never empty, except after being moved from.
class ChildNode {
 public:
  ChildNode(QueryNode node);  // NOLINT: converts on purpose
  ChildNode(const ChildNode& other);
  ChildNode(ChildNode&&) noexcept = default;
  ChildNode& operator=(const ChildNode& other);
  ChildNode& operator=(ChildNode&&) noexcept = default;
  ~ChildNode();

  const QueryNode& operator*() const { return *node_; }
  QueryNode& operator*() { return *node_; }
  const QueryNode* operator->() const { return node_.get(); }
  QueryNode* operator->() { return node_.get(); }

  bool operator==(const ChildNode& other) const;

 private:
  std::unique_ptr<QueryNode> node_;
};

enum class AttrOp : uint8_t { Equals = 0, NotEquals = 1 };

// Text that is analyzed as documents are, then compared.
struct Literal {
  std::string source;

  bool operator==(const Literal&) const = default;
};

// An expression that a whole term must match.
struct Regex {
  std::string source;
  bool case_insensitive = false;

  bool operator==(const Regex&) const = default;
};

using Pattern = std::variant<Literal, Regex>;

struct AttrPredicate {
  std::string attr;
  AttrOp op = AttrOp::Equals;
  Pattern value;

  bool operator==(const AttrPredicate&) const = default;
};

// A structure type by the name the query gave it.
struct StructRef {
  std::string name;

  bool operator==(const StructRef&) const = default;
};

// One token position that satisfies every predicate; there is at least one.
struct TokenConstraint {
  std::vector<AttrPredicate> attrs;

  bool operator==(const TokenConstraint&) const = default;
};

// Any one token position.
struct Any {
  bool operator==(const Any&) const = default;
};

// The boundaries of a structure; legal only as argument 0 of a _struct operator.
struct Cut {
  StructRef structure;

  bool operator==(const Cut&) const = default;
};

struct Op {
  OpKind kind = OpKind::Intersect;
  int32_t range = 0;  // the positional window
  uint32_t k = 0;     // the count parameter
  std::vector<QueryNode> args;

  bool operator==(const Op&) const;
};

// A named capture.
struct Var {
  std::string name;
  ChildNode child;

  bool operator==(const Var&) const = default;
};

enum class ScopeKind : uint8_t { Within = 0, Containing = 1 };

// The child restricted to positions within, or containing, a structure.
struct Scope {
  ScopeKind kind = ScopeKind::Within;
  StructRef structure;
  ChildNode child;

  bool operator==(const Scope&) const = default;
};

enum class Occur : uint8_t { Must = 0, Should = 1, MustNot = 2 };

struct Bool {
  std::vector<BoolClause> clauses;

  bool operator==(const Bool&) const;
};

struct Unbounded {
  bool operator==(const Unbounded&) const = default;
};
struct Inclusive {
  std::string value;

  bool operator==(const Inclusive&) const = default;
};
struct Exclusive {
  std::string value;

  bool operator==(const Exclusive&) const = default;
};

using RangeBound = std::variant<Unbounded, Inclusive, Exclusive>;

// Bounds on a typed document field. They stay text until the field's type is known.
struct RangeFilter {
  std::string field;
  RangeBound lower;
  RangeBound upper;

  bool operator==(const RangeFilter&) const = default;
};

// Why a tree is no legal query.
struct ArityError {
  struct StructFirstNotCut {
    std::string_view op;
    std::string_view found;
  };
  struct CutOutsideStruct {
    std::string structure;
  };
  struct IllegalArity {
    uint64_t arity;
    std::string_view op;
    std::string_view reason;
  };

  std::variant<StructFirstNotCut, CutOutsideStruct, base::LimitExceeded, IllegalArity> cause;

  std::string message() const;
};

// Why a canonical value is no legal query.
struct AstDecodeError {
  struct Decode {
    std::string text;
  };

  std::variant<ArityError, Decode> cause;

  std::string message() const;
};

struct QueryNode {
  std::variant<TokenConstraint, Any, Cut, Op, Var, Scope, Bool, RangeFilter> value;

  // "token", "any", "cut", "op", "var", "scope", "bool" or "range".
  std::string_view node_name() const;

  // The limits on depth, captures and operator arguments, then what each operator demands of its
  // arguments. The first fault in depth-first order is reported.
  std::expected<void, ArityError> validate() const;

  // The walks behind validate(). `depth` is this node's own, from 1 for the root; `captures` is
  // increased by the number of Var nodes met.
  std::expected<void, ArityError> check_limits(uint64_t bound, uint64_t depth,
                                               uint64_t& captures) const;
  std::expected<void, ArityError> check_arity() const;

  canonical::CanonicalValue to_canonical() const;

  // Decodes and validates.
  static std::expected<QueryNode, AstDecodeError> from_canonical(
      const canonical::CanonicalValue& value);

  // The query's identity in caches and plans. The canonical form nests deeper than the tree, so a
  // tree that did not come from a parser may be valid and yet have no digest.
  std::expected<base::ContentDigest, canonical::CanonicalError> digest() const;

  // The tree over several lines, for people to read; no line break at the end.
  std::string debug_text() const;

  bool operator==(const QueryNode&) const;
};

struct BoolClause {
  Occur occur = Occur::Should;
  QueryNode query;

  bool operator==(const BoolClause&) const = default;
};

}  // namespace korvel::dsl
