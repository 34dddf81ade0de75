/*
 * Turns built segments into NewSegments: a record, a hold on its slot and, with a bucket, the
 * digest of the uploaded bundle. materialize_segment stores a whole segment, finish_segment adds
 * the vectors to one stored earlier, and both hand the outcome to upload, which passes on errors
 * or makes the bundle. The list of holds is shared between threads under its own mutex, and a slot
 * is on it while someone keeps its SlotHold.
 */
#include "server/state/segment_writer.h"

#include <cstdio>
#include <utility>

#include <fmt/core.h>

#include "base/result.h"
#include "server/bucket/obj_store_storage.h"
#include "storage/bundle/bundle_publish.h"
#include "storage/database/segment_markers.h"
#include "storage/seal/segment_seal.h"

namespace korvel::server {

std::unexpected<ServerError> vector_channel_failure(const vector::VectorError& cause) {
  return internal_failure("vector channel: " + cause.message());
}

Result<NewSegment> SegmentWriter::materialize_segment(std::string_view name, uint64_t cluster_key,
                                                      const index::IndexSegment& segment,
                                                      vector::VectorSet vectors) {
  metrics_.seals_total.add();
  fmt::print(stderr, "materialize: {} bucket {} docs={}\n", name, cluster_key, segment.docs.size());
  // The slot becomes known only within store_segment, which passes it to the callback. The hold is
  // kept out here because one local to the callback would end with it.
  SlotHold hold;
  auto stored = storage::store_segment(
      storage_, name, cluster_key, segment,
      {.impacts = options_.impacts, .vectors = with_settings(std::move(vectors))},
      [&](const storage::SegmentRef& slot) { hold = hold_slot(slot); });
  return upload(std::move(stored), std::move(hold));
}

Result<NewSegment> SegmentWriter::finish_segment(storage::SegmentRecord record, SlotHold hold,
                                                 vector::VectorSet vectors) {
  metrics_.seals_total.add();
  return upload(storage::finish_stored_segment(storage_, std::move(record),
                                               with_settings(std::move(vectors))),
                std::move(hold));
}

SlotHold SegmentWriter::hold_slot(const storage::SegmentRef& slot) {
  SlotHold hold = std::make_shared<const storage::SegmentRef>(slot);
  const std::lock_guard lock(holds_mutex_);
  // The list has weak pointers only, so it keeps no slot held by itself. Dead entries are cleared
  // at each new hold, which bounds its growth.
  std::erase_if(holds_, [](const SlotHold::weak_type& earlier) { return earlier.expired(); });
  holds_.push_back(hold);
  return hold;
}

std::vector<storage::SegmentRef> SegmentWriter::held_slots() const {
  std::vector<storage::SegmentRef> slots;
  const std::lock_guard lock(holds_mutex_);
  for (const SlotHold::weak_type& hold : holds_)
    if (const SlotHold held = hold.lock()) slots.push_back(*held);
  return slots;
}

storage::SegmentVectors SegmentWriter::with_settings(vector::VectorSet vectors) const {
  return {std::move(vectors), options_.vector_metric, options_.ivf_min_vectors};
}

// When this fails, the hold passed in is dropped on return, so a segment that came to nothing
// doesn't stay held by this call.
Result<NewSegment> SegmentWriter::upload(storage::Result<storage::SegmentRecord> stored,
                                         SlotHold hold) {
  if (!stored) {
    if (const auto* refused = stored.error().as<storage::StorageError::Vector>())
      return vector_channel_failure(refused->cause);
    return std::unexpected(stored.error());
  }
  NewSegment segment{{std::move(*stored)}, std::move(hold)};
  if (bucket_ != nullptr) {
    // Before it has a bundle, a repair of the store may have taken it for a leftover.
    const storage::SegmentRef& slot = segment.sealed.record.segment;
    // Pinned before it is looked up, so that a slot found here stays while encode_bundle reads it.
    // The pin lasts to the end of this block.
    KORVEL_TRY(pin, storage::SlotPin::acquire(storage_.slots(), slot));
    KORVEL_TRY(descriptor, storage::writer::read_base_descriptor(storage_, slot));
    if (!descriptor) {
      return std::unexpected(storage::StorageError(storage::StorageError::SegmentNotFound{
          slot.namespace_name, slot.cluster_key, slot.segment}));
    }
    ObjStoreStorage tier(*bucket_);
    KORVEL_TRY(bundle, storage::cas::encode_bundle(tier, storage_, segment.sealed.record));
    segment.sealed.bundle = bundle.digest;
  }
  return segment;
}

}  // namespace korvel::server
