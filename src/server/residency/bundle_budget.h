// Bounds the bundles that all hydrations of a node hold in memory at once, by number and by bytes.
// A bundle that is larger than the whole budget goes alone.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace korvel::server {

class BundleBudget {
 public:
  BundleBudget(uint64_t bundles_max, uint64_t bytes_max)
      : bundles_max_(bundles_max), bytes_max_(bytes_max) {}

  // Waits for room, in order of arrival, and has it until the end of its scope.
  class Share {
   public:
    Share(BundleBudget& budget, uint64_t bytes);
    ~Share();
    Share(const Share&) = delete;
    Share& operator=(const Share&) = delete;

   private:
    BundleBudget& budget_;
    const uint64_t bytes_;
  };

 private:
  bool has_room_for(uint64_t bytes) const;

  const uint64_t bundles_max_;
  const uint64_t bytes_max_;
  std::mutex mutex_;  // guards everything below
  std::condition_variable changed_;
  uint64_t arrived_ = 0;
  uint64_t admitted_ = 0;
  uint64_t bundles_ = 0;
  uint64_t bytes_ = 0;
};

}  // namespace korvel::server
