/*
 * Builds the part lists that let other nodes mount a namespace's tables. Buckets with new segments
 * are published afresh, and other buckets that still have segments keep their earlier list. A
 * bucket is published only while all its segments are pinned and whole; otherwise its list is
 * empty, which readers take as nothing to mount.
 */
#include "server/residency/part_publication.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "base/result.h"
#include "server/residency/shared_tier.h"
#include "storage/bundle/bundle_mapping.h"
#include "storage/database/segment_markers.h"
#include "storage/format/part_manifest.h"

namespace korvel::server {
namespace {

using manifest::PartRecord;
using PartList = std::vector<PartRecord>;

// None unless all of the segment is here. The pin keeps it from eviction.
storage::Result<std::optional<storage::SlotPin>> pin_if_whole(const storage::StorageDb& db,
                                                              const SealedSegment& segment) {
  const storage::SegmentRef& slot = segment.record.segment;
  // The pin comes before the reads below, so eviction can't undo what they find. Failing to get it
  // means "not whole" rather than an error.
  storage::Result<storage::SlotPin> pin = storage::SlotPin::acquire(db.slots(), slot);
  if (!pin || !segment.bundle) return std::nullopt;
  KORVEL_TRY(mapped, storage::cas::read_bundle_mapping(db, slot));
  KORVEL_TRY(text_elided, storage::writer::read_text_elided_marker(db, slot));
  if (mapped != segment.bundle || text_elided) return std::nullopt;
  return std::move(*pin);
}

PartRecord record_of(const peladb::PartManifest& part) {
  PartRecord record{.object_names = {}, .blob = storage::part_manifest::encode(part)};
  // Every table must have an object by now, as it is dereferenced unchecked.
  for (const peladb::PartTable& table : part.tables) record.object_names.push_back(*table.object);
  return record;
}

bool fits_a_leaf(const PartRecord& record) {
  return record.object_names.size() <= PartRecord::NAMES_MAX &&
         record.blob.size() <= PartRecord::BLOB_BYTES_MAX;
}

storage::Result<PartList> publish_bucket(storage::StorageDb& db, std::string_view namespace_name,
                                         uint64_t cluster_key,
                                         std::span<const SealedSegment> listed) {
  // Held until the function returns, so that the segments checked first are still here when the
  // partition is published.
  std::vector<storage::SlotPin> pins;
  for (const SealedSegment& segment : listed) {
    // What a branch has from its source lies in the source's partition.
    if (!lies_in(segment.record.segment, namespace_name, cluster_key)) continue;
    KORVEL_TRY(pin, pin_if_whole(db, segment));
    // One segment that isn't whole empties the list for the entire bucket.
    if (!pin) return PartList();
    pins.push_back(std::move(*pin));
  }
  KORVEL_TRY(parts, db.publish_partition(namespace_name, cluster_key, SHARED_TIER_NAME));
  PartList list;
  for (const peladb::PartManifest& part : parts) list.push_back(record_of(part));
  // No node could read a root with such a leaf.
  if (!std::ranges::all_of(list, fits_a_leaf)) list.clear();
  return list;
}

}  // namespace

storage::Result<PartBuckets> publish_part_buckets(storage::StorageDb& db,
                                                  std::string_view namespace_name,
                                                  std::span<const SealedSegment> before,
                                                  std::span<const SealedSegment> after,
                                                  const PartBuckets& lists_before) {
  PartBuckets lists;
  for (const uint64_t cluster_key : cluster_keys_of_new_segments(before, after)) {
    KORVEL_TRY_ASSIGN(lists[cluster_key], publish_bucket(db, namespace_name, cluster_key, after));
  }
  for (const SealedSegment& segment : after) {
    const auto kept = lists_before.find(segment.record.segment.cluster_key);
    // `try_emplace` leaves a fresh list alone, even an empty one. If bucket 7 had 2 records and
    // gains a segment that isn't whole, its list stays empty instead of going back to the 2
    // records. A bucket with no segment left in `after` isn't carried over.
    if (kept != lists_before.end()) lists.try_emplace(kept->first, kept->second);
  }
  return lists;
}

}  // namespace korvel::server
