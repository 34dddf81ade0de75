// What one reader of a table carries from one block or value to the next. A point read makes a
// fresh one; an iterator keeps its own.
#pragma once

#include "peladb/common/cache_use.h"
#include "peladb/tier/tier_file.h"

namespace peladb {

struct TableAccess {
  CacheUse cache_use = CacheUse::Fill;
  ReadAhead key_file{};  // used where the files are not mapped
  ReadAhead value_log{};
};

}  // namespace peladb
