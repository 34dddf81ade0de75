// The k best of a stream of scored documents, and the k-th best score of many such streams. Both
// grow with what they are offered: k is an outside number.
#pragma once

#include <atomic>
#include <cstdint>
#include <limits>
#include <mutex>
#include <optional>
#include <vector>

#include "index/score.h"

namespace korvel::server::query {

// Every score reaches it.
inline constexpr double NO_THRESHOLD = -std::numeric_limits<double>::infinity();

// Of one unit. Threads: one at a time.
class BestHits {
 public:
  struct Hit {
    double score;
    index::DocVersionId identity;
    uint32_t docno;
  };

  explicit BestHits(uint64_t k);

  // What a document must reach to have a chance: the k-th best score once there are k.
  double threshold() const { return threshold_; }

  // Returns the score that is left out for it, if any: its own or that of the hit it displaces.
  std::optional<double> offer(const Hit& hit);

  // Best first, without passages and without those below `floor`.
  std::vector<index::ScoredHit> take(double floor = NO_THRESHOLD) &&;

 private:
  const uint64_t k_;
  std::vector<Hit> heap_;  // the worst on top
  double threshold_;
};

// Of all units of a run. Threads: any number at once.
class SharedThreshold {
 public:
  explicit SharedThreshold(uint64_t k) : k_(k) {}

  // A score that k hits have reached. It only rises.
  double value() const { return value_.load(std::memory_order_relaxed); }

  // Each hit at most once; its score is a number.
  void offer(double score);

 private:
  const uint64_t k_;
  std::atomic<double> value_ = NO_THRESHOLD;
  std::mutex mutex_;            // guards scores_
  std::vector<double> scores_;  // a heap, the lowest on top
};

}  // namespace korvel::server::query
