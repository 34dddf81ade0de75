// The generator behind rotations and trained centroids, whose numbers must never change: rotations
// are made anew from their seeds.
//
// Plain value; for one thread.
#pragma once

#include <cstdint>

namespace korvel::vector {

class Xorshift {
 public:
  // The lowest bit of `state` is always taken as set.
  explicit Xorshift(uint64_t state) : state_(state | 1) {}

  uint64_t next() {
    state_ ^= state_ << 13;
    state_ ^= state_ >> 7;
    state_ ^= state_ << 17;
    return state_;
  }

  // A drawn number as a fraction of 1, which it never reaches.
  static double fraction(uint64_t drawn) { return static_cast<double>(drawn >> 11) * 0x1p-53; }

 private:
  uint64_t state_;
};

}  // namespace korvel::vector
