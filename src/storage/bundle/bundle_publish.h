// Segments on their way out of the store: published to the bucket as a bundle with its text object,
// or packed once more for a peer. Both give the same bytes, and so the same name, on every node.
//
// Paths on the tier are relative to the bucket's root.
//
// Threads: any number. Both count as readers of the segment's slot, which keeps purges away.
#pragma once

#include <cstdint>
#include <string>

#include "base/digest.h"
#include "peladb/tier/tier.h"
#include "storage/format/decode_limits.h"
#include "storage/format/segment_record.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

class StorageDb;

namespace cas {

struct PublishedBundle {
  SegmentRecord record;
  base::ContentDigest digest;  // the bundle's name
  uint64_t bytes_written = 0;  // bundle and text object together
};

// Proves the stored segment against its record, then writes the text object, the bundle and the
// local mapping, in this order. What a reader with these limits would refuse is refused before
// anything is written, and so is a copy without texts. Repeating it is harmless.
Result<PublishedBundle> encode_bundle(peladb::TierStorage& tier, StorageDb& db,
                                      const SegmentRecord& record, const DecodeLimits& limits = {});

struct ServedBundle {
  std::string bytes;
  base::ContentDigest digest;  // of these bytes
};

// The bundle of the segment as it is stored, unchecked: a copy that is damaged or has no texts
// gives another digest than the published one, and the caller must not send it then.
Result<ServedBundle> serve_bundle(StorageDb& db, const SegmentRecord& record,
                                  const DecodeLimits& limits = {});

}  // namespace cas

}  // namespace korvel::storage
