// What the disk has damaged is taken out of the store, where the bucket can replace it: a damaged
// table fails every read, purge and compaction of the segments that it holds a part of.
//
// Threads: any; one at a time, the others wait.
#pragma once

#include <cstdint>

#include "storage/format/storage_error.h"

namespace korvel::storage {

class StorageDb;

namespace cas {

// Drops the tables of segments in which reads have met damage, and with each the descriptors and
// bundle mappings of all segments within its range of keys: they are no longer here until they are
// installed from their bundles. So it is for a node that has the bucket. A table stays where a
// manifest lists one of these segments and it has no bundle. What nothing lists is what a seal or a
// merge is storing, or has left behind: it must do without, for its documents are in the journal or
// in the segments to be merged. Returns how many tables it dropped.
//
// Busy while one of the segments has a reader that doesn't leave at once; the caller has none, and
// holds no slot's lock.
Result<uint64_t> drop_damaged_tables(StorageDb& db);

}  // namespace cas

}  // namespace korvel::storage
