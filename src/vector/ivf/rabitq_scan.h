// Adds up a query's values with the signs of many one-bit codes: nearly exactly, and many times
// faster than one by one, since groups of signs look their sums up in small tables. The first
// ranking of ivf_shortlist.h rests on these sums.
//
// Threads: one at a time; make one for each search.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "vector/ivf/rabitq_codes.h"

namespace korvel::vector {

class RabitqScan {
 public:
  // The values are padded with zeros to a whole number of 64-bit code words.
  void set_query(std::span<const float> values);

  // A sum for each code, also for those that fill up the last block.
  void sum(const RabitqCodes& codes, std::span<float> sums) const;

  // No sum lies farther from the true one. Not finite unless all values of the query are.
  float error() const { return error_; }

  // What four values of each byte of a code, 32 components in all, add up to by their signs: 16-bit
  // numbers in two bytes, the lower ones first. The four with the lower signs come first too.
  struct alignas(64) Tables {
    uint8_t bytes[2][2][64];
  };

 private:
  std::vector<int16_t> steps_;  // the values in whole steps, so that tables of small numbers do
  float step_ = 0;
  std::vector<Tables> tables_;
  uint32_t bias_ = 0;
  float error_ = 0;
};

}  // namespace korvel::vector
