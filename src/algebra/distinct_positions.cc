#include "algebra/distinct_positions.h"

#include <algorithm>

#include "algebra/window_stream.h"

namespace korvel::algebra {

uint32_t DistinctPositions::find_end(std::span<const StartCursor> arguments, uint32_t limit) {
  // The others can block no more starts of an argument than there are others, so the first few
  // starts of each decide.
  const size_t count = arguments.size();
  options_.clear();
  for (size_t argument = 0; argument < count; ++argument) {
    const auto& [starts, at] = arguments[argument];
    const size_t end = std::min(starts.size(), at + count);
    for (size_t i = at; i < end && starts[i] <= limit; ++i) {
      options_.push_back({starts[i], static_cast<uint32_t>(argument), i});
    }
  }
  std::sort(options_.begin(), options_.end(), [](const Option& a, const Option& b) {
    return a.position != b.position ? a.position < b.position : a.argument < b.argument;
  });

  // Positions join in ascending order, so the first complete matching ends at the smallest one. A
  // position once taken stays taken, and the anchor comes first.
  in_order_ = false;
  place_ends_.clear();
  holder_.clear();
  place_of_.assign(count, NOBODY);
  size_t seated = 0;
  for (uint32_t i = 0; i < options_.size();) {
    const uint32_t position = options_[i].position;
    while (i < options_.size() && options_[i].position == position) ++i;
    place_ends_.push_back(i);
    holder_.push_back(NOBODY);
    visited_.assign(count, false);
    if (fill_place(static_cast<uint32_t>(holder_.size() - 1)) && ++seated == count) {
      return position;
    }
  }
  return NO_POSITION;
}

// Seats somebody on the place, if need be by finding another argument for the place he leaves.
bool DistinctPositions::fill_place(uint32_t place) {
  const auto seat = [&](uint32_t argument) {
    place_of_[argument] = place;
    holder_[place] = argument;
    return true;
  };
  const uint32_t begin = place == 0 ? 0 : place_ends_[place - 1];
  const std::span options = std::span(options_).subspan(begin, place_ends_[place] - begin);
  for (const Option& option : options) {
    if (place_of_[option.argument] == NOBODY) return seat(option.argument);
  }
  for (const Option& option : options) {
    if (visited_[option.argument]) continue;
    visited_[option.argument] = true;
    if (fill_place(place_of_[option.argument])) return seat(option.argument);
  }
  return false;
}

size_t DistinctPositions::chosen(size_t argument) {
  if (!in_order_) choose_in_order();
  const uint32_t place = place_of_[argument];
  uint32_t i = place == 0 ? 0 : place_ends_[place - 1];
  while (options_[i].argument != argument) ++i;
  return options_[i].index;
}

void DistinctPositions::choose_in_order() {
  in_order_ = true;
  const auto count = static_cast<uint32_t>(place_of_.size());
  places_.resize(std::max<size_t>(places_.size(), count));
  for (auto& places : places_) places.clear();
  for (uint32_t place = 0, i = 0; place < place_ends_.size(); ++place) {
    for (; i < place_ends_[place]; ++i) places_[options_[i].argument].push_back(place);
  }

  // Everybody is seated before and after every step, and somebody on the anchor: it is the first
  // choice of whoever sits there.
  for (uint32_t argument = 0; argument < count; ++argument) {
    visited_.assign(holder_.size(), false);
    for (const uint32_t place : places_[argument]) {
      if (place == place_of_[argument] || take(argument, place)) break;
    }
  }
}

// Moves the argument to a place unless that unseats somebody. Arguments before it have chosen.
bool DistinctPositions::take(uint32_t argument, uint32_t place) {
  const uint32_t holder = holder_[place];
  if (holder < argument) return false;
  const uint32_t left = place_of_[argument];
  holder_[left] = NOBODY;
  holder_[place] = argument;
  visited_[place] = true;
  if (holder != NOBODY && !move_elsewhere(holder, argument)) {
    holder_[left] = argument;
    holder_[place] = holder;
    return false;
  }
  place_of_[argument] = place;
  return true;
}

bool DistinctPositions::move_elsewhere(uint32_t argument, uint32_t chooser) {
  for (const uint32_t place : places_[argument]) {
    const uint32_t holder = holder_[place];
    if (visited_[place] || holder <= chooser) continue;
    visited_[place] = true;
    if (holder == NOBODY || move_elsewhere(holder, chooser)) {
      holder_[place] = argument;
      place_of_[argument] = place;
      return true;
    }
  }
  return false;
}

}  // namespace korvel::algebra
