// Fetches the segments that a query found on no node, for the queries after it. The query itself
// doesn't wait. An offer may be passed over: the next query that misses the segments makes it
// again.
//
// Threads: any may offer. The first offer starts the one worker.
#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "base/thread.h"
#include "server/view/namespace_view.h"

namespace korvel::server {
class Residency;
}

namespace korvel::server::fanout {

class LateHydrations {
 public:
  // Of one offer; more would be a bulk download, which is the business of placement.
  static constexpr size_t SEGMENTS_MAX = 8;
  static constexpr size_t NAMESPACES_MAX = 16;

  // `residency` outlives it. nullptr on a node without a bucket, which makes no offer.
  explicit LateHydrations(Residency* residency) : residency_(residency) {}
  // Waits for all offers that were taken.
  ~LateHydrations();

  // Passed over while an earlier one of the namespace is not done, or the queue is full.
  void offer(const NamespaceView& view, std::span<const base::ContentDigest> segments);

 private:
  struct Offer {
    std::string namespace_name;
    std::vector<SealedSegment> segments{};
  };

  void work();

  Residency* const residency_;
  std::mutex mutex_;          // guards the fields below
  std::deque<Offer> offers_;  // the first one stays while it is worked on
  bool stopping_ = false;
  std::condition_variable wake_;
  base::Thread worker_;
};

}  // namespace korvel::server::fanout
