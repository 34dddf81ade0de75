// Lets one thread at a time bring a segment in or throw it out, so that a bundle is fetched once
// however many callers want it.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <unordered_set>

#include "base/request_budget.h"
#include "storage/format/segment_ref.h"

namespace korvel::server {

class SegmentTurns {
 public:
  // Waits for the segment's turn and has it until the end of its scope. Or it has none, for the
  // budget was over first.
  class Turn {
   public:
    Turn(SegmentTurns& turns, const storage::SegmentRef& segment,
         const base::RequestBudget& budget = base::RequestBudget::unlimited())
        : turns_(turns), segment_(segment) {
      std::unique_lock lock(turns_.mutex_);
      while (!(is_taken_ = turns_.taken_.insert(segment_).second) && !budget.is_over())
        turns_.ended_.wait_for(lock, BUDGET_CHECK_INTERVAL);
    }
    ~Turn() {
      if (!is_taken_) return;
      const std::lock_guard lock(turns_.mutex_);
      turns_.taken_.erase(segment_);
      turns_.ended_.notify_all();
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

    bool is_taken() const { return is_taken_; }

   private:
    SegmentTurns& turns_;
    const storage::SegmentRef segment_;
    bool is_taken_ = false;
  };

  bool is_taken(const storage::SegmentRef& segment) const {
    const std::lock_guard lock(mutex_);
    return taken_.contains(segment);
  }

 private:
  static constexpr std::chrono::milliseconds BUDGET_CHECK_INTERVAL{200};

  mutable std::mutex mutex_;
  std::condition_variable ended_;
  std::unordered_set<storage::SegmentRef> taken_;
};

}  // namespace korvel::server
