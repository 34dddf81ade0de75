/*
 * Reads and writes the single records that describe a segment and searches the region manifests
 * for segments. A point read reports an absent key as nullopt or false and keeps failures as
 * errors, so that callers can tell the two apart. Both changes of the text-elided marker write
 * first and evict the segment from the caches second. The manifest search loads the records under
 * a key prefix, decodes them one by one and ends at the first match.
 */
#include "storage/database/segment_markers.h"

#include <algorithm>

#include "base/result.h"
#include "storage/database/range_replacement.h"
#include "storage/database/range_scan.h"
#include "storage/database/region_manifest.h"
#include "storage/format/metadata_keys.h"

namespace korvel::storage::writer {

constexpr std::string_view TEXT_ELIDED = "\x01";

Result<std::optional<BaseDescriptor>> read_base_descriptor(const StorageDb& db,
                                                           const SegmentRef& segment) {
  KORVEL_TRY(value, db.read(db.cf().m_meta, keys::base_descriptor_key(segment)));
  if (!value) return std::nullopt;
  return decode_base_descriptor(*value);
}

Status write_base_descriptor(StorageDb& db, const SegmentRef& segment,
                             const BaseDescriptor& descriptor) {
  return db.write(db.cf().m_meta, keys::base_descriptor_key(segment),
                  encode_base_descriptor(descriptor));
}

Status write_text_elided_marker(StorageDb& db, const SegmentRef& segment) {
  KORVEL_TRY_VOID(db.write(db.cf().m_meta, keys::text_elided_key(segment), TEXT_ELIDED));
  // Evicting before the write would let a reader cache the old marker again. If the write fails,
  // the function has returned by now and the caches stay as they are.
  db.evict_segment(segment);
  return {};
}

Status remove_text_elided_marker(StorageDb& db, const SegmentRef& segment) {
  KORVEL_TRY_VOID(db.remove(db.cf().m_meta, keys::text_elided_key(segment)));
  db.evict_segment(segment);
  return {};
}

Result<bool> read_text_elided_marker(const StorageDb& db, const SegmentRef& segment) {
  KORVEL_TRY(value, db.read(db.cf().m_meta, keys::text_elided_key(segment)));
  return value && is_text_elided(*value);
}

// Only the beginning counts: a value with more bytes after the first still says elided, an empty
// one does not.
bool is_text_elided(std::string_view marker) { return marker.starts_with(TEXT_ELIDED); }

Status write_text_object_index(StorageDb& db, const SlotLock& slot, const TextIndex& index) {
  // A commit to a data family would not be durable.
  LaneEntries entry;
  // The empty key adds nothing to text_index_key, which is exactly where read_text_object_index
  // looks for the record.
  entry.add({}, textobj::encode_text_index(index));
  const RangeReplacement range{db.cf().s_pass, keys::text_index_key(slot.segment()), {&entry}};
  return replace_ranges(db, {&range, 1});
}

// The answer false needs both forms read and decoded to the end. A match returns at once, so a
// broken manifest behind it goes unnoticed, while one before it ends the search with the error.
Result<bool> any_listed(const StorageDb& db, ListedFilter is_wanted) {
  KORVEL_TRY(legacy, scan_meta_prefix(db, keys::REGION_MANIFEST_V1));
  for (const auto& [key, value] : legacy) {
    KORVEL_TRY(manifest, region_manifest::decode_v1(value));
    for (const region_manifest::LegacyNamespace& entry : manifest.namespaces) {
      for (const SegmentRef& segment : entry.segments) {
        if (is_wanted({.segment = segment, .format_version = 0})) return true;
      }
    }
  }
  KORVEL_TRY(current, scan_meta_prefix(db, keys::REGION_MANIFEST_V2));
  for (const auto& [key, value] : current) {
    KORVEL_TRY(manifest, region_manifest::decode_v2(value));
    for (const ManifestNamespace& entry : manifest.namespaces) {
      if (std::ranges::any_of(entry.segments, is_wanted)) return true;
    }
  }
  return false;
}

Result<bool> slot_in_region_manifests(const StorageDb& db, const SegmentRef& segment) {
  return any_listed(db, [&](const SegmentRecord& listed) { return listed.segment == segment; });
}

Result<std::vector<MetaRecord>> scan_meta_prefix(const StorageDb& db, std::string_view prefix) {
  peladb::DbIterator scan = scan_range(db, db.cf().m_meta, keys::prefix_range(prefix));
  std::vector<MetaRecord> records;
  for (; scan.valid(); scan.next()) {
    records.push_back({std::string(scan.key()), std::string(scan.value())});
  }
  // The loop also ends when the scan fails. Without this check a truncated list would pass for a
  // whole one, and any_listed could answer false for a segment that is listed.
  KORVEL_TRY_VOID(check_scan_complete(scan.status()));
  return records;
}

}  // namespace korvel::storage::writer

namespace korvel::storage::textobj {

Result<std::optional<TextIndex>> read_text_object_index(const StorageDb& db,
                                                        const SegmentRef& segment,
                                                        const DecodeLimits& limits) {
  KORVEL_TRY(value, db.read(db.cf().s_pass, keys::text_index_key(segment)));
  if (!value) return std::nullopt;
  return decode_text_index(*value, limits);
}

}  // namespace korvel::storage::textobj
