// The decoded bases of stored segments, which every query needs before it reads a term: their
// documents' metadata and filters. A segment's content never changes, but its slot can be purged
// and installed again: that is what evict() is for.
#pragma once

#include <cstdint>

#include "storage/database/striped_cache.h"
#include "storage/format/segment_ref.h"

namespace korvel::storage {

struct SegmentBase;

class SegmentBaseCache : public StripedCache<SegmentRef, SegmentBase> {
 public:
  static constexpr uint64_t DEFAULT_BUDGET_BYTES = 192ULL << 20;

  SegmentBaseCache() : StripedCache(DEFAULT_BUDGET_BYTES) {}
};

}  // namespace korvel::storage
