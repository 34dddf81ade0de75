/*
 * Compares what a bundle holds with its segment's record: the lane roots, the digest of the
 * descriptor, the slot number and the channel generations. A check ends at its first mismatch with
 * a corruption error for the record's segment. Only the channel check changes what it is given, as
 * it fills in the references.
 */
#include "storage/bundle/bundle_proof.h"

#include "base/result.h"
#include "storage/bundle/bundle_format.h"
#include "storage/format/lane_root.h"
#include "storage/install/segment_install.h"

namespace korvel::storage::cas {

std::unexpected<StorageError> corrupt_bundle(const SegmentRecord& record,
                                             std::string_view invariant) {
  return corrupt_segment(record.segment, "bundle", invariant);
}

Status prove_slot(const SegmentRecord& record) {
  if (descriptor_of(record).slot() == record.segment.segment) return {};
  return corrupt_bundle(record, "record's physical slot does not derive from its base digest");
}

Result<BaseDescriptor> prove_base(const SegmentRecord& record,
                                  const std::array<base::ContentDigest, BASE_LANES>& roots) {
  // Goes lane by lane before the digest is compared, so that the error can name the lane that
  // differs.
  for (size_t lane = 0; lane < BASE_LANES; ++lane) {
    if (roots[lane] == record.lane_roots[lane]) continue;
    return corrupt_segment(record.segment, BASE_LANE_NAMES[lane],
                           "bundle lane root differs from the record's descriptor root");
  }
  // Built from the record, not from `roots`; since these were found equal above, it stands for the
  // bundle's lanes too.
  const BaseDescriptor descriptor = descriptor_of(record);
  if (base_descriptor_digest(descriptor) == record.base_digest) return descriptor;
  return corrupt_bundle(record, "bundle base digest differs from the record's base digest");
}

LaneEntries& BundleChannels::entries(size_t lane) {
  if (lane == IMPACT_LANE) return impact.entries;
  // Any number but the first two gives the codes, so callers must pass only 6, 7 or 8.
  return lane == VECTOR_LANE ? vector.records : vector.codes;
}

Status prove_channels(const SegmentRecord& record, BundleChannels& sections) {
  auto& [impact, vector] = sections;
  // The reference is worked out anew from the entries and then compared as a whole with the
  // record's.
  if (record.impact) {
    KORVEL_TRY_ASSIGN(impact.ref, parse_bundle_impact_section(record.segment, impact.entries));
    if (impact.ref != *record.impact) {
      return corrupt_bundle(record,
                            "bundle impact generation differs from the record's channel ref");
    }
  }
  if (record.vector) {
    KORVEL_TRY_ASSIGN(vector.ref,
                      parse_bundle_vector_sections(record.segment, vector.records, vector.codes));
    if (vector.ref != *record.vector) {
      return corrupt_bundle(record,
                            "bundle vector generation differs from the record's channel ref");
    }
  }
  return {};
}

}  // namespace korvel::storage::cas
