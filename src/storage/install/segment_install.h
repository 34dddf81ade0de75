// Puts a prepared segment into the store, at the slot that its content names. It can be repeated at
// will: an installed segment is left as it is, one that was written in part is completed, and a
// slot that holds anything else is refused and never touched.
//
// Threads: any number; installations of one segment wait for each other.
#pragma once

#include <cstdint>
#include <string_view>

#include "storage/database/storage_db.h"
#include "storage/format/segment_record.h"
#include "storage/format/storage_error.h"
#include "storage/lanes/prepared_base.h"

namespace korvel::storage {

struct MaterializeOutcome {
  SegmentRecord record;  // without impacts or vectors
  // Entries of the base lanes that were found or read back in the store.
  uint64_t keys_written = 0;
  uint64_t value_bytes = 0;
};

struct MaterializeOptions {
  // Reads the lanes back and compares them after they were written.
  bool verify = false;
  // The documents of the prepared base carry no texts, as these stay in the bucket. Recorded with
  // the segment, so that nobody takes the texts for empty.
  bool text_elided = false;
};

// On success everything is durable and any thread can read the segment.
Result<MaterializeOutcome> materialize_base(StorageDb& db, std::string_view namespace_name,
                                            uint64_t cluster_key, const PreparedBase& base,
                                            const MaterializeOptions& options = {});

}  // namespace korvel::storage
