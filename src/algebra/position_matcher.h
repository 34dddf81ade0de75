// What the positional operators look for inside one document: places where one window of every
// argument stands in the right relation to the others. Each matcher goes through the places in
// ascending order and finds them one at a time, so whoever only asks whether there is any pays for
// one.
//
// begin() takes the windows of all arguments in the document; none may be empty, and they must stay
// in place until the next begin(). After next() has returned true, chosen(i) is the index of the
// window that argument i contributes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "algebra/distinct_positions.h"
#include "algebra/start_cursor.h"
#include "algebra/window_stream.h"

namespace korvel::algebra {

using ArgumentWindows = std::span<const WindowList* const>;

struct PositionMatch {
  uint32_t start;
  uint32_t len;
};

class PositionMatcher {
 public:
  void begin(ArgumentWindows arguments);
  size_t chosen(size_t argument) const { return cursors_[argument].at; }

 protected:
  std::vector<StartCursor> cursors_;
};

// Every argument has a window `step` positions after that of the argument before it: phrases of
// plain words (step 1), several conditions on one token (step 0).
class AlignedMatcher : public PositionMatcher {
 public:
  explicit AlignedMatcher(uint32_t step) : step_(step) {}

  void begin(ArgumentWindows arguments);
  bool next(PositionMatch& match);

 private:
  bool others_match(uint32_t start);

  uint32_t step_;
  size_t lead_ = 0;       // the argument with the fewest windows
  size_t second_ = 0;     // the one with the next fewest; the lead itself when it is alone
  bool matched_ = false;  // the lead's window has been delivered
};

// Every argument begins where the window of the one before it ends.
class AdjacentMatcher {
 public:
  void begin(ArgumentWindows arguments);
  bool next(PositionMatch& match);
  size_t chosen(size_t argument) const {
    return one_wide_ ? aligned_.chosen(argument) : chosen_[argument];
  }

 private:
  bool next_of_any_width(PositionMatch& match);

  AlignedMatcher aligned_{1};  // for documents where all windows are one position wide
  bool one_wide_ = false;
  ArgumentWindows arguments_;
  std::vector<size_t> chosen_;
  size_t first_ = 0;  // the first argument's next window
};

// How many positions may lie between the windows of two neighbouring arguments.
struct Gap {
  uint32_t least;
  uint32_t most;

  friend bool operator==(const Gap&, const Gap&) = default;
};

// The windows of the arguments follow each other at these distances. Of several matches with the
// same start it finds the shortest; which windows make it up is known only where no gap varies.
class GapMatcher : public PositionMatcher {
 public:
  // One gap between every two arguments, which are at least two.
  explicit GapMatcher(std::vector<Gap> gaps) : gaps_(std::move(gaps)) {}

  void begin(ArgumentWindows arguments);
  bool next(PositionMatch& match);
  size_t chosen(size_t argument) const { return chosen_[argument]; }

 private:
  uint64_t shortest_end(size_t argument, uint64_t end);

  std::vector<Gap> gaps_;
  ArgumentWindows arguments_;
  std::vector<size_t> chosen_;
  bool matched_ = false;
};

// The arguments start in order, the last at most `range` after the first. With `strict` no two of
// them share a start.
class ChainMatcher : public PositionMatcher {
 public:
  ChainMatcher(uint32_t range, bool strict) : range_(range), strict_(strict) {}

  void begin(ArgumentWindows arguments);
  bool next(PositionMatch& match);

 private:
  uint32_t range_;
  bool strict_;
  bool matched_ = false;
};

// The arguments start in any order within `range` of the first. With `distinct` no two of them
// share a start.
class InRangeMatcher : public PositionMatcher {
 public:
  InRangeMatcher(uint32_t range, bool distinct) : range_(range), distinct_(distinct) {}

  void begin(ArgumentWindows arguments);
  bool next(PositionMatch& match);
  size_t chosen(size_t argument) {
    return reassigned_ ? positions_.chosen(argument) : cursors_[argument].at + twins_[argument];
  }

 private:
  void count_twins();
  bool starts_differ();

  uint32_t range_;
  bool distinct_;
  // For each argument, how many before it have the same windows: one word asked for several times.
  // Each of these takes a start first. Counted when a document needs it, 0 until then.
  std::vector<uint32_t> twins_;
  bool twins_counted_ = false;
  bool reassigned_ = false;
  uint64_t floor_ = 0;  // the next match starts here or later
  std::vector<uint32_t> sorted_;
  DistinctPositions positions_;
};

// Runs a matcher from the end of the document to its beginning, which is what a negative range asks
// for.
template <typename Matcher>
class MirroredMatcher {
 public:
  // `reverse_order` also turns the order of the arguments around.
  MirroredMatcher(Matcher matcher, bool reverse_order)
      : matcher_(std::move(matcher)), reverse_order_(reverse_order) {}

  void begin(ArgumentWindows arguments);
  bool next(PositionMatch& match);
  size_t chosen(size_t argument) const { return chosen_[found_[at_ - 1].chosen_begin + argument]; }

 private:
  struct Found {
    PositionMatch match;
    size_t chosen_begin;  // in chosen_
  };

  Matcher matcher_;
  bool reverse_order_;
  std::vector<Found> found_;
  std::vector<size_t> chosen_;
  size_t at_ = 0;
  std::vector<std::vector<uint32_t>> starts_;
  std::vector<WindowList> lists_;
  std::vector<const WindowList*> mirrored_;
};

}  // namespace korvel::algebra
