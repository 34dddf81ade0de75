// One entry of a namespace's list of segments, in a view and in a root alike.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/digest.h"
#include "storage/format/segment_record.h"

namespace korvel::server {

struct SealedSegment {
  storage::SegmentRecord record;
  // Names the segment's bundle in the bucket; none if it was sealed without a bucket.
  std::optional<base::ContentDigest> bundle{};

  bool operator==(const SealedSegment&) const = default;
};

// Ascending, each once.
std::vector<uint64_t> cluster_keys_of_new_segments(std::span<const SealedSegment> before,
                                                   std::span<const SealedSegment> after);

// How messages and receipts name a segment: SegmentRef { namespace: "docs", cluster_key: 31, ... }
std::string debug_text(const storage::SegmentRef& segment);

}  // namespace korvel::server
