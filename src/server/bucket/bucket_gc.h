// Garbage collection of the bucket. What no namespace's root leads to is never deleted on first
// sight, since a seal puts its objects before the root that names them: it gets a quarantine
// record, and goes in a later run if it is still unreachable once the grace has passed.
//
// Threads: any number of runs at once, also on different nodes. An error ends a run; what it has
// done until then stays.
#pragma once

#include <chrono>
#include <cstdint>

#include "base/clock.h"
#include "server/bucket/bucket.h"

namespace korvel::server {

struct ScrubReport {
  uint64_t namespaces = 0;
  uint64_t scanned = 0;
  uint64_t reachable = 0;
  uint64_t unreachable = 0;
  uint64_t unreachable_bytes = 0;
  uint64_t quarantined = 0;

  bool operator==(const ScrubReport&) const = default;
};

struct BucketGcReport {
  uint64_t scanned = 0;
  uint64_t reachable = 0;
  uint64_t newly_quarantined = 0;
  uint64_t rescued = 0;  // in quarantine, but reachable again
  uint64_t deleted = 0;
  uint64_t deleted_bytes = 0;
  uint64_t waiting = 0;  // for their grace to pass

  bool operator==(const BucketGcReport&) const = default;
};

namespace bucket_gc {

// Changes nothing.
Result<ScrubReport> scrub(const Bucket& bucket);

Result<BucketGcReport> collect(const Bucket& bucket, const base::Clock& clock,
                               std::chrono::milliseconds grace);

}  // namespace bucket_gc
}  // namespace korvel::server
