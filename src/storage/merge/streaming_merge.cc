/*
 * Merges segments in two passes over the same inputs. The first only hashes the merged lanes;
 * their digests give the descriptor, and the descriptor gives the slot. The second sends the same
 * lanes to that slot, under its lock, with the first pass's digests to hold them against. It is
 * skipped where the slot already holds the segment with its impacts, and a base that is already
 * complete is not written again. Both passes must therefore use the same inputs, plan and ranges
 * of terms.
 */
#include "storage/merge/streaming_merge.h"

#include <memory>
#include <string>

#include "base/result.h"
#include "storage/channel/impact_generation.h"
#include "storage/database/quarantine.h"
#include "storage/database/segment_markers.h"
#include "storage/install/segment_install.h"
#include "storage/install/slot_lanes.h"
#include "storage/merge/document_plan.h"
#include "storage/merge/lane_emitter.h"
#include "storage/merge/lane_sink.h"
#include "storage/merge/prewalk.h"

namespace korvel::storage::merge_stream {
namespace {

// About 3 MB of entries: enough for all threads of the pool. The allocator keeps several times a
// batch for each of them.
constexpr uint64_t POSTINGS_PER_RANGE = 128 * 1024;

BaseDescriptor merged_descriptor(const DocumentPlan& plan, const MergedDigests& digests) {
  BaseDescriptor descriptor;
  descriptor.analyzer_version = plan.analyzer_version;
  descriptor.doc_count = plan.doc_count();
  for (size_t lane = 0; lane < BASE_LANES; ++lane) {
    descriptor.lane_roots[lane] = digests.base_lanes[lane].root;
  }
  // Comes last, as the digest is computed from the fields set above.
  descriptor.digest = base_descriptor_digest(descriptor);
  return descriptor;
}

// For a slot without a descriptor: whether an earlier merge got as far as these base lanes. Other
// leftovers are purged.
Result<bool> adopt_or_purge_base(StorageDb& db, const SlotLock& slot,
                                 const MergedDigests& digests) {
  bool occupied = false;
  bool matching = true;
  for (size_t lane = 0; lane < BASE_LANES; ++lane) {
    KORVEL_TRY(stored, read_back_lane(db, slot.segment(), static_cast<BaseLane>(lane)));
    occupied |= stored.entry_count != 0;
    matching &= stored.read_back_digest == digests.base_lanes[lane].read_back;
  }
  // An empty slot gives false even if the merged lanes are empty too and so match. An occupied one
  // gives true only if every lane matches.
  if (!occupied || matching) return occupied;

  // A slot that a manifest lists is in use as stored data, so its lanes are reported as corrupt
  // and not purged.
  KORVEL_TRY(is_listed, writer::slot_in_region_manifests(db, slot.segment()));
  if (is_listed) {
    return corrupt_segment(slot.segment(), "base",
                           "manifest-referenced slot holds an unmarked, non-matching base");
  }
  KORVEL_TRY_VOID(purge_slot_lanes(db, slot));
  return false;
}

// Returns whether the slot held the segment with its impacts already.
Result<bool> install(StorageDb& db, const SegmentRef& segment, const BaseDescriptor& descriptor,
                     const MergedDigests& digests, base::FunctionRef<Status(LaneSink&)> emit) {
  const SlotLock slot(db.slots(), segment);
  KORVEL_TRY(has_descriptor, begin_installation(db, slot, descriptor.digest));
  // Comes before the early return below, so that a slot which is reused leaves the quarantine too.
  KORVEL_TRY_VOID(gc::release_from_quarantine(db, {segment, digests.impact.digest}));
  if (has_descriptor && channels::verify_impact_generation(db, segment, digests.impact)) {
    return true;
  }

  KORVEL_TRY(has_base, has_descriptor ? true : adopt_or_purge_base(db, slot, digests));
  const auto sink = std::make_unique<WriteSink>(db, segment, digests, has_base);
  KORVEL_TRY_VOID(emit(*sink));
  // Has to succeed before the descriptor is written, because a descriptor marks the base as
  // complete. After a failure here a new slot stays without one, and the next merge checks its
  // lanes before it adopts or purges them.
  KORVEL_TRY_VOID(sink->finish());
  // A base that was complete before stays as it is, also one without its texts.
  if (!has_descriptor) KORVEL_TRY_VOID(complete_installation(db, slot, descriptor));
  db.await_visible_commits();
  return false;
}

}  // namespace

Result<StreamedMergeOutcome> merge_segments_streaming(
    StorageDb& db, std::string_view namespace_name, uint64_t cluster_key, MergeInputs inputs,
    uint64_t chunk_docs, const std::function<void(const SegmentRef&)>& on_slot) {
  KORVEL_TRY(plan, plan_documents(inputs));
  KORVEL_TRY(terms, prewalk(inputs, POSTINGS_PER_RANGE));
  PeakEstimate peak;  // the same in both passes
  const auto emit = [&](LaneSink& sink) -> Status {
    KORVEL_TRY_ASSIGN(peak, emit_lanes(inputs, plan, terms, chunk_docs, sink));
    return {};
  };

  const auto hashes = std::make_unique<HashSink>();
  KORVEL_TRY_VOID(emit(*hashes));
  KORVEL_TRY(digests, hashes->finish());
  const BaseDescriptor descriptor = merged_descriptor(plan, digests);
  const SegmentRef segment{.namespace_name = std::string(namespace_name),
                           .cluster_key = cluster_key,
                           .segment = descriptor.slot()};
  // The slot is known only now, after the first pass, and this merge has not written to it yet.
  if (on_slot) on_slot(segment);
  KORVEL_TRY(reused, install(db, segment, descriptor, digests, emit));

  SegmentRecord record = segment_record_of(segment, descriptor);
  record.impact = digests.impact;
  return StreamedMergeOutcome{.record = std::move(record),
                              .doc_count = plan.doc_count(),
                              .term_count = terms.term_count(),
                              .peak_bytes = peak.peak_bytes,
                              .peak_fixed_bytes = peak.peak_fixed_bytes,
                              .reused = reused};
}

}  // namespace korvel::storage::merge_stream
