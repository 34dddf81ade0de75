/*
 * Builds the byte strings that metadata records are stored under: a versioned record name, then
 * whatever tells one record from another of its kind. The dedup keys pass the namespace through
 * encode_ordval(), while the schema, analyzer, TTL and deletion keys append it raw. Keys of a
 * segment end in segment_prefix(), and behind_channel_word() gets that part back out of a
 * channel-frontier key.
 */
#include "storage/format/metadata_keys.h"

#include "base/bytes.h"
#include "storage/format/segment_keys.h"

namespace korvel::storage::keys {
namespace {

std::string join(std::string_view record, std::string_view rest) {
  std::string key;
  key.reserve(record.size() + rest.size());
  key.append(record).append(rest);
  return key;
}

}  // namespace

std::string dedup_record_prefix(std::string_view namespace_name) {
  return join("mutation_dedup/v1/", encode_ordval(namespace_name));
}

std::string dedup_watermark_key(std::string_view namespace_name) {
  return join("mutation_watermark/v1/", encode_ordval(namespace_name));
}

std::string dedup_root_key(std::string_view namespace_name) {
  return join("mutation_dedup_root/v2/", encode_ordval(namespace_name));
}

std::string schema_key(std::string_view namespace_name) {
  return join("namespace_schema/v1/", namespace_name);
}

std::string analyzer_key(std::string_view namespace_name) {
  return join("namespace_analyzer/v1/", namespace_name);
}

std::string ttl_key(std::string_view namespace_name) {
  return join("namespace_ttl/v1/", namespace_name);
}

std::string deletion_key(std::string_view namespace_name) {
  return join("namespace_deletion/v1/", namespace_name);
}

std::string manifest_key(uint64_t region) {
  std::string key(REGION_MANIFEST_V2);
  // Big-endian, so byte order equals numeric order: region 255 ends in 00 FF and sorts before 256,
  // which ends in 01 00.
  base::put_be64(key, region);
  return key;
}

std::string base_descriptor_key(const SegmentRef& segment) {
  return join(BASE_DESCRIPTOR_V2, segment_prefix(segment));
}

std::string text_elided_key(const SegmentRef& segment) {
  return join("text_elided/v1/", segment_prefix(segment));
}

std::string bundle_mapping_key(const SegmentRef& segment) {
  return join(BUNDLE_MAPPING_V2, segment_prefix(segment));
}

std::string channel_frontier_key(ChannelKind kind, const SegmentRef& segment) {
  // The zero byte is added as a char; as the string literal "\0" it would append nothing.
  return join(CHANNEL_FRONTIER_V2, channel_word(kind)) + '\0' + segment_prefix(segment);
}

std::optional<std::string_view> behind_channel_word(std::string_view key) {
  const size_t zero = key.find('\0');
  if (zero == std::string_view::npos) return std::nullopt;
  // The view points into the caller's key and must not outlive its bytes. It is empty, not
  // nullopt, when the zero byte comes last.
  return key.substr(zero + 1);
}

}  // namespace korvel::storage::keys
