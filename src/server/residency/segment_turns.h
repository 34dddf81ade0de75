// Lets one thread at a time bring a segment in or throw it out, so that a bundle is fetched once
// however many callers want it.
#pragma once

#include <condition_variable>
#include <mutex>
#include <unordered_set>

#include "storage/format/segment_ref.h"

namespace korvel::server {

class SegmentTurns {
 public:
  // Waits for the segment's turn and has it until the end of its scope.
  class Turn {
   public:
    Turn(SegmentTurns& turns, const storage::SegmentRef& segment)
        : turns_(turns), segment_(segment) {
      std::unique_lock lock(turns_.mutex_);
      turns_.ended_.wait(lock, [&] { return turns_.taken_.insert(segment_).second; });
    }
    ~Turn() {
      const std::lock_guard lock(turns_.mutex_);
      turns_.taken_.erase(segment_);
      turns_.ended_.notify_all();
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

   private:
    SegmentTurns& turns_;
    const storage::SegmentRef segment_;
  };

  bool is_taken(const storage::SegmentRef& segment) const {
    const std::lock_guard lock(mutex_);
    return taken_.contains(segment);
  }

 private:
  mutable std::mutex mutex_;
  std::condition_variable ended_;
  std::unordered_set<storage::SegmentRef> taken_;
};

}  // namespace korvel::server
