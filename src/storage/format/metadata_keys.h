// The keys of the metadata records, all in the family m_meta. Each begins with the record's name
// and version, so the records of one kind are one range.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "storage/format/channel_ref.h"
#include "storage/format/segment_ref.h"

namespace korvel::storage::keys {

inline constexpr std::string_view REGION_MANIFEST_V1 = "region_manifest/v1/";
inline constexpr std::string_view REGION_MANIFEST_V2 = "region_manifest/v2/";
inline constexpr std::string_view BASE_DESCRIPTOR_V2 = "base_descriptor/v2/";
inline constexpr std::string_view BUNDLE_MAPPING_V2 = "cas_bundle/v2/";
inline constexpr std::string_view CHANNEL_FRONTIER_V1 = "channel_frontier/v1/";
inline constexpr std::string_view CHANNEL_FRONTIER_V2 = "channel_frontier/v2/";

// The mutation id follows as it is. No UTF-8 text holds the byte 0xFF, which therefore ends the
// range of a namespace's records.
std::string dedup_record_prefix(std::string_view namespace_name);
std::string dedup_watermark_key(std::string_view namespace_name);
std::string dedup_root_key(std::string_view namespace_name);

// The namespace follows as it is: for exact lookups only.
std::string schema_key(std::string_view namespace_name);
std::string analyzer_key(std::string_view namespace_name);
std::string ttl_key(std::string_view namespace_name);
std::string deletion_key(std::string_view namespace_name);

std::string manifest_key(uint64_t region);

std::string base_descriptor_key(const SegmentRef& segment);
std::string text_elided_key(const SegmentRef& segment);
std::string bundle_mapping_key(const SegmentRef& segment);

// Active-channel records: the channel's word, a zero byte and the segment's prefix follow the name.
constexpr std::string_view channel_word(ChannelKind kind) {
  return kind == ChannelKind::Impact ? "impact" : "vector";
}
std::string channel_frontier_key(ChannelKind kind, const SegmentRef& segment);
// What follows the first zero byte of such a key, of either version; none when it has none.
std::optional<std::string_view> behind_channel_word(std::string_view key);

}  // namespace korvel::storage::keys
