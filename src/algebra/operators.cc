/*
 * Turns an operator kind and its argument streams into a single stream. Calls that name a kind
 * pass through build_operator, which checks the number of arguments before make_operator picks the
 * stream class and the matcher. For a struct kind the first argument is split off as the cut, and
 * cost and count are taken from what remains. Costs and document joins are derived from the
 * argument list before it is moved into the result, an order that must be kept. diff and
 * gapped_sequence skip the check and rely on the caller's arguments.
 */
#include "algebra/operators.h"

#include <algorithm>
#include <utility>

#include "algebra/group_stream.h"
#include "algebra/lead_stream.h"
#include "algebra/positional_stream.h"
#include "base/assert.h"

namespace korvel::algebra::ops {

namespace {

using Stream = std::unique_ptr<WindowStream>;

// The limit is spelled out here but enforced through dsl::OP_ARGS_MAX, so the two have to change
// together.
constexpr std::string_view TOO_MANY = "at most 256 arguments (PositionWindow limit)";
constexpr std::string_view WRONG_NUMBER = "wrong number of arguments for this operator";

bool takes(OpKind kind, size_t count) {
  switch (kind) {
    case OpKind::Diff:
      return count == 2;
    case OpKind::Succ:
    case OpKind::Pred:
      return count == 1;
    case OpKind::Between:
      return count == 2 || count == 3;
    default:
      // The struct kinds spend their first argument on the cut and need a second one to have
      // anything to match.
      return count >= (dsl::is_struct_kind(kind) ? 2 : 1);
  }
}

bool cheaper(const Stream& a, const Stream& b) { return a->cost() < b->cost(); }

// The list must not be empty, since the result of min_element is dereferenced. In make_operator
// this holds because takes leaves at least one argument after the cut.
uint64_t smallest_cost(const StreamList& arguments) {
  return (*std::min_element(arguments.begin(), arguments.end(), cheaper))->cost();
}

// The documents that enough arguments hold, each with one window that stands for all of it.
template <typename Documents>
class ContainsStream final : public WindowStream {
 public:
  // Moving the list leaves the streams themselves at their addresses, and holding it keeps them
  // alive for as long as the join built over them.
  ContainsStream(uint64_t cost, StreamList arguments, Documents documents)
      : WindowStream(cost), arguments_(std::move(arguments)), documents_(std::move(documents)) {}

 protected:
  uint32_t find_doc(uint32_t target) override { return documents_.seek(target); }
  // The span points at a static constant, so it stays valid without a buffer.
  WindowList load_windows() override { return {.starts = std::span(&FIRST_POSITION, 1)}; }

 private:
  static constexpr uint32_t FIRST_POSITION = 1;

  StreamList arguments_;
  Documents documents_;
};

template <typename Documents>
Stream make_contains(uint64_t cost, StreamList arguments, Documents documents) {
  return std::make_unique<ContainsStream<Documents>>(cost, std::move(arguments),
                                                     std::move(documents));
}

template <typename Matcher>
Stream make_positional(uint64_t cost, StreamList arguments, Stream cut, Matcher matcher) {
  return std::make_unique<PositionalStream<Matcher>>(cost, std::move(arguments), std::move(cut),
                                                     std::move(matcher));
}

// Negates in unsigned arithmetic because the smallest int32_t has no positive counterpart:
// -2147483648 gives 2147483648 without overflow.
uint32_t magnitude(int32_t range) {
  return range < 0 ? 0 - static_cast<uint32_t>(range) : static_cast<uint32_t>(range);
}

Stream make_ranged(OpKind kind, uint64_t cost, StreamList arguments, Stream cut, int32_t range) {
  const bool ordered = kind == OpKind::Chain || kind == OpKind::Sequence;
  const bool distinct = kind == OpKind::Sequence || kind == OpKind::Within;
  // Moves the arguments and the cut out of the enclosing call, so it may run only once. It is
  // generic because each matcher gives a different stream type.
  const auto make = [&](auto matcher) {
    if (range < 0) {
      return make_positional(cost, std::move(arguments), std::move(cut),
                             MirroredMatcher(std::move(matcher), ordered));
    }
    return make_positional(cost, std::move(arguments), std::move(cut), std::move(matcher));
  };
  return ordered ? make(ChainMatcher(magnitude(range), distinct))
                 : make(InRangeMatcher(magnitude(range), distinct));
}

OpKind without_cut(OpKind kind) {
  switch (kind) {
    case OpKind::InRangeStruct:
      return OpKind::InRange;
    case OpKind::WithinStruct:
      return OpKind::Within;
    case OpKind::ChainStruct:
      return OpKind::Chain;
    case OpKind::SequenceStruct:
      return OpKind::Sequence;
    default:
      return kind;
  }
}

// The number of arguments is legal.
Stream make_operator(OpKind kind, StreamList arguments, int32_t range, uint64_t k) {
  // Stays null for the kinds without a cut.
  Stream cut;
  if (dsl::is_struct_kind(kind)) {
    cut = std::move(arguments.front());
    arguments.erase(arguments.begin());
    kind = without_cut(kind);
  }
  const uint64_t smallest = smallest_cost(arguments);
  const size_t count = arguments.size();

  switch (kind) {
    case OpKind::Union: {
      // A union has at least the documents of its largest argument. The value is read in a
      // statement of its own because the next one moves the list.
      const uint64_t largest =
          (*std::max_element(arguments.begin(), arguments.end(), cheaper))->cost();
      return std::make_unique<GroupStream>(largest, std::move(arguments), 1);
    }
    case OpKind::Intersect:
      // When all arguments must take part, their starts have to coincide, which a matcher can
      // test. Any other k needs counting, where 0 is raised to 1 and a k above the count finds
      // nothing.
      if (k == count) {
        return make_positional(smallest, std::move(arguments), nullptr, AlignedMatcher(0));
      }
      return std::make_unique<GroupStream>(smallest, std::move(arguments),
                                           std::max<uint64_t>(k, 1));
    case OpKind::Contains: {
      if (k == count) {
        // Built while the list is still filled; the next statement moves it away.
        const Conjunction documents(arguments);
        return make_contains(smallest, std::move(arguments), documents);
      }
      const Quorum documents(arguments, k);
      return make_contains(smallest, std::move(arguments), documents);
    }
    case OpKind::SequenceImm:
      return make_positional(smallest, std::move(arguments), nullptr, AdjacentMatcher());
    case OpKind::Diff:
      return diff(std::move(arguments[0]), std::move(arguments[1]));
    case OpKind::Succ:
    case OpKind::Pred:
      return std::make_unique<ShiftStream>(std::move(arguments[0]), kind == OpKind::Succ);
    case OpKind::Between:
      return std::make_unique<BetweenStream>(std::move(arguments));
    // Left are inrange, within, chain and sequence, with or without a cut.
    default:
      return make_ranged(kind, smallest, std::move(arguments), std::move(cut), range);
  }
}

}  // namespace

std::expected<Stream, AlgebraError> build_operator(OpKind kind, StreamList arguments, int32_t range,
                                                   uint64_t k) {
  const uint64_t count = arguments.size();
  if (count > dsl::OP_ARGS_MAX || !takes(kind, count)) {
    // The limit is named first: 257 arguments to diff are reported as too many, not as the wrong
    // number.
    const std::string_view reason = count > dsl::OP_ARGS_MAX ? TOO_MANY : WRONG_NUMBER;
    return std::unexpected(AlgebraError{IllegalArity{dsl::op_kind_name(kind), count, reason}});
  }
  return make_operator(kind, std::move(arguments), range, k);
}

std::expected<Stream, AlgebraError> new_operator(OpKind kind, StreamList arguments, int32_t range,
                                                 uint64_t k) {
  // An empty list leaves k at 0 and is then refused by build_operator.
  if (k == 0 && (kind == OpKind::Intersect || kind == OpKind::Contains)) k = arguments.size();
  return build_operator(kind, std::move(arguments), range, k);
}

std::expected<Stream, AlgebraError> contains(StreamList arguments, uint64_t k) {
  return new_operator(OpKind::Contains, std::move(arguments), 0, k);
}

std::expected<Stream, AlgebraError> union_of(StreamList arguments) {
  // The k of 0 has no effect, as a union asks for one argument in any case.
  return build_operator(OpKind::Union, std::move(arguments), 0, 0);
}

Stream diff(Stream a, Stream b) { return std::make_unique<DiffStream>(std::move(a), std::move(b)); }

Stream gapped_sequence(StreamList arguments, std::vector<Gap> gaps) {
  // Three arguments take two gaps. The condition also rules out an empty list, which smallest_cost
  // could not handle.
  KORVEL_ASSERT(arguments.size() == gaps.size() + 1, "a gap between every two arguments");
  const uint64_t cost = smallest_cost(arguments);
  return make_positional(cost, std::move(arguments), nullptr, GapMatcher(std::move(gaps)));
}

}  // namespace korvel::algebra::ops
