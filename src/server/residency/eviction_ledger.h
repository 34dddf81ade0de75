// The segments that wait for their eviction, and those that a merge keeps from it. A pinned segment
// is never in the queue. Any thread may call.
#pragma once

#include <chrono>
#include <cstddef>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "base/digest.h"
#include "base/function_ref.h"
#include "storage/format/segment_ref.h"

namespace korvel::server {

class EvictionLedger {
 public:
  struct Entry {
    std::string namespace_name;  // that lists the segment; a branch lists those of its source
    storage::SegmentRef segment;
    base::ContentDigest base_digest;
    std::chrono::nanoseconds queued_at;  // monotonic
  };

  class Pins {
   public:
    Pins(Pins&&) = default;  // leaves no segments behind
    Pins& operator=(Pins&&) = delete;
    ~Pins();

   private:
    friend EvictionLedger;
    Pins(EvictionLedger& ledger, std::vector<storage::SegmentRef> segments)
        : ledger_(ledger), segments_(std::move(segments)) {}

    EvictionLedger& ledger_;
    std::vector<storage::SegmentRef> segments_;
  };

  Pins pin(std::vector<storage::SegmentRef> segments);

  // False if the segment is queued already, or pinned.
  bool enqueue(Entry entry);
  void dequeue(const storage::SegmentRef& segment);
  // `leaves` runs under the lock.
  void dequeue_if(base::FunctionRef<bool(const Entry&)> leaves);

  bool is_queued(const storage::SegmentRef& segment) const;
  // Ascending.
  std::vector<storage::SegmentRef> queued() const;
  std::vector<Entry> queued_until(std::chrono::nanoseconds instant) const;

 private:
  mutable std::mutex mutex_;
  std::map<storage::SegmentRef, Entry> queue_;
  std::multiset<storage::SegmentRef> pinned_;
};

}  // namespace korvel::server
