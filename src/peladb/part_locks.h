// Keeps compactions away from the tables that an operation on parts works on.
//
// Any thread may call; the calls wait without a limit. Who needs ranges of several families takes
// them in the order of the families' names.
#pragma once

#include "base/function_ref.h"
#include "peladb/common/key_range_lock.h"
#include "peladb/table/table.h"

namespace peladb {

class ColumnFamily;

// No further background job begins while this waits: one could follow the other for ever.
KeyRangeGuard lock_ahead_of_compaction(ColumnFamily& family, KeyRange range);

struct LockedTables {
  KeyRangeGuard range;
  TableList tables;  // what `list` returned last, with the range held
};

// Locks the span of the tables that `list` returns; the whole key space when there are none, or
// when they keep changing.
LockedTables lock_publication_range(ColumnFamily& family,
                                    korvel::base::FunctionRef<TableList()> list);

}  // namespace peladb
