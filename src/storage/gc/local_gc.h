// Removes the segments and channel generations that no manifest of this node names any more. One
// pass only puts a leftover into quarantine; a later one, after the grace period, sweeps it, unless
// it has become live or was written again meanwhile. All state between passes lies in m_meta.
//
// Threads: one pass at a time, beside anything else that the node does.
#pragma once

#include <chrono>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "base/clock.h"
#include "storage/database/quarantine.h"
#include "storage/database/storage_db.h"

namespace korvel::storage::gc {

struct LocalGcOptions {
  std::chrono::milliseconds grace{0};
  bool report_only = false;  // nothing is written or deleted
};

struct LocalGcReport {
  struct Failure {
    std::string artifact;
    std::string error;

    bool operator==(const Failure&) const = default;
  };

  std::vector<LocalQuarantineCandidate> candidates;  // leftovers found, quarantined before or not
  // Past their grace:
  std::vector<LocalQuarantineCandidate> rescued;
  std::vector<LocalQuarantineCandidate> swept;
  std::vector<LocalQuarantineCandidate> expired;  // would have been swept but for `report_only`
  std::vector<Failure> could_not_act;             // the next pass tries again
  uint64_t quarantined = 0;                       // records written by this pass
  uint64_t in_grace = 0;
};

// `also_live` are slots to spare, with all their generations, though no manifest lists them. A pass
// that can't read every manifest deletes nothing; one that finds none takes everything for garbage.
Result<LocalGcReport> run_local_gc(StorageDb& db, const LocalGcOptions& options,
                                   std::span<const SegmentRef> also_live = {},
                                   const base::Clock& clock = base::Clock::system());

}  // namespace korvel::storage::gc
