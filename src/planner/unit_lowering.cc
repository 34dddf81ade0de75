/*
 * Turns a query tree into a tree of streams that yield its matches in one unit. `lower_unit_query`
 * validates the tree, then `UnitLowering::lower` walks it from the root: the overload for each
 * node builds the streams of its arguments first and wraps them, and the first error ends the
 * walk. The structures that matches may not leave travel down as scopes, until `confine` applies
 * them to a finished stream. Expanded patterns, capture names and the positions of `[]` are shared
 * by the whole walk, and the memory is charged to one share that is handed out together with the
 * streams.
 */
#include "planner/unit_lowering.h"

#include <algorithm>
#include <map>
#include <span>
#include <utility>

#include "algebra/buffered_stream.h"
#include "algebra/operators.h"
#include "algebra/position_list_stream.h"
#include "algebra/repeat_stream.h"
#include "base/result.h"
#include "planner/any_stream.h"
#include "planner/doc_set.h"
#include "planner/gap_pattern.h"
#include "planner/lower.h"
#include "planner/term_streams.h"

namespace korvel::planner {

namespace {

using algebra::StreamList;
using dsl::OpKind;
using dsl::QueryNode;
using index::StructureKind;

using Stream = std::unique_ptr<algebra::WindowStream>;
using Result = std::expected<Stream, LowerError>;
using Scopes = std::span<const StructureKind>;

// Terms that all patterns of a query may match together: a short query can repeat a pattern tens
// of thousands of times.
constexpr uint64_t TOTAL_EXPANSION_MAX = 256 * EXPANSION_MAX;

// What the stream of an operator holds without its arguments, roughly.
constexpr uint64_t NODE_BYTES = 512;

constexpr std::string_view CONTAINING_REASON =
    "`containing` selects structure regions rather than filtering positions, so it belongs to the "
    "passage layer (design/05 §5)";

// The single stream itself, or an operator over all.
template <typename Join>
Result single_or(StreamList streams, Join join) {
  // A literal of one term, for example, needs no phrase operator around its stream. The list must
  // not be empty, as an empty one would go to `join`.
  if (streams.size() == 1) return std::move(streams.front());
  return join(std::move(streams));
}

// Serves one walk over one query: `expansions_` holds terms of this unit but is keyed by pattern
// alone, so the object can't be used for another unit.
class UnitLowering {
 public:
  UnitLowering(const index::UnitReader& unit, TermExpander& expander, base::BudgetShare& memory)
      : unit_(unit), expander_(expander), memory_(memory) {}

  // `scopes` are the structures that the node's matches may not leave.
  Result lower(const QueryNode& node, Scopes scopes) {
    // Arguments are lowered inside this call, so their streams are built and charged before the
    // one that wraps them.
    KORVEL_TRY(stream, std::visit([&](const auto& value) { return lower_node(value, scopes); },
                                  node.value));
    // The positions of `[]` are shared by all streams.
    if (!std::holds_alternative<dsl::Any>(node.value)) stream->set_budget(memory_);
    // Charged node by node, so that a large tree is refused while it is being built: 1000 nodes
    // take 512,000 bytes. Repeated arguments become a RepeatStream without passing here.
    if (!memory_.hold(NODE_BYTES)) return std::unexpected(LowerError::RequestOver{});
    return stream;
  }

  const std::vector<std::string>& capture_names() const { return captures_.names(); }

 private:
  Result lower_node(const dsl::Scope& scope, Scopes scopes) {
    if (scope.kind == dsl::ScopeKind::Containing) {
      return std::unexpected(LowerError::Unlowerable{scope.structure.name, "containing",
                                                     scope.child->node_name(), CONTAINING_REASON});
    }
    KORVEL_TRY(kind, lower::structure_kind(scope.structure.name));
    std::vector<StructureKind> inner(scopes.begin(), scopes.end());
    // A structure named twice is filtered once. The copy is needed because `scopes` belongs to the
    // caller; it only has to last until the child is lowered.
    if (std::find(inner.begin(), inner.end(), kind) == inner.end()) inner.push_back(kind);
    return lower(*scope.child, inner);
  }

  Result lower_node(const dsl::Var& var, Scopes scopes) {
    // Interned before the child is lowered, so an outer capture is registered ahead of those
    // inside it.
    const uint16_t id = captures_.intern(var.name);
    KORVEL_TRY(child, lower(*var.child, scopes));
    return std::make_unique<algebra::BufferedStream>(std::move(child), id);
  }

  // The windows of a union are one position wide and cross nothing: it is the matches of its
  // arguments that must stay inside the structures.
  Result lower_node(const dsl::Op& op, Scopes scopes) {
    const auto pattern = find_gap_pattern(op);
    if (op.kind != OpKind::Union) {
      // The finished match is checked as a whole, so the arguments get no scopes of their own.
      return confine(pattern ? lower_gap_pattern(*pattern) : lower_operator(op, {}), scopes);
    }
    // Each alternative has to apply the scopes itself, since the windows of the union no longer
    // show how far a match reached.
    if (!pattern) return lower_operator(op, scopes);
    // Where the shortest match from a position leaves a structure, all longer ones do.
    KORVEL_TRY(shortest, confine(lower_gap_pattern(*pattern), scopes));
    StreamList matches;
    matches.push_back(std::move(shortest));
    // A union of one stream, and not the stream itself, so that the windows have the same form as
    // those of any other union.
    return algebra::ops::union_of(std::move(matches));
  }

  // Applies no scopes, neither to the elements nor to the result; both callers confine what it
  // returns.
  Result lower_gap_pattern(const GapPattern& pattern) {
    KORVEL_TRY(elements, lower_arguments(pattern.elements, {}));
    return algebra::ops::gapped_sequence(std::move(elements), pattern.gaps);
  }

  // [word="a"]{250} is 250 arguments and can stand in brackets with a {250} of their own, so each
  // that repeats the one before it costs next to nothing.
  std::expected<StreamList, LowerError> lower_arguments(std::span<const QueryNode* const> nodes,
                                                        Scopes scopes) {
    StreamList streams;
    streams.reserve(nodes.size());
    algebra::WindowStream* repeated = nullptr;
    for (size_t i = 0; i < nodes.size(); ++i) {
      // Compares neighbours only: for A A B A the streams are A, a repeat, B and a second A
      // lowered anew. The first node is never a repeat, so `repeated` is set by the time it is
      // used.
      if (i > 0 && *nodes[i] == *nodes[i - 1]) {
        streams.push_back(std::make_unique<algebra::RepeatStream>(*repeated));
        continue;
      }
      KORVEL_TRY(stream, lower_argument(*nodes[i], scopes));
      // Stays valid when the list is moved, because the list owns the stream through a pointer.
      // The repeats read from this stream, so it must live as long as they do.
      repeated = stream.get();
      streams.push_back(std::move(stream));
    }
    return streams;
  }

  // The one place where a cut is allowed. It becomes the stream of the structure's starts; a cut
  // met by `lower` is an error.
  Result lower_argument(const QueryNode& node, Scopes scopes) {
    const auto* cut = std::get_if<dsl::Cut>(&node.value);
    if (cut == nullptr) return lower(node, scopes);
    KORVEL_TRY(kind, lower::structure_kind(cut->structure.name));
    return unit_.structure_starts(static_cast<uint16_t>(kind));
  }

  // Takes a result and not a stream, so that callers can pass on a failed lowering, which comes
  // back unchanged. Each scope adds one filter around the stream; without scopes nothing is added.
  Result confine(Result stream, Scopes scopes) {
    for (const StructureKind kind : scopes) {
      if (!stream) break;
      KORVEL_TRY(boundaries, unit_.structure_starts(static_cast<uint16_t>(kind)));
      stream = std::make_unique<WindowDocSet>(*std::move(stream), std::move(boundaries));
    }
    return stream;
  }

  Result lower_operator(const dsl::Op& op, Scopes scopes) {
    std::vector<const QueryNode*> nodes;
    for (const QueryNode& arg : op.args) nodes.push_back(&arg);
    KORVEL_TRY(arguments, lower_arguments(nodes, scopes));
    return algebra::ops::new_operator(op.kind, std::move(arguments), op.range, op.k);
  }

  Result lower_node(const dsl::TokenConstraint& token, Scopes scopes) {
    // Even a single token can cross a boundary, because its literal may analyse to several terms
    // in a row.
    return confine(lower_token(token), scopes);
  }

  Result lower_token(const dsl::TokenConstraint& token) {
    StreamList wanted;
    StreamList unwanted;
    for (const dsl::AttrPredicate& predicate : token.attrs) {
      KORVEL_TRY(stream, lower_predicate(predicate));
      (predicate.op == dsl::AttrOp::Equals ? wanted : unwanted).push_back(std::move(stream));
    }
    // With only `!=` conditions, or none, there is nothing to start from, so the unwanted matches
    // are taken from all positions. [word!="the"] is every position without those of "the".
    if (wanted.empty()) wanted.push_back(any_stream());
    KORVEL_TRY(stream, single_or(std::move(wanted), [](StreamList streams) -> Result {
                 return algebra::ops::new_operator(OpKind::Intersect, std::move(streams), 0, 0);
               }));
    if (unwanted.empty()) return stream;
    KORVEL_TRY(taken, single_or(std::move(unwanted), algebra::ops::union_of));
    // For [word="pump.*" & word!="pumps"] this is the stream of the expression without that of the
    // literal.
    return algebra::ops::diff(std::move(stream), std::move(taken));
  }

  Result lower_predicate(const dsl::AttrPredicate& predicate) {
    if (predicate.attr != "word") {
      return std::unexpected(LowerError::NoPostingFamily{predicate.attr});
    }
    if (const auto* regex = std::get_if<dsl::Regex>(&predicate.value)) return lower_regex(*regex);
    return lower_literal(std::get<dsl::Literal>(predicate.value).source);
  }

  Result lower_literal(const std::string& literal) {
    // Split with the analyzer version of the unit, so that the terms take the form of those in its
    // dictionary.
    KORVEL_TRY(terms, lower::literal_terms(unit_.analyzer_version(), literal));
    KORVEL_TRY(streams, open_terms(terms));
    return single_or(std::move(streams), [](StreamList phrase) -> Result {
      return algebra::ops::new_operator(OpKind::SequenceImm, std::move(phrase), 0, 0);
    });
  }

  Result lower_regex(const dsl::Regex& regex) {
    KORVEL_TRY(terms, expand(regex));
    // A pattern that matches no term is no error: it gives a stream without positions, and the
    // rest of the query still counts.
    if (terms->empty()) {
      return std::make_unique<algebra::PositionListStream>(algebra::PostingListBuilder());
    }
    // Counts each use, also when the terms come from `expansions_`, because the streams are built
    // each time. With 1000 terms, 262 uses stay under the bound of 262,144 and the next one is
    // refused, before its streams are opened.
    expanded_terms_ += terms->size();
    KORVEL_TRY_VOID(check_expansion(expanded_terms_, TOTAL_EXPANSION_MAX));
    KORVEL_TRY(streams, open_terms(*terms));
    return lower::build_streams(std::move(streams));
  }

  // The matching terms, looked up once for every expression however often the query repeats it.
  std::expected<const std::vector<std::string>*, LowerError> expand(const dsl::Regex& regex) {
    // The entry exists before it is filled, so an error below has to end the whole lowering;
    // otherwise the next use would take the unfinished list for the full one. The pointer returned
    // stays good while other patterns are added, as std::map doesn't move its elements.
    const auto [at, added] = expansions_.try_emplace({regex.source, regex.case_insensitive});
    std::vector<std::string>& terms = at->second;
    if (!added) return &terms;

    uint64_t count = 0;
    KORVEL_TRY_VOID(expander_.visit_matching_terms(unit_, regex, [&](std::string_view term) {
      // Goes on counting past the bound but stores no more, so the error can tell the full number.
      // With 3000 matching terms, 1024 are kept and the error says 3000.
      if (++count <= EXPANSION_MAX) terms.emplace_back(term);
      return true;
    }));
    KORVEL_TRY_VOID(check_expansion(count, EXPANSION_MAX));
    return &terms;
  }

  static std::expected<void, LowerError> check_expansion(uint64_t count, uint64_t bound) {
    // The bound itself is allowed: 1024 terms pass, 1025 don't.
    if (count <= bound) return {};
    return std::unexpected(base::LimitExceeded{base::LimitKind::RegexExpansion, count, bound});
  }

  std::expected<StreamList, LowerError> open_terms(std::span<const std::string> terms) {
    // `term_streams` calls this once for each distinct term. In "the fire engine of the works" the
    // second "the" repeats the first stream and is not charged again.
    return term_streams(terms, [&](const std::string& term) -> Result {
      KORVEL_TRY(stream, unit_.position_stream(term));
      stream->set_budget(memory_);
      // Charged as soon as the stream is open, so that a long list of terms stops at the one that
      // exceeds the budget.
      if (!memory_.hold(stream->held_bytes())) return std::unexpected(LowerError::RequestOver{});
      return stream;
    });
  }

  Stream any_stream() { return std::make_unique<AnyStream>(unit_, positions_); }

  // Needs no scopes, because a window of one position can't cross a boundary.
  Result lower_node(const dsl::Any&, Scopes) { return any_stream(); }

  Result lower_node(const dsl::Bool& boolean, Scopes scopes) {
    return confine(lower_clauses(boolean), scopes);
  }

  Result lower_clauses(const dsl::Bool& boolean) {
    StreamList must;
    StreamList should;
    StreamList must_not;
    for (const auto& [occur, query] : boolean.clauses) {
      // Clauses that will select nothing are lowered too, so an error in one of them still refuses
      // the query.
      KORVEL_TRY(stream, lower(query, {}));
      (occur == dsl::Occur::Must     ? must
       : occur == dsl::Occur::Should ? should
                                     : must_not)
          .push_back(std::move(stream));
    }
    // Has to come before the next check, which would also be true without clauses and would report
    // the wrong error.
    if (boolean.clauses.empty()) return std::unexpected(LowerError::NoClauses{});
    if (must.empty() && should.empty()) return std::unexpected(LowerError::OnlyNegativeClauses{});

    // Next to clauses that must match, those that should match select nothing.
    KORVEL_TRY(positive, !must.empty()
                             ? single_or(std::move(must),
                                         [](StreamList streams) -> Result {
                                           return algebra::ops::contains(std::move(streams), 0);
                                         })
                             : single_or(std::move(should), algebra::ops::union_of));
    // The negative clauses are joined by a union, so a match of any one of them is enough to
    // exclude.
    if (must_not.empty()) return positive;
    KORVEL_TRY(negative, single_or(std::move(must_not), algebra::ops::union_of));
    return doc_set::exclude(std::move(positive), std::move(negative));
  }

  Result lower_node(const dsl::RangeFilter& range, Scopes) {
    return std::unexpected(LowerError::RangeFilterUnsupported{range.field});
  }

  Result lower_node(const dsl::Cut& cut, Scopes) {
    // Reached when a cut is not a direct argument of an operator.
    return std::unexpected(dsl::ArityError{dsl::ArityError::CutOutsideStruct{cut.structure.name}});
  }

  const index::UnitReader& unit_;
  TermExpander& expander_;
  base::BudgetShare& memory_;
  CaptureTable captures_;
  // By source and case flag. `expand` hands out pointers to these lists, so entries must not be
  // erased during the walk.
  std::map<std::pair<std::string, bool>, std::vector<std::string>> expansions_;
  // The terms of all uses of patterns so far, not of the distinct patterns.
  uint64_t expanded_terms_ = 0;
  // Shared ownership, because the streams live on when this object ends with `lower_unit_query`.
  std::shared_ptr<PositionRun> positions_ = std::make_shared<PositionRun>();
};

}  // namespace

std::expected<LoweredQuery, LowerError> lower_unit_query(const index::UnitReader& unit,
                                                         const QueryNode& query,
                                                         TermExpander& expander) {
  KORVEL_TRY_VOID(query.validate());
  // On the heap, so that its address stays the same when the result is moved: the streams were
  // given a reference to it.
  auto memory = std::make_unique<base::BudgetShare>(expander.budget());
  UnitLowering lowering(unit, expander, *memory);
  KORVEL_TRY(stream, lowering.lower(query, {}));
  // The share goes out with the streams, because they can charge it while they are read.
  return LoweredQuery{std::move(memory), std::move(stream), lowering.capture_names()};
}

std::expected<LoweredQuery, LowerError> lower_unit_query(const index::UnitReader& unit,
                                                         const QueryNode& query) {
  dsl::QueryPatterns patterns;
  // A new expander for each call, so its time starts afresh and is shared with no other unit.
  TermExpander expander(patterns);
  return lower_unit_query(unit, query, expander);
}

}  // namespace korvel::planner
