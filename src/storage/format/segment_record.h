// What manifests, bundles and the bucket's manifest tree record of one segment.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "base/digest.h"
#include "storage/format/base_descriptor.h"
#include "storage/format/channel_ref.h"
#include "storage/format/segment_ref.h"

namespace korvel::storage {

struct SegmentRecord {
  SegmentRef segment;
  base::ContentDigest base_digest{};  // of the segment's base descriptor
  uint32_t format_version = SEGMENT_FORMAT_VERSION;
  uint32_t analyzer_version = 0;
  uint64_t doc_count = 0;
  std::array<base::ContentDigest, BASE_LANES> lane_roots{};
  std::optional<ChannelRef> impact{};  // none: the segment has no such generation
  std::optional<ChannelRef> vector{};

  bool operator==(const SegmentRecord&) const = default;
};

// A record from before there were base descriptors. Its digest is that of its documents' content,
// and it has no bundle.
inline bool is_legacy(const SegmentRecord& record) { return record.format_version == 0; }

}  // namespace korvel::storage
