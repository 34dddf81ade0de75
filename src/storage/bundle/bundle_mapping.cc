/*
 * Keeps a digest per segment in m_meta, written and read under the same key.
 */
#include "storage/bundle/bundle_mapping.h"

#include "base/result.h"
#include "storage/database/storage_db.h"
#include "storage/format/metadata_keys.h"

namespace korvel::storage::cas {

Result<std::optional<base::ContentDigest>> read_bundle_mapping(const StorageDb& db,
                                                               const SegmentRef& segment) {
  KORVEL_TRY(value, db.read(db.cf().m_meta, keys::bundle_mapping_key(segment)));
  // A segment without a mapping is an ordinary answer, while a value that is no digest is an
  // error, so callers can tell absence from damage.
  if (!value) return std::nullopt;
  if (const auto digest = base::ContentDigest::from_bytes(*value)) return digest;
  return std::unexpected(StorageError::Corrupt{
      "cas_bundle mapping for " + segment.to_path_string() + " is not a 32-byte digest"});
}

Status write_bundle_mapping(StorageDb& db, const SegmentRef& segment,
                            const base::ContentDigest& digest) {
  // A failed write returns before the wait below.
  KORVEL_TRY_VOID(db.write(db.cf().m_meta, keys::bundle_mapping_key(segment), digest.view()));
  // Other threads tell by it that the segment has arrived.
  db.await_visible_commits();
  return {};
}

}  // namespace korvel::storage::cas
