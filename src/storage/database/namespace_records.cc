#include "storage/database/namespace_records.h"

#include <fmt/format.h>

#include "base/bytes.h"
#include "base/result.h"
#include "storage/format/metadata_keys.h"

namespace korvel::storage::meta {

Result<std::optional<std::string>> load_schema(const StorageDb& db,
                                               std::string_view namespace_name) {
  return db.read(db.cf().m_meta, keys::schema_key(namespace_name));
}

Status store_schema(StorageDb& db, std::string_view namespace_name, std::string_view schema) {
  return db.write(db.cf().m_meta, keys::schema_key(namespace_name), schema);
}

Result<std::optional<uint32_t>> load_analyzer_version(const StorageDb& db,
                                                      std::string_view namespace_name) {
  KORVEL_TRY(value, db.read(db.cf().m_meta, keys::analyzer_key(namespace_name)));
  if (!value) return std::nullopt;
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

}  // namespace korvel::storage::meta
