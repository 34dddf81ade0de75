/*
 * Carries a segment from memory through encoding, one write and a full validation to the record
 * that is returned. store_segment goes all the way; finish_stored_segment joins in at the vectors,
 * for a base that is stored already. Both end in validated(), which also clears away a damaged
 * copy. The base must be ready before the vectors, because its digest seeds their index.
 */
#include "storage/seal/segment_seal.h"

#include <utility>

#include "base/bytes.h"
#include "base/fork_join.h"
#include "base/result.h"
#include "storage/channel/generation_store.h"
#include "storage/database/segment_markers.h"
#include "storage/gc/segment_purge.h"
#include "storage/install/segment_install.h"
#include "storage/validate/segment_validation.h"

namespace korvel::storage {
namespace {

Result<PreparedBase> prepare(const index::IndexSegment& segment) {
  FieldBitmaps bitmaps;
  // A docno is the document's place in segment.docs, so the bitmaps number the documents as the
  // index does.
  for (uint32_t docno = 0; docno < segment.docs.size(); ++docno) {
    bitmaps.add_document(docno, segment.docs[docno].fields);
  }
  return prepare_base(segment, bitmaps);
}

// The index is seeded by the base, so that every node builds the same one.
Result<std::optional<channels::EncodedVectorGeneration>> encode_vectors(
    SegmentVectors vectors, const base::ContentDigest& base_digest) {
  if (vectors.records.size() == 0) return std::nullopt;
  // No leaves means an exact generation without an index: with 50 vectors, a minimum of 51 gives
  // none and a minimum of 50 gives 8.
  const uint64_t leaves = vector::leaf_count_for(vectors.records.size(), vectors.ivf_min_vectors);
  if (leaves == 0) {
    KORVEL_TRY(exact, vector::FlatVectorIndex::create(std::move(vectors.records), vectors.metric));
    return channels::encode_vector_generation(exact);
  }
  // The seed is the first eight bytes of the digest, read as little-endian on any machine.
  KORVEL_TRY(index, vector::IvfIndex::build(std::move(vectors.records), vectors.metric, leaves,
                                            base::load_le64(base_digest.view().data())));
  return channels::encode_vector_generation(index);
}

// Apart from the validation, so that the encoded lanes are freed before it begins.
Result<SegmentRecord> write_segment(StorageDb& db, std::string_view namespace_name,
                                    uint64_t cluster_key, const index::IndexSegment& segment,
                                    SegmentChannels wanted,
                                    const std::function<void(const SegmentRef&)>& on_slot) {
  Result<PreparedBase> prepared;
  std::optional<channels::EncodedImpactGeneration> impacts;
  // Both halves only read the segment, and each writes a variable of its own, so they need no
  // lock. A failure of the first is kept in `prepared` and looked at after the join.
  base::ForkJoinPool::shared().join([&] { prepared = prepare(segment); },
                                    [&] {
                                      if (wanted.impacts)
                                        impacts = channels::encode_impact_generation(segment);
                                    });
  KORVEL_TRY(base, std::move(prepared));
  KORVEL_TRY(vectors, encode_vectors(std::move(wanted.vectors), base.descriptor.digest));
  // Called after all the encoding, so a segment whose vectors can't be indexed is never announced,
  // and before the write, so the slot is known before it holds anything new.
  if (on_slot) on_slot({std::string(namespace_name), cluster_key, base.descriptor.slot()});
  // The generations are passed as pointers to the locals above, with null for a channel that is
  // not wanted or has no vectors.
  KORVEL_TRY(outcome, materialize_base(db, namespace_name, cluster_key, base,
                                       {.generations = {.impact = impacts ? &*impacts : nullptr,
                                                        .vector = vectors ? &*vectors : nullptr}}));
  return std::move(outcome.record);
}

// What can't be purged now is left to the next attempt, or to garbage collection.
void purge_unless_listed(StorageDb& db, const SegmentRef& segment) {
  // Held from the look at the manifests until the purge is done; the purge works on the slot
  // through this lock.
  const SlotLock slot(db.slots(), segment);
  // Only a plain false leads to the purge. Its own failure is dropped, since the caller still has
  // the validation error to return.
  if (writer::slot_in_region_manifests(db, segment) == false) (void)gc::purge_segment(db, slot);
}

Result<SegmentRecord> validated(StorageDb& db, SegmentRecord record) {
  const auto validation =
      validate::validate_segment_record(db, record, validate::ValidationLevel::Full);
  if (validation) return record;
  const StorageError& error = validation.error();
  // Only these two say that the stored bytes are bad. After any other error, such as a failed
  // read, the copy may be sound and stays.
  if (error.is<StorageError::CorruptSegment>() || error.is<StorageError::ValueDecode>()) {
    purge_unless_listed(db, record.segment);
  }
  return std::unexpected(error);
}

}  // namespace

Result<SegmentRecord> store_segment(StorageDb& db, std::string_view namespace_name,
                                    uint64_t cluster_key, const index::IndexSegment& segment,
                                    SegmentChannels channels,
                                    const std::function<void(const SegmentRef&)>& on_slot) {
  KORVEL_TRY(record,
             write_segment(db, namespace_name, cluster_key, segment, std::move(channels), on_slot));
  return validated(db, std::move(record));
}

Result<SegmentRecord> finish_stored_segment(StorageDb& db, SegmentRecord record,
                                            SegmentVectors vectors) {
  // Takes the seed from the same digest as store_segment, so the same vectors end in the same
  // generation either way.
  KORVEL_TRY(generation, encode_vectors(std::move(vectors), record.base_digest));
  // Without vectors the record keeps what it came with, and is still validated.
  if (generation) {
    KORVEL_TRY_ASSIGN(record.vector,
                      channels::write_vector_generation(db, record.segment, *generation));
  }
  return validated(db, std::move(record));
}

}  // namespace korvel::storage
