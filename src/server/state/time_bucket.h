// Segments are cut by the time at which their documents were written, so that retention can drop
// them whole. A time bucket is named by its first millisecond, the cluster key.
#pragma once

#include <algorithm>
#include <cstdint>

#include "base/saturating.h"
#include "server/common/sealed_segment.h"
#include "server/common/tail_record.h"

namespace korvel::server {

inline uint64_t cluster_key_at(uint64_t wall_ms, uint64_t bucket_width_ms) {
  return wall_ms - wall_ms % std::max<uint64_t>(bucket_width_ms, 1);
}
inline uint64_t cluster_key_of(const TailDoc& doc, uint64_t bucket_width_ms) {
  return cluster_key_at(doc.hlc ? doc.hlc->wall_ms : 0, bucket_width_ms);
}

// Whether all of the segment's time bucket lies before `cutoff_ms`.
inline bool ends_by(const SealedSegment& segment, uint64_t bucket_width_ms, uint64_t cutoff_ms) {
  return base::saturating_add(segment.record.segment.cluster_key,
                              std::max<uint64_t>(bucket_width_ms, 1)) <= cutoff_ms;
}

}  // namespace korvel::server
