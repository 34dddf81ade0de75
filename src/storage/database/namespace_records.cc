/*
 * Keeps small facts about a namespace in m_meta, each under a key of its own that is built from
 * the name. Schema, analyzer version and deletion record are read, written and removed one at a
 * time, while a new time to live is staged in the caller's transaction and takes effect with its
 * commit. An absent key is a valid answer for each of them, whereas a number of the wrong length
 * is reported as corrupt.
 */
#include "storage/database/namespace_records.h"

#include <fmt/format.h>

#include "base/bytes.h"
#include "base/result.h"
#include "storage/database/segment_markers.h"
#include "storage/format/metadata_keys.h"

namespace korvel::storage::meta {

Result<std::optional<std::string>> load_schema(const StorageDb& db,
                                               std::string_view namespace_name) {
  return db.read(db.cf().m_meta, keys::schema_key(namespace_name));
}

Status store_schema(StorageDb& db, std::string_view namespace_name, std::string_view schema) {
  return db.write(db.cf().m_meta, keys::schema_key(namespace_name), schema);
}

Status delete_schema(StorageDb& db, std::string_view namespace_name) {
  return db.remove(db.cf().m_meta, keys::schema_key(namespace_name));
}

Result<std::optional<uint32_t>> load_analyzer_version(const StorageDb& db,
                                                      std::string_view namespace_name) {
  KORVEL_TRY(value, db.read(db.cf().m_meta, keys::analyzer_key(namespace_name)));
  if (!value) return std::nullopt;
  // Checked first, because load_le32() gets a bare pointer and cannot see where the value ends.
  if (value->size() != sizeof(uint32_t)) {
    return std::unexpected(StorageError::Corrupt{fmt::format(
        "analyzer-version record for {} is {} bytes, want 4", namespace_name, value->size())});
  }
  return base::load_le32(value->data());
}

Status store_analyzer_version(StorageDb& db, std::string_view namespace_name, uint32_t version) {
  std::string value;
  base::put_le32(value, version);
  return db.write(db.cf().m_meta, keys::analyzer_key(namespace_name), value);
}

Status delete_analyzer_version(StorageDb& db, std::string_view namespace_name) {
  return db.remove(db.cf().m_meta, keys::analyzer_key(namespace_name));
}

Result<uint64_t> load_ttl_ms(const StorageDb& db, std::string_view namespace_name) {
  KORVEL_TRY(value, db.read(db.cf().m_meta, keys::ttl_key(namespace_name)));
  // No record reads as 0, so callers see one form of having no time to live.
  if (!value) return 0;
  if (value->size() != sizeof(uint64_t)) {
    return std::unexpected(StorageError::Corrupt{fmt::format(
        "time-to-live record for {} is {} bytes, want 8", namespace_name, value->size())});
  }
  return base::load_le64(value->data());
}

void stage_ttl_ms(peladb::Txn& txn, const StorageDb& db, std::string_view namespace_name,
                  uint64_t ttl_ms) {
  std::string value;
  // 0 becomes a tombstone instead of eight zero bytes, which also removes a value that was stored
  // before.
  if (ttl_ms != 0) base::put_le64(value, ttl_ms);
  txn.stage_write(db.cf().m_meta, keys::ttl_key(namespace_name), value, 0,
                  /*tombstone=*/ttl_ms == 0);
}

Result<bool> is_deletion_recorded(const StorageDb& db, std::string_view namespace_name) {
  KORVEL_TRY(value, db.read(db.cf().m_meta, keys::deletion_key(namespace_name)));
  // The presence of the key decides, whatever its value is.
  return value.has_value();
}

Result<std::vector<std::string>> recorded_deletions(const StorageDb& db) {
  // The key of the empty name is the bare prefix that the keys of all names share; what follows it
  // in a found key is the name.
  const std::string prefix = keys::deletion_key("");
  KORVEL_TRY(records, writer::scan_meta_prefix(db, prefix));
  std::vector<std::string> names;
  for (const writer::MetaRecord& record : records)
    names.push_back(record.key.substr(prefix.size()));
  return names;
}

Status remove_deletion_record(StorageDb& db, std::string_view namespace_name) {
  return db.remove(db.cf().m_meta, keys::deletion_key(namespace_name));
}

}  // namespace korvel::storage::meta
