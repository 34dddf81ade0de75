// Seats the arguments of a `within` operator on different positions when several of them match the
// same token: a matching between arguments and the positions near an anchor.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "algebra/start_cursor.h"

namespace korvel::algebra {

class DistinctPositions {
 public:
  // Every cursor stands on its argument's first start at or after the anchor, the smallest of
  // these. Returns the smallest position up to `limit` by which every argument can have a start of
  // its own, one of them the anchor; NO_POSITION when there is none.
  uint32_t find_end(std::span<const StartCursor> arguments, uint32_t limit);

  // The index of the start that an argument takes in the range found last. Arguments choose in
  // order, each the first start that leaves enough to the others.
  size_t chosen(size_t argument);

 private:
  static constexpr uint32_t NOBODY = 4294967295;

  // One start of one argument.
  struct Option {
    uint32_t position;
    uint32_t argument;
    size_t index;  // among the argument's starts
  };

  bool fill_place(uint32_t place);
  void choose_in_order();
  bool take(uint32_t argument, uint32_t place);
  bool move_elsewhere(uint32_t argument, uint32_t chooser);

  std::vector<Option> options_;                // by position, then argument
  std::vector<uint32_t> place_ends_;           // a place is a position; its options end here
  std::vector<uint32_t> holder_;               // a place: the argument on it, or NOBODY
  std::vector<uint32_t> place_of_;             // an argument: its place, or NOBODY
  std::vector<uint8_t> visited_;               // arguments, or places while they choose in order
  std::vector<std::vector<uint32_t>> places_;  // an argument: the places it can take
  bool in_order_ = false;
};

}  // namespace korvel::algebra
