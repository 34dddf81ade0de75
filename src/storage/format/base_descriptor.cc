/*
 * Writes a segment's descriptor as a record of fixed size and reads it back. Both directions walk
 * the same fields in the same order, so a change to one needs the same change in the other.
 */
#include "storage/format/base_descriptor.h"

#include "storage/format/value_reader.h"

namespace korvel::storage {

// The version of the record, apart from the segment's own.
constexpr uint8_t RECORD_VERSION = 1;

std::string encode_base_descriptor(const BaseDescriptor& descriptor) {
  std::string value;
  // One version byte, 16 bytes of numbers and seven digests of 32 bytes: 1 + 16 + 224 = 241.
  value.reserve(BASE_DESCRIPTOR_BYTES);
  base::put_u8(value, RECORD_VERSION);
  value.append(descriptor.digest.view());
  base::put_be32(value, descriptor.format_version);
  base::put_be32(value, descriptor.analyzer_version);
  base::put_be64(value, descriptor.doc_count);
  for (const base::ContentDigest& root : descriptor.lane_roots) value.append(root.view());
  return value;
}

Result<BaseDescriptor> decode_base_descriptor(std::string_view value) {
  ValueReader reader(value, "m_meta");
  uint8_t version = 0;
  if (!reader.read_u8(version)) return reader.truncated();
  if (version != RECORD_VERSION) return reader.malformed("unknown base-descriptor codec version");

  BaseDescriptor descriptor;
  // After a failed read the && skips all later ones, so the single check behind the loop covers
  // every field.
  bool whole =
      read_digest(reader, descriptor.digest) && reader.read_be32(descriptor.format_version) &&
      reader.read_be32(descriptor.analyzer_version) && reader.read_be64(descriptor.doc_count);
  for (base::ContentDigest& root : descriptor.lane_roots)
    whole = whole && read_digest(reader, root);
  if (!whole) return reader.truncated();
  KORVEL_TRY_VOID(reader.finish());
  return descriptor;
}

}  // namespace korvel::storage
