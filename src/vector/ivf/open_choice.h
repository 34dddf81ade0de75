// Chooses the best of many candidates by ranks that are known only up to an error: what certainly
// belongs to the best is chosen, what certainly doesn't is dropped, and the few that remain are
// for better ranks or exact scores to decide.
//
// Threads: one at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace korvel::vector {

// What is still open: the best `missing` of these candidates, each of whose ranks may be off by
// `error`. No rank is infinite or no number.
struct OpenChoice {
  // Ranks are filled up to a multiple of this, so that the widest SIMD loop needs no remainder
  // step.
  static constexpr size_t PADDING = 16;

  std::vector<float> ranks;          // may be filled up behind those of the candidates
  std::vector<uint32_t> candidates;  // ascending
  size_t missing;
  float error = 0;

  void push_back(float rank, uint32_t candidate) {
    ranks.push_back(rank);
    candidates.push_back(candidate);
  }

  // Each of the first `count` ranks is that of the candidate with its number.
  void number_candidates(size_t count);

  // Appends to `chosen`, in no order, what certainly belongs to the best, and leaves what may.
  void settle(std::vector<uint32_t>& chosen);

 private:
  float reached_by_missing();
};

constexpr size_t padded(size_t count) {
  return (count + OpenChoice::PADDING - 1) / OpenChoice::PADDING * OpenChoice::PADDING;
}

}  // namespace korvel::vector
