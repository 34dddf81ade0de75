// Proves that what the store holds in a slot is exactly the segment that a record describes: every
// rule of its base lanes, their roots, its impacts and its vectors. Runs once on every segment that
// was sealed, merged or installed, and repairs nothing.
//
// It reads each lane once, side by side on the fork-join pool and past the block cache, and keeps
// only a few numbers for each document and term. Of several faults it names the same one every
// time.
//
// Threads: any number at once. It counts as a reader of the slot and takes no lock.
#pragma once

#include <cstdint>
#include <optional>

#include "base/digest.h"
#include "storage/database/storage_db.h"
#include "storage/format/segment_record.h"

namespace korvel::storage::validate {

enum class ValidationLevel : uint8_t {
  Full,
  // For a slot whose marker says that the texts stay in the bucket: the root of d_doc is believed.
  TextElided,
};

struct SegmentValidation {
  base::ContentDigest base_digest;
  uint64_t records = 0;  // stored values that were verified, and their bytes
  uint64_t bytes = 0;
  std::optional<base::ContentDigest> impact_generation{};
  std::optional<base::ContentDigest> vector_generation{};
};

// A broken rule is CorruptSegment or a decoder's error; a failure to read is neither.
Result<SegmentValidation> validate_segment_record(const StorageDb& db, const SegmentRecord& record,
                                                  ValidationLevel level);

}  // namespace korvel::storage::validate
