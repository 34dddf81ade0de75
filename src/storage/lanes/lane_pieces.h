// Splits the work on a long lane between the threads of the fork-join pool. Each builds a run of
// the lane's entries, so the lane is the same for any number of threads.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/fork_join.h"

namespace korvel::storage {

// From `begin`, included, to `end`, excluded.
struct Run {
  size_t begin;
  size_t end;
};

// Cuts 0 to `count` into runs of about equal weight, a few for each thread. A run weighs at least
// `weight_min`, so that short lanes are not worth a task.
template <typename Weight>
std::vector<Run> split_by_weight(size_t count, uint64_t weight_min, const Weight& weight) {
  constexpr uint64_t RUNS_PER_THREAD = 4;
  uint64_t total = 0;
  for (size_t i = 0; i < count; ++i) total += weight(i);
  const uint64_t run_weight =
      std::max(weight_min, total / (RUNS_PER_THREAD * base::ForkJoinPool::shared().threads()));

  std::vector<Run> runs;
  uint64_t gathered = run_weight;
  for (size_t i = 0; i < count; ++i) {
    if (gathered >= run_weight) {
      runs.push_back({.begin = i, .end = i});
      gathered = 0;
    }
    gathered += weight(i);
    runs.back().end = i + 1;
  }
  return runs;
}

}  // namespace korvel::storage
