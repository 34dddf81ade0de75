// Writes and deletes whole ranges of the data families, past the log. This is how segments and
// generations come and go: unlike commits to those families it is durable, and a crash leaves all
// of it or nothing.
//
// Threads: any; works on the fork-join pool. The caller holds the lock of the slot.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "storage/database/storage_db.h"
#include "storage/format/lane_entry.h"

namespace korvel::storage {

struct RangeReplacement {
  peladb::ColumnFamilyRef family;
  std::string prefix;  // of all keys in the range
  // What the range is to hold, one piece after the other; none: it is deleted.
  std::vector<const LaneEntries*> pieces{};
};

// Afterwards each range holds exactly its entries. They become readable in the order given.
Status replace_ranges(StorageDb& db, std::span<const RangeReplacement> ranges);

}  // namespace korvel::storage
