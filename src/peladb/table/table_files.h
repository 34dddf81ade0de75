// A table as the bytes of its files, read through the tier that it lies on: for moving it to
// another tier and for describing it to other databases. No file is ever in memory whole here.
//
// Plain functions, for any thread.
#pragma once

#include "peladb/common/db_error.h"
#include "peladb/table/table.h"

namespace peladb {

// SHA-256 of the key file followed by the value log. They are read only the first time.
Result<Table::Digest> table_content_digest(const Table& table);

// Writes the files of `from`, durably, where those of `to` belong, which learns its digest. A table
// that is damaged is refused, rather than handed to everybody who reads that tier. After an error
// the tier may hold any part of the files.
Status copy_table_to_tier(const Table& from, const Table& to);

}  // namespace peladb
