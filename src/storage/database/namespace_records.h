// What a node must know of a namespace before it can serve it: its schema, and the version of the
// analyzer that its text is indexed with.
//
// Threads: any; the last store of a record wins.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "storage/database/storage_db.h"

namespace korvel::storage::meta {

// The bytes as they were stored; none when the namespace has no schema, which an empty one is not.
Result<std::optional<std::string>> load_schema(const StorageDb& db,
                                               std::string_view namespace_name);
Status store_schema(StorageDb& db, std::string_view namespace_name, std::string_view schema);

Result<std::optional<uint32_t>> load_analyzer_version(const StorageDb& db,
                                                      std::string_view namespace_name);
Status store_analyzer_version(StorageDb& db, std::string_view namespace_name, uint32_t version);
// For a new namespace that uses the default version and so stores none: one of the same name may
// have left its record.
Status delete_analyzer_version(StorageDb& db, std::string_view namespace_name);

}  // namespace korvel::storage::meta
