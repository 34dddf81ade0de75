// The MANIFEST: the one file that says which column families, options and tables a database
// consists of, and where its counters go on. It is always replaced whole.
//
// Plain functions. Any thread may call; two write() calls for one path must not run at once.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "peladb/common/db_error.h"
#include "peladb/common/options.h"
#include "peladb/table/table_meta.h"

namespace peladb {

struct CfManifest {
  std::string name;
  std::string options;            // ColumnFamilyConfig::encode()
  std::vector<TableMeta> tables;  // level 0 first, each level in its own order

  friend bool operator==(const CfManifest&, const CfManifest&) = default;
};

struct DbManifest {
  std::optional<uint64_t> instance_nonce;
  std::vector<CfManifest> column_families;  // in no particular order
  uint64_t next_table_id = 1;
  uint64_t last_seq = 0;
  WalLayout wal_layout = WalLayout::PerColumnFamily;

  friend bool operator==(const DbManifest&, const DbManifest&) = default;
};

namespace manifest {

std::string encode(const DbManifest& manifest);

// Anything but a complete valid file is Corruption "manifest: corrupt or invalid".
Result<DbManifest> decode(std::string_view bytes);

// Replaces the file at `path`. On success the new content is on disk and survives a crash; after a
// failure either content may be found there.
Status write(const DbManifest& manifest, const std::string& path);

// A missing file gives the manifest of a new database.
Result<DbManifest> read(const std::string& path);

}  // namespace manifest

}  // namespace peladb
