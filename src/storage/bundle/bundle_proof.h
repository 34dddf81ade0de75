// The checks that tie the content of a bundle to a segment's record. The publisher makes them on
// what it reads from its store, the installer on what it has received.
//
// Functions without state; any thread may call them.
#pragma once

#include <array>
#include <string_view>

#include "base/digest.h"
#include "storage/channel/encoded_generation.h"
#include "storage/format/base_descriptor.h"
#include "storage/format/segment_record.h"
#include "storage/format/storage_error.h"

namespace korvel::storage::cas {

// A CorruptSegment of the lane "bundle"; `invariant` is a literal.
std::unexpected<StorageError> corrupt_bundle(const SegmentRecord& record,
                                             std::string_view invariant);

// The slot number must be the one that follows from the base digest.
Status prove_slot(const SegmentRecord& record);

// `roots` are those of the bundle's base lanes. Returns the descriptor that they make up.
Result<BaseDescriptor> prove_base(const SegmentRecord& record,
                                  const std::array<base::ContentDigest, BASE_LANES>& roots);

// The channel sections of a bundle; one that the record has no reference to stays empty.
struct BundleChannels {
  channels::EncodedImpactGeneration impact;
  channels::EncodedVectorGeneration vector;

  // By the lane's number on the wire.
  LaneEntries& entries(size_t lane);
};

// Also sets the references of the generations.
Status prove_channels(const SegmentRecord& record, BundleChannels& sections);

}  // namespace korvel::storage::cas
