// What one commit writes to one family, with the sequences filled in.
#pragma once

#include <span>

#include "peladb/common/write_record.h"

namespace peladb {

class ColumnFamily;

struct FamilyWrites {
  ColumnFamily* family;
  std::span<const WriteRecord> records;
};

}  // namespace peladb
