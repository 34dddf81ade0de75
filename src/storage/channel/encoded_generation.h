// A generation of a segment's impacts or vectors, ready to be stored. Its entries are those of the
// store and of a bundle's sections: their key suffixes follow the generation's prefix and begin
// with one of keys::tag::GENERATION_HEAD, GENERATION_ENTRY and GENERATION_DIRECTORY.
//
// Functions without state; any thread may call them. The encoders work on the fork-join pool.
#pragma once

#include <span>
#include <string_view>

#include "algebra/posting_list.h"
#include "index/impact.h"
#include "index/index_segment.h"
#include "storage/format/channel_ref.h"
#include "storage/format/lane_entry.h"
#include "storage/format/segment_ref.h"
#include "storage/format/storage_error.h"
#include "vector/ivf/ivf_index.h"
#include "vector/space/flat_index.h"

namespace korvel::storage::channels {

struct EncodedImpactGeneration {
  ChannelRef ref;
  LaneEntries entries;  // t_imp: the identity map, then the terms
};

struct EncodedVectorGeneration {
  ChannelRef ref;
  LaneEntries records;  // v_vec: the summary, then the vectors
  LaneEntries codes;    // v_code: model, leaves that hold anything, directory; empty without index
};

// The impacts that follow from the segment's term frequencies, straight from its postings.
EncodedImpactGeneration encode_impact_generation(const index::IndexSegment& segment);
EncodedImpactGeneration encode_impact_generation(const index::ImpactLane& lane);

// For merges, which know their terms one by one: the first entry, then one for each term.
void add_impact_meta_entry(LaneEntries& lane, std::span<const index::DocVersionId> identities);
void add_impact_term_entry(LaneEntries& lane, std::string_view term,
                           const algebra::PostingList& postings);

// Without and with an index; an index holds its vectors.
EncodedVectorGeneration encode_vector_generation(const vector::FlatVectorIndex& vectors);
EncodedVectorGeneration encode_vector_generation(const vector::IvfIndex& index);

}  // namespace korvel::storage::channels

namespace korvel::storage::cas {

// The reference that the entries of a bundle's section add up to, if their keys are those of a
// generation. No value is decoded. `segment` is for messages.
Result<ChannelRef> parse_bundle_impact_section(const SegmentRef& segment,
                                               const LaneEntries& entries);
Result<ChannelRef> parse_bundle_vector_sections(const SegmentRef& segment,
                                                const LaneEntries& records,
                                                const LaneEntries& codes);

}  // namespace korvel::storage::cas
