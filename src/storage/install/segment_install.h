// Puts a prepared segment into the store, at the slot that its content names. It can be repeated at
// will: an installed segment is left as it is, one that was written in part is completed, and a
// slot that holds anything else is refused and never touched.
//
// Threads: any number; installations of one segment wait for each other.
#pragma once

#include <cstdint>
#include <string_view>

#include "storage/channel/generation_store.h"
#include "storage/database/storage_db.h"
#include "storage/format/segment_record.h"
#include "storage/format/storage_error.h"
#include "storage/format/text_index.h"
#include "storage/lanes/prepared_base.h"

namespace korvel::storage {

struct MaterializeOutcome {
  SegmentRecord record;   // with the generations that were handed in
  bool replayed = false;  // the slot had the descriptor already; nobody has looked at its base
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
  // Where these texts are; only with `text_elided`.
  const TextIndex* text_index = nullptr;
  // Part of a base is purged also where a manifest lists the slot. For who installs from a bundle:
  // an unmounting that was cut short leaves such slots.
  bool repairs_listed_slot = false;
  // Stored in one step with the base, and not read back. A replay writes those that do not verify.
  channels::Generations generations{};
};

// On success everything is durable and any thread can read the segment.
Result<MaterializeOutcome> materialize_base(StorageDb& db, std::string_view namespace_name,
                                            uint64_t cluster_key, const PreparedBase& base,
                                            const MaterializeOptions& options = {});

// The first and the last steps of materialize_base(), for a caller that writes the lanes itself.

// Takes the slot out of quarantine. True when it holds the segment with this base digest already,
// SegmentSlotCollision when its descriptor names another.
Result<bool> begin_installation(StorageDb& db, const SlotLock& slot,
                                const base::ContentDigest& digest);
// Once all lanes are durable: writes the descriptor, and returns the record without generations.
Result<SegmentRecord> complete_installation(StorageDb& db, const SlotLock& slot,
                                            const BaseDescriptor& descriptor,
                                            bool text_elided = false);

// Without generations.
SegmentRecord segment_record_of(const SegmentRef& segment, const BaseDescriptor& descriptor);
BaseDescriptor descriptor_of(const SegmentRecord& record);

}  // namespace korvel::storage
