// Some of many vectors copied together, for loops that work on neighbours side by side.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "vector/space/points.h"

namespace korvel::vector {

// Calls task(numbers, vectors) for a few of the ascending `numbers` at a time; their vectors lie
// end to end.
template <typename Task>
void for_gathered_rows(const Points& points, std::span<const uint32_t> numbers, const Task& task) {
  constexpr size_t MOST = 64;
  std::vector<float> gathered;
  while (!numbers.empty()) {
    const std::span<const uint32_t> some = numbers.first(std::min(MOST, numbers.size()));
    numbers = numbers.subspan(some.size());
    if (points.are_neighbours() && some.back() - some.front() == some.size() - 1) {
      task(some, std::span(points[some.front()].data(), some.size() * points.dim()));
      continue;
    }
    gathered.clear();
    for (const uint32_t number : some) {
      gathered.insert(gathered.end(), points[number].begin(), points[number].end());
    }
    task(some, std::span<const float>(gathered));
  }
}

}  // namespace korvel::vector
