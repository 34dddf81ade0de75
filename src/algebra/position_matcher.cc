/*
 * Searches one document for places where the arguments' windows stand in a required relation, by
 * moving forward through ascending start lists. begin() puts the cursors on a document's windows;
 * next() resumes from there and leaves the state of a match untouched until it is called again,
 * because chosen() reads it in between. Since starts ascend, an argument that has run out often
 * ends the whole search. The mirrored matcher works differently: it runs another matcher to its
 * end inside begin(), on reflected positions, then sorts the results and replays them.
 */
#include "algebra/position_matcher.h"

#include <algorithm>
#include <limits>

namespace korvel::algebra {

namespace {

constexpr uint32_t POSITION_MAX = std::numeric_limits<uint32_t>::max();

// Farther than any position.
constexpr uint64_t NOWHERE = std::numeric_limits<uint64_t>::max();

// Where one list is this many times longer than another, looking its entries up beats reading it.
constexpr size_t MERGE_RATIO = 8;

uint32_t add_saturated(uint32_t a, uint32_t b) {
  // Comparing with the remaining room avoids the sum, which could wrap.
  return a > POSITION_MAX - b ? POSITION_MAX : a + b;
}

// Moves both cursors to the next place where `b` has a start `distance` after one of `a`. The
// distance may be negative, as a number modulo 2^32, but leads before no start of `a`.
bool align(StartCursor& a, StartCursor& b, uint32_t distance) {
  if (b.starts.size() > MERGE_RATIO * a.starts.size()) {
    for (; !a.at_end(); ++a.at) {
      // With `a` at 7 and a distance of 2^32 - 2, the sum wraps to 5, two positions before it.
      const uint32_t wanted = a.start() + distance;
      // `wanted` grows with `a`, so once `b` has nothing that far, later starts of `a` fail as
      // well.
      if (!b.seek(wanted)) return false;
      if (b.start() == wanted) return true;
    }
    return false;
  }
  // Which of the two is behind cannot be predicted, so no branch depends on it.
  while (!a.at_end() && !b.at_end()) {
    const uint32_t wanted = a.start() + distance;
    const uint32_t found = b.start();
    if (wanted == found) return true;
    // The starts differ here, so exactly one comparison is 1 and only the cursor that lags moves.
    a.at += wanted < found;
    b.at += found < wanted;
  }
  return false;
}

}  // namespace

void PositionMatcher::begin(ArgumentWindows arguments) {
  cursors_.resize(arguments.size());
  for (size_t i = 0; i < arguments.size(); ++i) cursors_[i] = {arguments[i]->starts};
}

void AlignedMatcher::begin(ArgumentWindows arguments) {
  PositionMatcher::begin(arguments);
  matched_ = false;
  const auto count = [this](size_t i) { return cursors_[i].starts.size(); };
  lead_ = 0;
  second_ = 0;
  // Keeps the two shortest lists. Counts of 5, 3 and 4 make argument 1 the lead with 0 as second,
  // then 2 replaces 0 because 4 is below 5.
  for (size_t i = 1; i < cursors_.size(); ++i) {
    if (count(i) < count(lead_)) {
      second_ = lead_;
      lead_ = i;
    } else if (second_ == lead_ || count(i) < count(second_)) {
      second_ = i;
    }
  }
  // A window so early that the first argument would start before the document matches nothing.
  cursors_[lead_].seek(static_cast<uint32_t>(lead_) * step_ + 1);
}

bool AlignedMatcher::next(PositionMatch& match) {
  StartCursor& lead = cursors_[lead_];
  StartCursor& second = cursors_[second_];
  const uint32_t lead_offset = static_cast<uint32_t>(lead_) * step_;
  const uint32_t distance = static_cast<uint32_t>(second_) * step_ - lead_offset;
  // The step past a delivered window waits until now, since chosen() reads the cursor after next()
  // returns.
  if (matched_) ++lead.at;
  matched_ = true;
  for (; !lead.at_end(); ++lead.at) {
    if (second_ != lead_ && !align(lead, second, distance)) return false;
    // begin() moved the lead beyond lead_offset and cursors only go forward, so this cannot fall
    // below 1.
    const uint32_t start = lead.start() - lead_offset;
    if (cursors_.size() > 2 && !others_match(start)) continue;
    match = {start, step_ == 0 ? 1 : static_cast<uint32_t>(cursors_.size())};
    return true;
  }
  return false;
}

// Candidates come with rising starts, so each cursor can seek forward without losing a window that
// a later candidate needs. Cursors left behind by an early return catch up at their next seek.
bool AlignedMatcher::others_match(uint32_t start) {
  uint32_t expected = start;
  for (size_t i = 0; i < cursors_.size(); ++i, expected += step_) {
    if (i == lead_ || i == second_) continue;
    if (!cursors_[i].seek(expected) || cursors_[i].start() != expected) return false;
  }
  return true;
}

void AdjacentMatcher::begin(ArgumentWindows arguments) {
  // Without lengths all windows are one position wide, and adjacency is the same as starts that
  // rise by 1.
  one_wide_ = std::all_of(arguments.begin(), arguments.end(),
                          [](const WindowList* windows) { return windows->lengths.empty(); });
  if (one_wide_) {
    aligned_.begin(arguments);
  } else {
    arguments_ = arguments;
    chosen_.resize(arguments.size());
    first_ = 0;
  }
}

bool AdjacentMatcher::next(PositionMatch& match) {
  return one_wide_ ? aligned_.next(match) : next_of_any_width(match);
}

// Starts within a list are distinct, so each window of the first argument has at most one
// continuation. A window at 4 of length 2 ends at 6, and the next argument must start exactly
// there.
bool AdjacentMatcher::next_of_any_width(PositionMatch& match) {
  const WindowList& first = *arguments_.front();
  while (first_ < first.size()) {
    chosen_[0] = first_++;
    const uint32_t start = first.starts[chosen_[0]];
    uint32_t end = add_saturated(start, first.len(chosen_[0]));
    size_t i = 1;
    for (; i < arguments_.size(); ++i) {
      const auto starts = arguments_[i]->starts;
      const auto found = std::lower_bound(starts.begin(), starts.end(), end);
      if (found == starts.end() || *found != end) break;
      chosen_[i] = static_cast<size_t>(found - starts.begin());
      end = add_saturated(end, arguments_[i]->len(chosen_[i]));
    }
    if (i == arguments_.size()) {
      match = {start, end - start};
      return true;
    }
  }
  return false;
}

void GapMatcher::begin(ArgumentWindows arguments) {
  PositionMatcher::begin(arguments);
  arguments_ = arguments;
  chosen_.resize(arguments.size());
  matched_ = false;
}

bool GapMatcher::next(PositionMatch& match) {
  StartCursor& first = cursors_.front();
  const bool one_wide = arguments_.front()->lengths.empty();
  if (matched_) ++first.at;
  while (!first.at_end()) {
    const uint32_t start = first.start();
    for (StartCursor& cursor : cursors_) {
      // Only later starts of the first argument remain, so a list exhausted here cannot take part
      // in any further match.
      if (!cursor.seek(start)) return false;
    }
    const uint64_t end = uint64_t{start} + arguments_.front()->len(first.at);
    // Only with one-wide windows do the ends rise along with the starts. With varying lengths a
    // later window could end earlier, and neither giving up nor jumping ahead would be justified.
    if (one_wide) {
      // Where the second argument stands too far ahead, the first can catch up.
      StartCursor second = cursors_[1];
      if (end + gaps_[0].least > POSITION_MAX ||
          !second.seek(static_cast<uint32_t>(end + gaps_[0].least))) {
        return false;
      }
      if (second.start() > end + gaps_[0].most) {
        // With the first at 10, its end at 11, `most` 2 and the second at 30, the jump goes to 27:
        // that window ends at 28, from where 30 is just within reach.
        first.seek(second.start() - 1 - gaps_[0].most);
        continue;
      }
    }
    chosen_[0] = first.at;
    if (const uint64_t found = shortest_end(1, end); found != NOWHERE) {
      matched_ = true;
      match = {start, static_cast<uint32_t>(found - start)};
      return true;
    }
    ++first.at;
  }
  return false;
}

// Where the shortest way through the arguments from this one on ends, given that the one before it
// ends at `end`.
uint64_t GapMatcher::shortest_end(size_t argument, uint64_t end) {
  if (argument == cursors_.size()) return end;
  const auto [least, most] = gaps_[argument - 1];
  uint64_t shortest = NOWHERE;
  // Works on a copy, because another branch of the search may have to begin at an earlier window
  // of this argument.
  StartCursor cursor = cursors_[argument];
  // The sum is 64 bits wide and is checked before the cast, so a target beyond the last position
  // cannot wrap to a small one.
  if (end + least > POSITION_MAX || !cursor.seek(static_cast<uint32_t>(end + least)))
    return NOWHERE;
  // After an end of 5, a gap of 1 to 3 admits starts 6 to 8. All are tried, since a window that
  // starts earlier may be longer and end later.
  for (; !cursor.at_end() && cursor.start() <= end + most; ++cursor.at) {
    chosen_[argument] = cursor.at;
    const uint64_t window_end = uint64_t{cursor.start()} + arguments_[argument]->len(cursor.at);
    shortest = std::min(shortest, shortest_end(argument + 1, window_end));
  }
  return shortest;
}

void ChainMatcher::begin(ArgumentWindows arguments) {
  PositionMatcher::begin(arguments);
  matched_ = false;
}

// Each argument takes the first start that the one before it allows, which makes `last` the
// smallest possible for this start. If that is out of range, no other choice of windows helps.
bool ChainMatcher::next(PositionMatch& match) {
  StartCursor& first = cursors_.front();
  if (matched_) ++first.at;
  while (!first.at_end()) {
    const uint32_t start = first.start();
    uint32_t last = start;
    for (size_t i = 1; i < cursors_.size(); ++i) {
      // Adding 1 to the highest position would wrap to 0 and let the seek succeed wrongly.
      if (strict_ && last == POSITION_MAX) return false;
      if (!cursors_[i].seek(last + (strict_ ? 1 : 0))) return false;
      last = cursors_[i].start();
    }
    // With range 5, start 3 and last 20, the first argument moves on to 15. The target lies above
    // `start` whenever the test fails, so the loop makes progress.
    if (last - start <= range_) {
      matched_ = true;
      match = {start, last - start + 1};
      return true;
    }
    // A later start reaches at least as far.
    first.seek(last - range_);
  }
  return false;
}

void InRangeMatcher::begin(ArgumentWindows arguments) {
  PositionMatcher::begin(arguments);
  twins_.assign(arguments.size(), 0);
  twins_counted_ = false;
  reassigned_ = false;
  floor_ = 0;
}

bool InRangeMatcher::next(PositionMatch& match) {
  reassigned_ = false;
  // floor_ has 64 bits so that it can pass POSITION_MAX, which ends the loop.
  while (floor_ <= POSITION_MAX) {
    uint32_t first = POSITION_MAX;
    uint32_t last = 0;
    for (size_t i = 0; i < cursors_.size(); ++i) {
      StartCursor& cursor = cursors_[i];
      if (!cursor.seek(static_cast<uint32_t>(floor_))) return false;
      // An argument with two twins before it takes the third start from the floor on, so that many
      // must be left.
      if (cursor.at + twins_[i] >= cursor.starts.size()) return false;
      first = std::min(first, cursor.start());
      last = std::max(last, cursor.starts[cursor.at + twins_[i]]);
    }
    if (last - first > range_) {
      // With range 4 and starts 3 and 12, nothing that begins before 8 can reach 12, so the search
      // resumes at 8.
      floor_ = last - range_;
      continue;
    }
    const bool crowded = distinct_ && !starts_differ();
    if (crowded && !twins_counted_) {
      count_twins();
      // The floor has not changed, so the same place is tried again with the twins spread over
      // successive starts.
      continue;
    }
    // Set before the reassignment, so that a failure there moves on to the next start instead of
    // repeating this one.
    floor_ = uint64_t{first} + 1;
    if (crowded) {
      last = positions_.find_end(cursors_, add_saturated(first, range_));
      if (last == NO_POSITION) continue;
      // The cursors no longer describe the match, so chosen() has to ask positions_.
      reassigned_ = true;
    }
    match = {first, last - first + 1};
    return true;
  }
  return false;
}

void InRangeMatcher::count_twins() {
  twins_counted_ = true;
  for (size_t i = 1; i < cursors_.size(); ++i) {
    // Going backwards meets the nearest equal list first, whose own count is final. Lists A, B, A,
    // A get 0, 0, 1, 2.
    for (size_t before = i; before > 0; --before) {
      if (!std::ranges::equal(cursors_[i].starts, cursors_[before - 1].starts)) continue;
      twins_[i] = twins_[before - 1] + 1;
      break;
    }
  }
}

bool InRangeMatcher::starts_differ() {
  sorted_.clear();
  for (size_t i = 0; i < cursors_.size(); ++i) {
    sorted_.push_back(cursors_[i].starts[cursors_[i].at + twins_[i]]);
  }
  std::sort(sorted_.begin(), sorted_.end());
  return std::adjacent_find(sorted_.begin(), sorted_.end()) == sorted_.end();
}

template <typename Matcher>
void MirroredMatcher<Matcher>::begin(ArgumentWindows arguments) {
  const size_t count = arguments.size();
  uint32_t farthest = 0;
  for (const WindowList* windows : arguments) farthest = std::max(farthest, windows->starts.back());
  // A position p becomes mirror - p: with the farthest at 9 the mirror is 10, and starts 4 and 9
  // turn into 1 and 6. Reading the list backwards keeps the result ascending.
  const uint64_t mirror = uint64_t{farthest} + 1;

  starts_.resize(count);
  lists_.resize(count);
  mirrored_.resize(count);
  for (size_t i = 0; i < count; ++i) {
    const auto starts = arguments[reverse_order_ ? count - 1 - i : i]->starts;
    starts_[i].clear();
    for (size_t at = starts.size(); at > 0; --at) {
      starts_[i].push_back(static_cast<uint32_t>(mirror - starts[at - 1]));
    }
    lists_[i] = {.starts = starts_[i]};
    mirrored_[i] = &lists_[i];
  }

  found_.clear();
  chosen_.clear();
  at_ = 0;
  matcher_.begin(mirrored_);
  for (PositionMatch match; matcher_.next(match);) {
    // Undoes the reflection: a match at 1 of length 6 under mirror 10 has its last position at 9
    // and so begins at 4.
    const auto last = static_cast<uint32_t>(mirror - match.start);
    found_.push_back({{last - match.len + 1, match.len}, chosen_.size()});
    for (size_t i = 0; i < count; ++i) {
      const size_t argument = reverse_order_ ? count - 1 - i : i;
      // Entry k of a reflected list is entry size - 1 - k of the original. Storing by original
      // argument number also undoes reverse_order_.
      chosen_.push_back(starts_[argument].size() - 1 - matcher_.chosen(argument));
    }
  }
  // Several matches may begin at one position; the shortest stays.
  std::stable_sort(found_.begin(), found_.end(), [](const Found& a, const Found& b) {
    return a.match.start != b.match.start ? a.match.start < b.match.start
                                          : a.match.len < b.match.len;
  });
  const auto same_start = [](const Found& a, const Found& b) {
    return a.match.start == b.match.start;
  };
  // chosen_ keeps the entries of the erased matches, because chosen_begin of those that stay
  // points into it.
  found_.erase(std::unique(found_.begin(), found_.end(), same_start), found_.end());
}

template <typename Matcher>
bool MirroredMatcher<Matcher>::next(PositionMatch& match) {
  if (at_ == found_.size()) return false;
  match = found_[at_++].match;
  return true;
}

// The member templates are defined in this source file, so a matcher used elsewhere needs its
// instantiation here.
template class MirroredMatcher<ChainMatcher>;
template class MirroredMatcher<InRangeMatcher>;

}  // namespace korvel::algebra
