/*
 * Checks the operators against hand-written results and against a slow model on random documents.
 * Arguments are written as tables from document to windows; streams wraps them for an operator,
 * and drain reads its result back into such a table, so whole results compare with one equality.
 * An operator owns its streams and draining uses them up, so new ones are made from the tables for
 * each operator built. Further tests cover cost estimates, running time on repeated words and the
 * order in which a stream may be moved.
 */
#include "algebra/operators.h"

#include <map>
#include <random>
#include <set>
#include <string>
#include <vector>

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algebra/position_list_stream.h"

namespace korvel::algebra {
namespace {

using dsl::OpKind;
using testing::ElementsAre;
using testing::IsEmpty;

// With the default width, {5} is a single window at position 5. Equality includes the captures and
// their order, so an operator that delivers them unsorted fails.
struct Window {
  uint32_t start;
  uint32_t len = 1;
  std::vector<Capture> captures = {};

  bool operator==(const Window&) const = default;
};

// GoogleTest finds this by its name and argument type and uses it to show windows in failure
// messages.
void PrintTo(const Window& window, std::ostream* out) {
  *out << "{" << window.start << ", " << window.len;
  for (const Capture& c : window.captures) {
    *out << " " << c.capture_id << ":" << c.start << "-" << c.last;
  }
  *out << "}";
}

using Documents = std::map<uint32_t, std::vector<Window>>;

// Delivers what a table says.
class TableStream final : public WindowStream {
 public:
  explicit TableStream(Documents documents)
      : WindowStream(documents.size()), documents_(std::move(documents)) {}

 protected:
  // Leaves at_ on the document found, where load_windows picks it up. A target between two
  // documents lands on the later one.
  uint32_t find_doc(uint32_t target) override {
    at_ = documents_.lower_bound(target);
    return at_ == documents_.end() ? NO_DOCUMENT : at_->first;
  }
  WindowList load_windows() override {
    buffer_.clear();
    // Needs a find_doc before it that found a document; at the end of the table at_ must not be
    // dereferenced.
    for (const Window& window : at_->second) {
      buffer_.append(window.start, window.len, window.captures);
    }
    return buffer_.view();
  }

 private:
  Documents documents_;
  Documents::iterator at_;
  WindowBuffer buffer_;
};

// Copies the tables, so a test can build several operators from the same arguments.
StreamList streams(const std::vector<Documents>& arguments) {
  StreamList list;
  for (const Documents& documents : arguments) {
    list.push_back(std::make_unique<TableStream>(documents));
  }
  return list;
}

// The copies own their captures and remain usable after the stream has moved on.
std::vector<Window> copy(const WindowList& list) {
  std::vector<Window> windows;
  for (size_t i = 0; i < list.size(); ++i) {
    const auto captures = list.captures_of(i);
    windows.push_back({list.starts[i], list.len(i), {captures.begin(), captures.end()}});
  }
  return windows;
}

// A document delivered without windows still gets an entry, so a stream that stops at a document
// it has no match in differs from the expected table.
Documents drain(WindowStream& stream) {
  Documents found;
  for (uint32_t doc = stream.seek_doc(0); doc != NO_DOCUMENT; doc = stream.seek_doc(doc + 1)) {
    found[doc] = copy(stream.windows());
  }
  return found;
}

// The windows that an operator finds in one document in which its arguments have the given ones.
std::vector<Window> windows_of(OpKind kind, int32_t range, uint64_t k,
                               const std::vector<std::vector<Window>>& arguments) {
  std::vector<Documents> documents;
  for (const auto& windows : arguments) {
    // An argument without windows becomes a stream without documents, since a stream offers only
    // documents in which it has a window. The 7 is arbitrary, but has to agree with the lookup
    // below.
    documents.push_back(windows.empty() ? Documents() : Documents{{7, windows}});
  }
  auto stream = ops::build_operator(kind, streams(documents), range, k).value();
  const Documents found = drain(*stream);
  // A result in any other document makes at throw instead of passing unnoticed.
  return found.empty() ? std::vector<Window>() : found.at(7);
}

TEST(Operators, Windows) {
  using enum OpKind;
  // Some rows worked out: inrange over starts 4 and 7 needs a range of 3, and its window is 7 - 4
  // + 1 = 4 wide. Within cannot seat both arguments on 3, so it takes 3 and 6, while chain may use
  // 3 twice and stays one wide. In the last row the chain from 8 to 12 has the cut at 10 inside
  // and is dropped; the one from 10 to 12 remains, because a cut at the very start does not count.
  const struct {
    OpKind kind;
    // Matters only to inrange, within, chain, sequence and their struct forms.
    int32_t range;
    // Matters only to intersect and contains. build_operator does not replace a 0, so intersect of
    // 5 and 2 with k 0 finds both.
    uint64_t k;
    std::vector<std::vector<Window>> arguments;
    std::vector<Window> expected;
  } cases[] = {
      {Intersect, 0, 2, {{{5}, {9}}, {{5}}, {{2}}}, {{5}}},
      {Intersect, 0, 3, {{{5}, {9}}, {{5}}, {{2}}}, {}},
      {Intersect, 0, 0, {{{5}}, {{2}}}, {{2}, {5}}},
      {Intersect, 0, 5, {{{5}}, {{5}}}, {}},
      {Union, 0, 0, {{{3, 2}}, {{3}, {8, 4}}}, {{3}, {8}}},
      {Diff, 0, 0, {{{3, 2}, {4}, {9}}, {{4}, {7}}}, {{3}, {9}}},
      {Contains, 0, 2, {{{5}}, {}, {{9, 3}}}, {{1}}},
      {Contains, 0, 3, {{{5}}, {}, {{9, 3}}}, {}},
      {Succ, 0, 0, {{{1}, {NO_DOCUMENT}}}, {{2}}},
      {Pred, 0, 0, {{{1}, {7, 3}}}, {{6}}},
      {Pred, 0, 0, {{{1}}}, {}},
      {Between, 0, 0, {{{2}, {5}, {9}}, {{3}, {7}}}, {{5}}},
      {Between, 0, 0, {{{2}, {5}, {9}}, {{3}}, {{6}, {10}}}, {{5}, {9}}},
      {InRange, 2, 0, {{{4}}, {{7}}}, {}},
      {InRange, 3, 0, {{{4}}, {{7}}}, {{4, 4}}},
      {InRange, 0, 0, {{{4}}, {{4}}}, {{4}}},
      {Within, 5, 0, {{{3}}, {{3}, {6}}}, {{3, 4}}},
      {Within, 5, 0, {{{3}}, {{3}}}, {}},
      {Chain, 4, 0, {{{3}}, {{3}, {6}}}, {{3}}},
      {Sequence, 4, 0, {{{3}}, {{3}, {6}}}, {{3, 4}}},
      {Sequence, 4, 0, {{{3}, {8}}, {{5}, {6}}}, {{3, 3}}},
      {SequenceImm, 0, 0, {{{4, 2}}, {{6}}}, {{4, 3}}},
      {SequenceImm, 0, 0, {{{4, 2}}, {{5}, {7}}}, {}},
      {ChainStruct, 9, 0, {{{10}}, {{8}, {10}}, {{12}}}, {{10, 3}}},
  };
  for (const auto& [kind, range, k, arguments, expected] : cases) {
    SCOPED_TRACE(fmt::format("{} range {} k {} of {} arguments", op_kind_name(kind), range, k,
                             arguments.size()));
    EXPECT_EQ(windows_of(kind, range, k, arguments), expected);
  }
}

TEST(Operators, RefuseWrongNumbersOfArguments) {
  const struct {
    OpKind kind;
    size_t count;
    // Empty where the number of arguments is accepted.
    std::string_view message;
  } cases[] = {
      {OpKind::Union, 256, ""},
      {OpKind::Union, 257,
       "operator union: illegal arity 257 (at most 256 arguments (PositionWindow limit))"},
      {OpKind::Diff, 3,
       "operator diff: illegal arity 3 (wrong number of arguments for this operator)"},
      {OpKind::Union, 0,
       "operator union: illegal arity 0 (wrong number of arguments for this operator)"},
      {OpKind::Between, 3, ""},
      {OpKind::Between, 4,
       "operator between: illegal arity 4 (wrong number of arguments for this operator)"},
      {OpKind::Succ, 2,
       "operator succ: illegal arity 2 (wrong number of arguments for this operator)"},
      {OpKind::InRangeStruct, 2, ""},
      {OpKind::InRangeStruct, 1,
       "operator inrange_struct: illegal arity 1 (wrong number of arguments for this operator)"},
  };
  for (const auto& [kind, count, message] : cases) {
    // Tables without documents are enough, because only the number of arguments is under test.
    const auto built = ops::build_operator(kind, streams(std::vector<Documents>(count)), 0, 0);
    EXPECT_EQ(built ? "" : built.error().message(), message);
  }
}

TEST(Operators, ZeroCountStandsForAllArgumentsInQueries) {
  // Document 1 has position 5 in both arguments and document 2 is in the first only, so all
  // arguments agree in document 1 alone, while any one of them is enough for both.
  const std::vector<Documents> arguments = {{{1, {{5}}}, {2, {{6}}}}, {{1, {{5}}}}};
  const auto all = ops::new_operator(OpKind::Intersect, streams(arguments), 0, 0);
  EXPECT_EQ(drain(**all), (Documents{{1, {{5}}}}));
  const auto any = ops::build_operator(OpKind::Intersect, streams(arguments), 0, 0);
  EXPECT_EQ(drain(**any), (Documents{{1, {{5}}}, {2, {{6}}}}));
  EXPECT_EQ(drain(**ops::contains(streams(arguments), 0)), (Documents{{1, {{1}}}}));
}

TEST(Operators, EstimateTheirSize) {
  const Documents three = {{1, {{1}}}, {2, {{1}}}, {3, {{1}}}};
  const Documents two = {{1, {{1}}}, {2, {{1}}}};
  const Documents one = {{1, {{1}}}};
  const auto cost = [](OpKind kind, const std::vector<Documents>& arguments) {
    return ops::build_operator(kind, streams(arguments), 0, 1).value()->cost();
  };
  EXPECT_EQ(cost(OpKind::Union, {two, three, one}), 3u);
  EXPECT_EQ(cost(OpKind::Intersect, {two, three, one}), 1u);
  EXPECT_EQ(cost(OpKind::Diff, {two, three}), 2u);
  // The first argument is the cut and does not count, which leaves the smaller of 3 and 2.
  EXPECT_EQ(cost(OpKind::InRangeStruct, {one, three, two}), 2u);
}

// `within` seats its arguments on different positions. Asking for a word more often than it occurs
// nearby must not try all seatings.
TEST(Operators, RepeatedArgumentsOfWithinTakeLinearTime) {
  constexpr uint32_t LENGTH = 100'000;
  std::vector<uint32_t> positions;
  // Gives 1, 4, 7 and so on up to 99997, which makes 33333 positions.
  for (uint32_t position = 1; position < LENGTH; position += 3) positions.push_back(position);
  const auto search = [&](uint32_t range) {
    StreamList arguments;
    for (int i = 0; i < 200; ++i) {
      PostingListBuilder postings;
      postings.append(0, positions);
      arguments.push_back(std::make_unique<PositionListStream>(std::move(postings)));
    }
    return ops::build_operator(OpKind::Within, std::move(arguments), range, 0).value();
  };
  // Two hundred different positions three apart span 199 steps, or 597. A range of 596 is one too
  // small, so no window exists although each argument has thousands of positions.
  EXPECT_EQ(search(3 * 199 - 1)->seek_doc(0), NO_DOCUMENT);
  const auto found = search(3 * 199);
  ASSERT_EQ(found->seek_doc(0), 0u);
  // A window starts at each position that has 199 more behind it: 33333 - 199 = 33134. Its width
  // counts both ends, hence 598.
  EXPECT_EQ(found->window_count(), positions.size() - 199);
  EXPECT_EQ(found->window_len(), 3 * 199 + 1);
}

TEST(Operators, MoveForwardOnlyAndRestartTheirWindows) {
  const auto phrase = ops::build_operator(OpKind::SequenceImm,
                                          streams({{{1, {{4}, {9}}}, {3, {{1}}}, {8, {{2}}}},
                                                   {{1, {{5}, {10}}}, {3, {{3}}}, {8, {{3}}}}}),
                                          0, 0)
                          .value();
  // Before the first seek a stream is on no document and has no windows.
  EXPECT_EQ(phrase->doc(), NO_DOCUMENT);
  EXPECT_EQ(phrase->window_count(), 0u);
  EXPECT_EQ(phrase->seek_doc(0), 1u);
  // Skips the window at 4 and stops at the first one starting at 5 or later.
  EXPECT_EQ(phrase->advance_window(5), 9u);
  EXPECT_EQ(phrase->window_len(), 2u);
  // Seeking the document the stream is already on keeps it there but goes back to its first
  // window, at 4.
  EXPECT_EQ(phrase->seek_doc(1), 1u);
  EXPECT_EQ(phrase->window_start(), 4u);
  EXPECT_EQ(phrase->seek_doc(2), 8u) << "document 3 holds both words, but not side by side";
  EXPECT_EQ(phrase->seek_doc(9), NO_DOCUMENT);
  // Once the end is reached, a smaller target does not bring the stream back.
  EXPECT_EQ(phrase->seek_doc(0), NO_DOCUMENT);
}

TEST(Operators, UnionsOfManyStreamsDeliverEveryDocument) {
  // A fixed seed, so the test runs on the same documents each time. The 256 arguments are the most
  // an operator takes.
  std::mt19937 random(5);
  std::vector<Documents> arguments(256);
  Documents expected;
  for (Documents& documents : arguments) {
    for (int i = 0; i < 5; ++i) {
      const uint32_t doc = random() % 400;
      // The position follows from the document number, so arguments that share a document agree on
      // its window: document 20 has 1 + 20 % 9 = 3 in each. The union must merge them into one.
      documents[doc] = {{1 + doc % 9}};
      expected[doc] = {{1 + doc % 9}};
    }
  }
  EXPECT_EQ(drain(**ops::union_of(streams(arguments))), expected);
}

// Kept far below the bound of 100 up to which the model searches.
constexpr uint32_t POSITIONS = 15;

// A slow evaluation by definition, to compare random cases with.
class Model {
 public:
  // Takes the windows of one document, a list for each argument. An instance is good for a single
  // evaluate, as found_ is filled by it and then emptied of its windows.
  Model(std::vector<std::vector<Window>> arguments, int32_t range, uint64_t k)
      : arguments_(std::move(arguments)), range_(range), k_(k) {}

  std::vector<Window> evaluate(OpKind kind) {
    switch (kind) {
      case OpKind::Intersect:
        // Reads a k of 0 as 1, just as build_operator does.
        group(std::max<uint64_t>(k_, 1));
        break;
      case OpKind::Union:
        group(1);
        break;
      case OpKind::Diff:
        for (const Window& window : arguments_[0]) {
          // Only starts are compared: a window from 3 to 4 survives a second argument that starts
          // at 4.
          if (!starts(1).contains(window.start)) add({{0, window.start}}, window.start);
        }
        break;
      case OpKind::Contains: {
        size_t count = 0;
        for (const auto& windows : arguments_) count += !windows.empty();
        if (count >= std::max<uint64_t>(k_, 1)) add({}, 1);
        break;
      }
      case OpKind::Succ:
      case OpKind::Pred:
        for (const Window& window : arguments_[0]) {
          if (kind == OpKind::Succ) add({{0, window.start}}, window.start + 1);
          // Position 1 has nothing before it.
          if (kind == OpKind::Pred && window.start > 1) {
            add({{0, window.start}}, window.start - 1);
          }
        }
        break;
      case OpKind::Between:
        for (const Window& window : arguments_[0]) {
          const auto before = starts(1);
          // With two arguments this is argument 1 again, which then stands on both sides.
          const auto after = starts(arguments_.size() - 1);
          // The smallest start on the one side and the largest on the other decide it: for 5
          // between 3 and 7, 3 < 5 < 7 holds.
          if (!before.empty() && !after.empty() && *before.begin() < window.start &&
              window.start < *after.rbegin()) {
            add({{0, window.start}}, window.start);
          }
        }
        break;
      case OpKind::SequenceImm:
        for (const Window& window : arguments_[0]) {
          adjoin({{0, window.start}}, window.start, window.start + window.len);
        }
        break;
      default:
        positional(kind);
    }
    std::vector<Window> windows;
    // The map yields the windows by ascending start, one for each, which is also the order
    // expected of a stream.
    for (auto& [start, window] : found_) windows.push_back(std::move(window));
    return windows;
  }

 private:
  using Parts = std::vector<std::pair<size_t, uint32_t>>;  // argument, start of its window

  std::set<uint32_t> starts(size_t argument) const {
    std::set<uint32_t> starts;
    for (const Window& window : arguments_[argument]) starts.insert(window.start);
    return starts;
  }

  // Collects the captures of the argument windows named in parts and records the result under its
  // start.
  void add(const Parts& parts, uint32_t first, uint32_t len = 1) {
    std::vector<Capture> captures;
    for (const auto& [argument, start] : parts) {
      for (const Window& window : arguments_[argument]) {
        if (window.start != start) continue;
        captures.insert(captures.end(), window.captures.begin(), window.captures.end());
      }
    }
    // The set sorts the captures and drops duplicates, the form in which operators have to deliver
    // them.
    const std::set<Capture> ordered(captures.begin(), captures.end());
    captures.assign(ordered.begin(), ordered.end());
    const auto [at, added] = found_.try_emplace(first, Window{first, len, captures});
    // Of several windows with the same start the shortest is kept; between equal widths the
    // earlier one stays.
    if (!added && len < at->second.len) at->second = {first, len, captures};
  }

  // An argument adds at most one part per position, so the number of parts is the number of
  // arguments starting there.
  void group(size_t need) {
    for (uint32_t position = 1; position < 100; ++position) {
      Parts parts;
      for (size_t i = 0; i < arguments_.size(); ++i) {
        if (starts(i).contains(position)) parts.emplace_back(i, position);
      }
      if (parts.size() >= need) add(parts, position);
    }
  }

  // Recurses one argument at a time, where next is the position at which the coming window must
  // begin. For {4, 2} followed by {6}, next goes from 6 to 7 and the width is 7 - 4 = 3.
  void adjoin(Parts parts, uint32_t first, uint32_t next) {
    if (parts.size() == arguments_.size()) return add(parts, first, next - first);
    for (const Window& window : arguments_[parts.size()]) {
      if (window.start != next) continue;
      parts.emplace_back(parts.size(), next);
      // Returning at the first match is enough because the starts within an argument differ.
      return adjoin(parts, first, next + window.len);
    }
  }

  // Tries every anchor with growing ends and takes the first span the members can be seated in.
  // Negative ranges run through the same search on mirrored positions.
  void positional(OpKind kind) {
    const bool scoped = dsl::is_struct_kind(kind);
    // Depends on the numbering in OpKind, where a struct kind must come five after its plain form.
    if (scoped) kind = static_cast<OpKind>(static_cast<int>(kind) - 5);
    std::vector<size_t> members;
    for (size_t i = scoped ? 1 : 0; i < arguments_.size(); ++i) members.push_back(i);
    const bool ordered = kind == OpKind::Chain || kind == OpKind::Sequence;
    const bool distinct = kind == OpKind::Within || kind == OpKind::Sequence;
    const bool mirrored = range_ < 0;
    // Seen from the end of the document, the last argument comes first.
    if (mirrored && ordered) std::reverse(members.begin(), members.end());

    constexpr uint32_t MIRROR = 100;
    std::vector<std::set<uint32_t>> places;
    for (const size_t member : members) {
      places.emplace_back();
      for (const uint32_t start : starts(member)) {
        // Position 15 becomes 85 and 12 becomes 88, so going backwards in the document is going
        // upwards here.
        places.back().insert(mirrored ? MIRROR - start : start);
      }
    }
    const uint32_t range = static_cast<uint32_t>(std::abs(range_));
    for (uint32_t anchor = 1; anchor < MIRROR; ++anchor) {
      for (uint32_t end = anchor; end <= anchor + range; ++end) {
        std::vector<uint32_t> chosen;
        if (!choose(places, anchor, end, ordered, distinct, chosen)) continue;
        Parts parts;
        for (size_t i = 0; i < members.size(); ++i) {
          parts.emplace_back(members[i], mirrored ? MIRROR - chosen[i] : chosen[i]);
        }
        // Mirroring swaps the ends: anchor 85 and end 88 give the window from 12 to 15.
        const uint32_t first = mirrored ? MIRROR - end : anchor;
        const uint32_t last = first + end - anchor;
        bool cut = false;
        if (scoped) {
          // A cut exactly on the first position leaves the window intact, one on the last position
          // does not.
          for (const uint32_t start : starts(0)) cut |= first < start && start <= last;
        }
        if (!cut) add(parts, first, end - anchor + 1);
        // Stops even after a cut, since a wider window from the same anchor would contain that cut
        // too.
        break;
      }
    }
  }

  // One place in [anchor, end] a member, both ends taken; the first members choose first.
  static bool choose(const std::vector<std::set<uint32_t>>& places, uint32_t anchor, uint32_t end,
                     bool ordered, bool distinct, std::vector<uint32_t>& chosen) {
    if (chosen.size() == places.size()) {
      const auto taken = [&](uint32_t place) {
        return std::find(chosen.begin(), chosen.end(), place) != chosen.end();
      };
      // Without this a span wider than its members would pass, and windows would not be tight.
      return taken(anchor) && taken(end);
    }
    for (const uint32_t place : places[chosen.size()]) {
      if (place < anchor || place > end) continue;
      if (ordered && chosen.empty() && place != anchor) continue;
      // Equal neighbours are fine for chain, while sequence has to move on by at least one.
      if (ordered && !chosen.empty() && place < chosen.back() + (distinct ? 1 : 0)) continue;
      if (distinct && std::find(chosen.begin(), chosen.end(), place) != chosen.end()) continue;
      chosen.push_back(place);
      if (choose(places, anchor, end, ordered, distinct, chosen)) return true;
      // Takes the place back before trying the next, so chosen is unchanged when the search fails.
      chosen.pop_back();
    }
    return false;
  }

  std::vector<std::vector<Window>> arguments_;
  int32_t range_;
  uint64_t k_;
  std::map<uint32_t, Window> found_;
};

// Windows of random widths in four documents of fifteen positions.
Documents random_documents(std::mt19937& random, bool captures) {
  Documents documents;
  const bool wide = random() % 3 == 0;
  for (uint32_t doc = 0; doc < 4; ++doc) {
    std::vector<Window> windows;
    // From 2 to 5, so between a half and a fifth of the positions become starts.
    const uint32_t rarity = 2 + random() % 4;
    for (uint32_t start = 1; start <= POSITIONS; ++start) {
      if (random() % rarity != 0) continue;
      windows.push_back({start, wide ? 1 + static_cast<uint32_t>(random() % 3) : 1});
      // In any order: a named sub-query adds its own capture behind those inside.
      for (uint16_t id = 3; captures && id > random() % 4; --id) {
        // Ids run downwards from 3 and stop at random, which puts the captures of a window out of
        // order on purpose.
        windows.back().captures.push_back({start, start + id, id});
      }
    }
    // As in windows_of, a document without windows must not appear in the table.
    if (!windows.empty()) documents[doc] = windows;
  }
  return documents;
}

TEST(Operators, AgreeWithTheirDefinition) {
  // Differs from run to run; the trace prints it with the round, so a failure can be repeated.
  const uint32_t seed = std::random_device()();
  std::mt19937 random(seed);
  for (int round = 0; round < 5000; ++round) {
    const auto kind = static_cast<OpKind>(random() % dsl::OP_KIND_COUNT);
    size_t count = 1 + random() % 4;
    // These corrections keep the number of arguments legal, without which value() below would
    // throw.
    if (kind == OpKind::Diff) count = 2;
    if (kind == OpKind::Succ || kind == OpKind::Pred) count = 1;
    if (kind == OpKind::Between) count = 2 + random() % 2;
    if (dsl::is_struct_kind(kind)) ++count;

    std::vector<Documents> arguments(count);
    for (Documents& documents : arguments) documents = random_documents(random, random() % 3 == 0);
    // Repeats an argument now and then, the case where seating on different positions matters.
    if (random() % 4 == 0) arguments.back() = arguments[random() % count];
    // Gives 0 to 8, or -8 to 0 in a quarter of the rounds.
    const auto range = static_cast<int32_t>(random() % 9) - (random() % 4 == 0 ? 8 : 0);
    // Reaches from 0 to one more than the number of arguments, so both odd ends are covered.
    const uint64_t k = random() % (count + 2);
    SCOPED_TRACE(fmt::format("seed {} round {}: {} of {} arguments, range {} k {}", seed, round,
                             op_kind_name(kind), count, range, k));

    Documents expected;
    for (uint32_t doc = 0; doc < 4; ++doc) {
      std::vector<std::vector<Window>> in_document;
      for (const Documents& documents : arguments) {
        const auto at = documents.find(doc);
        in_document.push_back(at == documents.end() ? std::vector<Window>() : at->second);
      }
      auto windows = Model(in_document, range, k).evaluate(kind);
      if (!windows.empty()) expected[doc] = std::move(windows);
    }
    const auto stream = ops::build_operator(kind, streams(arguments), range, k).value();
    ASSERT_EQ(drain(*stream), expected);
  }
}

TEST(Operators, GapsStandForArbitraryPositions) {
  const uint32_t seed = std::random_device()();
  std::mt19937 random(seed);
  // As an argument of sequence_imm this matches any one position, so a gap of two is written as
  // two copies of it.
  Documents every_position;
  for (uint32_t doc = 0; doc < 4; ++doc) {
    for (uint32_t start = 1; start <= POSITIONS + 3; ++start)
      every_position[doc].push_back({start});
  }
  for (int round = 0; round < 2000; ++round) {
    SCOPED_TRACE(fmt::format("seed {} round {}", seed, round));
    const bool varying = random() % 2 == 0;
    // Captures are left out when the gaps vary, as gapped_sequence requires.
    const std::vector<Documents> elements = {random_documents(random, !varying),
                                             random_documents(random, !varying),
                                             random_documents(random, !varying)};
    std::vector<Gap> gaps(2);
    for (auto& [least, most] : gaps) {
      least = random() % 3;
      most = least + (varying ? random() % 3 : 0);
    }

    StreamList alternatives;
    // Builds a plain sequence for each pair of lengths: gaps of 1 to 2 and 0 to 1 make four
    // alternatives.
    for (uint32_t first = gaps[0].least; first <= gaps[0].most; ++first) {
      for (uint32_t second = gaps[1].least; second <= gaps[1].most; ++second) {
        std::vector<Documents> sequence = {elements[0]};
        sequence.insert(sequence.end(), first, every_position);
        sequence.push_back(elements[1]);
        sequence.insert(sequence.end(), second, every_position);
        sequence.push_back(elements[2]);
        alternatives.push_back(
            ops::build_operator(OpKind::SequenceImm, streams(sequence), 0, 0).value());
      }
    }
    auto gapped = ops::gapped_sequence(streams(elements), gaps);
    if (varying) {
      // The alternatives may differ in width for the same start. Sending both sides through a
      // union reduces their windows to one position, so only the starts are compared.
      StreamList single;
      single.push_back(std::move(gapped));
      ASSERT_EQ(drain(**ops::union_of(std::move(single))),
                drain(**ops::union_of(std::move(alternatives))));
    } else {
      // With fixed gaps there is exactly one alternative, so widths and captures have to agree as
      // well.
      ASSERT_EQ(drain(*gapped), drain(*alternatives.front()));
    }
  }
}

}  // namespace
}  // namespace korvel::algebra
