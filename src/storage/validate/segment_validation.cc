/*
 * Holds a pin on the slot while it compares the descriptor with the record and then verifies base
 * lanes, impacts and vectors as three parallel tasks. Each task leaves its result in a variable of
 * its own, and the results are opened afterwards in a fixed order. The base comes first because
 * impacts and vectors are matched against the document identities that it yields.
 */
#include "storage/validate/segment_validation.h"

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "base/fork_join.h"
#include "base/result.h"
#include "storage/channel/impact_generation.h"
#include "storage/channel/vector_generation.h"
#include "storage/database/segment_markers.h"
#include "storage/install/segment_install.h"
#include "storage/validate/base_validation.h"

namespace korvel::storage::validate {
namespace {

Status check_descriptor(const StorageDb& db, const SegmentRecord& record) {
  const auto refuse = [&](std::string_view invariant) {
    return corrupt_segment(record.segment, "base", invariant);
  };
  KORVEL_TRY(stored, writer::read_base_descriptor(db, record.segment));
  if (is_legacy(record)) {
    return stored ? refuse("legacy record's slot carries a v2 descriptor marker") : Status();
  }
  // Comes before the comparison below, so that a record of a newer format is reported by its
  // version and not as a mismatch.
  if (record.format_version > SEGMENT_FORMAT_VERSION) {
    return std::unexpected(StorageError::FormatVersion{.found = record.format_version,
                                                       .expected = SEGMENT_FORMAT_VERSION});
  }
  if (!stored) return refuse("record's slot has no v2 descriptor marker");
  if (*stored != descriptor_of(record)) return refuse("on-disk descriptor differs from the record");
  // The slot number is computed from the descriptor, so a matching descriptor that lies in another
  // slot is caught here.
  if (stored->slot() != record.segment.segment) {
    return refuse("physical slot does not derive from the base digest");
  }
  return {};
}

Status check_elided(const StorageDb& db, const SegmentRecord& record) {
  // The caller's wish is not enough: without this marker, lost texts would pass as elided ones.
  KORVEL_TRY(is_marked, writer::read_text_elided_marker(db, record.segment));
  if (!is_marked) {
    return corrupt_segment(
        record.segment, "d_doc",
        "text-elided validation asked for a segment this store did not declare elided");
  }
  if (is_legacy(record)) {
    return corrupt_segment(
        record.segment, "base",
        "legacy (v1) identity is the stored text — it cannot be validated text-elided");
  }
  return {};
}

Result<std::optional<channels::VerifiedImpacts>> verify_impacts(const StorageDb& db,
                                                                const SegmentRecord& record) {
  // A record without an impact generation has its impacts, if any, under the segment itself.
  if (!record.impact) return channels::verify_segment_impacts(db, record.segment);
  return channels::verify_impact_generation(db, record.segment, *record.impact);
}

Result<channels::VerifiedVectors> verify_vectors(const StorageDb& db, const SegmentRecord& record) {
  if (!record.vector) return channels::verify_segment_vectors(db, record.segment);
  return channels::verify_vector_generation(db, record.segment, *record.vector);
}

// Not every document needs a vector.
Status check_vector_identities(const SegmentRef& segment, std::span<const vector::VectorKey> keys,
                               std::vector<index::DocVersionId> identities) {
  if (keys.empty()) return {};
  // The binary search needs sorted identities. Sorting destroys their docno order, which is why
  // they are taken by value.
  std::ranges::sort(identities);
  for (const vector::VectorKey& key : keys) {
    if (!std::ranges::binary_search(identities, key.identity)) {
      return corrupt_segment(segment, "v_vec",
                             "vector record identity is not a base document identity");
    }
  }
  return {};
}

}  // namespace

Result<SegmentValidation> validate_segment_record(const StorageDb& db, const SegmentRecord& record,
                                                  ValidationLevel level) {
  // Lanes don't change under a pin, so scans that begin at different times read the same segment.
  KORVEL_TRY(pin, SlotPin::acquire(db.slots(), record.segment));
  KORVEL_TRY_VOID(check_descriptor(db, record));
  const bool text_elided = level == ValidationLevel::TextElided;
  if (text_elided) KORVEL_TRY_VOID(check_elided(db, record));

  // The scans run on other threads, which must see what this one has written.
  db.await_visible_commits();
  Result<ValidatedBase> lanes;
  Result<std::optional<channels::VerifiedImpacts>> impacts;
  Result<channels::VerifiedVectors> vectors;
  base::parallel_for(3, [&](size_t task) {
    if (task == 0) {
      lanes = validate_base_lanes(db, record, text_elided);
    } else if (task == 1) {
      impacts = verify_impacts(db, record);
    } else {
      vectors = verify_vectors(db, record);
    }
  });

  SegmentValidation validation{.base_digest = record.base_digest};
  const auto count = [&](uint64_t records, uint64_t bytes) {
    validation.records += records;
    validation.bytes += bytes;
  };
  // A legacy slot has no descriptor, as check_descriptor has made sure, so there is nothing to
  // count.
  if (!is_legacy(record)) count(1, BASE_DESCRIPTOR_BYTES);
  // Which task failed first in time has no say: a fault in the base is returned even if the
  // impacts failed sooner.
  KORVEL_TRY(base, std::move(lanes));
  count(base.records, base.bytes);

  KORVEL_TRY(impact, std::move(impacts));
  if (impact) count(impact->records, impact->bytes);
  // Compares docno by docno, so the same identities in another order are refused too.
  if (impact && impact->identities != base.identities) {
    return corrupt_segment(record.segment, "t_imp",
                           "impact identity map differs from the base document identities");
  }
  KORVEL_TRY(vector, std::move(vectors));
  count(vector.records, vector.bytes);
  // The identities are given away here, so the comparison with the impact map has to come before.
  KORVEL_TRY_VOID(check_vector_identities(record.segment, vector.keys, std::move(base.identities)));

  // Stays empty for impacts that lie under the segment itself, though their records were counted.
  if (record.impact) validation.impact_generation = record.impact->digest;
  if (record.vector) validation.vector_generation = record.vector->digest;
  return validation;
}

}  // namespace korvel::storage::validate
