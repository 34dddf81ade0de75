// What a node must know of a namespace before it can serve it: its schema, the version of the
// analyzer that its text is indexed with, its time to live, and whether it is half deleted.
//
// Threads: any; the last store of a record wins.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "storage/database/storage_db.h"

namespace korvel::storage::meta {

// The bytes as they were stored; none when the namespace has no schema, which an empty one is not.
Result<std::optional<std::string>> load_schema(const StorageDb& db,
                                               std::string_view namespace_name);
Status store_schema(StorageDb& db, std::string_view namespace_name, std::string_view schema);
Status delete_schema(StorageDb& db, std::string_view namespace_name);

Result<std::optional<uint32_t>> load_analyzer_version(const StorageDb& db,
                                                      std::string_view namespace_name);
Status store_analyzer_version(StorageDb& db, std::string_view namespace_name, uint32_t version);
// For a new namespace that uses the default version and so stores none: one of the same name may
// have left its record.
Status delete_analyzer_version(StorageDb& db, std::string_view namespace_name);

// 0: none. It changes with a checkpoint, in the transaction of commit_meta_batch().
Result<uint64_t> load_ttl_ms(const StorageDb& db, std::string_view namespace_name);
void stage_ttl_ms(peladb::Txn& txn, const StorageDb& db, std::string_view namespace_name,
                  uint64_t ttl_ms);

// The checkpoint that drops a namespace records its deletion. The record stays until the journal of
// the namespace is gone too, so that a crash between the two brings no document back.
Result<bool> is_deletion_recorded(const StorageDb& db, std::string_view namespace_name);
Result<std::vector<std::string>> recorded_deletions(const StorageDb& db);
Status remove_deletion_record(StorageDb& db, std::string_view namespace_name);

}  // namespace korvel::storage::meta
