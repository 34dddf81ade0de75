/*
 * Writes encoded generations under the slot's lock and reads them back before their references are
 * handed out. write_generations() takes the lock, lets plan_generation_writes() find out what does
 * not verify yet, and replaces all the ranges planned in a single call. The lock ends with that
 * function, after the commits have become visible, and the check of what was written follows.
 * Deletion is the same range replacement, with no entries to put in.
 */
#include "storage/channel/generation_store.h"

#include <string>

#include "base/result.h"
#include "storage/channel/impact_generation.h"
#include "storage/channel/vector_generation.h"
#include "storage/database/quarantine.h"
#include "storage/format/segment_keys.h"

namespace korvel::storage::channels {
namespace {

// Whether anything had to be written.
Result<bool> write_generations(StorageDb& db, const SegmentRef& segment,
                               const Generations& generations) {
  const SlotLock slot(db.slots(), segment);
  KORVEL_TRY_VOID(gc::release_from_quarantine(db, {.slot = segment}));
  KORVEL_TRY(ranges, plan_generation_writes(db, slot, generations));
  KORVEL_TRY_VOID(replace_ranges(db, ranges));
  db.await_visible_commits();
  return !ranges.empty();
}

}  // namespace

Result<ChannelRef> write_impact_generation(StorageDb& db, const SegmentRef& segment,
                                           const EncodedImpactGeneration& generation) {
  KORVEL_TRY(written, write_generations(db, segment, {.impact = &generation}));
  // If nothing was written, the planning step has just verified this very generation, so a second
  // full read is spared.
  if (written) KORVEL_TRY_VOID(verify_impact_generation(db, segment, generation.ref));
  return generation.ref;
}

Result<ChannelRef> write_vector_generation(StorageDb& db, const SegmentRef& segment,
                                           const EncodedVectorGeneration& generation) {
  KORVEL_TRY(written, write_generations(db, segment, {.vector = &generation}));
  if (written) KORVEL_TRY_VOID(verify_vector_generation(db, segment, generation.ref));
  return generation.ref;
}

Result<std::vector<RangeReplacement>> plan_generation_writes(StorageDb& db, const SlotLock& slot,
                                                             const Generations& generations) {
  const SegmentRef& segment = slot.segment();
  std::vector<RangeReplacement> ranges;
  if (const EncodedImpactGeneration* impact = generations.impact) {
    KORVEL_TRY_VOID(gc::release_from_quarantine(db, {segment, impact->ref.digest}));
    // Any failure counts as not verified, whether the generation is absent, damaged or could not
    // be read, and leads to a rewrite of its whole range.
    if (!verify_impact_generation(db, segment, impact->ref)) {
      ranges.push_back({db.cf().t_imp,
                        keys::generation_prefix(segment, impact->ref.digest),
                        {&impact->entries}});
    }
  }
  if (const EncodedVectorGeneration* vector = generations.vector) {
    KORVEL_TRY_VOID(gc::release_from_quarantine(db, {segment, vector->ref.digest}));
    if (!verify_vector_generation(db, segment, vector->ref)) {
      const std::string prefix = keys::generation_prefix(segment, vector->ref.digest);
      ranges.push_back({db.cf().v_vec, prefix, {&vector->records}});
      // Planned even when `codes` is empty, so that index entries left under this prefix do not
      // survive beside records without an index.
      ranges.push_back({db.cf().v_code, prefix, {&vector->codes}});
    }
  }
  return ranges;
}

Status delete_generation(StorageDb& db, const SlotLock& slot, const base::ContentDigest& digest) {
  const std::string prefix = keys::generation_prefix(slot.segment(), digest);
  // The digest alone does not tell the kind, so the prefix is cleared in all three column
  // families.
  const RangeReplacement ranges[] = {
      {db.cf().v_vec, prefix}, {db.cf().v_code, prefix}, {db.cf().t_imp, prefix}};
  return replace_ranges(db, ranges);
}

}  // namespace korvel::storage::channels
