// Some of many vectors copied together, for loops that work on neighbours side by side.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace korvel::vector {

// Calls task(numbers, vectors) for a few of the ascending `numbers` at a time; their vectors lie
// end to end. `rows` holds vectors of `dim` values.
template <typename Task>
void for_gathered_rows(std::span<const float> rows, size_t dim, std::span<const uint32_t> numbers,
                       const Task& task) {
  constexpr size_t MOST = 64;
  std::vector<float> gathered;
  while (!numbers.empty()) {
    const std::span<const uint32_t> some = numbers.first(std::min(MOST, numbers.size()));
    numbers = numbers.subspan(some.size());
    if (some.back() - some.front() == some.size() - 1) {  // they are neighbours already
      task(some, rows.subspan(some.front() * dim, some.size() * dim));
      continue;
    }
    gathered.clear();
    for (const uint32_t number : some) {
      const std::span<const float> row = rows.subspan(number * dim, dim);
      gathered.insert(gathered.end(), row.begin(), row.end());
    }
    task(some, std::span<const float>(gathered));
  }
}

}  // namespace korvel::vector
