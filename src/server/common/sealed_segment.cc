/*
 * Compares two lists of segments to find the cluster keys that gained a segment, and renders a
 * segment's reference as text.
 */
#include "server/common/sealed_segment.h"

#include <set>

#include <fmt/core.h>

#include "base/text.h"

namespace korvel::server {

std::vector<uint64_t> cluster_keys_of_new_segments(std::span<const SealedSegment> before,
                                                   std::span<const SealedSegment> after) {
  std::set<storage::SegmentRef> known;
  for (const SealedSegment& segment : before) known.insert(segment.record.segment);
  std::set<uint64_t> keys;
  for (const SealedSegment& segment : after) {
    const storage::SegmentRef& ref = segment.record.segment;
    // A key counts even if it had segments before: when 31 gains a second segment, 31 is returned.
    // Segments that only `before` holds add nothing.
    if (!known.contains(ref)) keys.insert(ref.cluster_key);
  }
  return {keys.begin(), keys.end()};
}

std::string debug_text(const storage::SegmentRef& segment) {
  return fmt::format("SegmentRef {{ namespace: {}, cluster_key: {}, segment: {} }}",
                     base::quoted(segment.namespace_name), segment.cluster_key, segment.segment);
}

}  // namespace korvel::server
