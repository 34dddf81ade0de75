// The giving side of parts (part.h): moving a partition's tables onto a tier, and describing them.
//
// Threads: any. Readers go on throughout and find a table in its old place or in the new one; the
// old files go with their last reader.
#pragma once

#include <string_view>

#include "peladb/common/db_error.h"

namespace peladb {

class ColumnFamily;
struct DbCore;

// As Db::publish_part().
Status publish_part(DbCore& db, ColumnFamily& family, std::string_view partition,
                    std::string_view tier);

}  // namespace peladb
