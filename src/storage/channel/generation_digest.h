// The digests that name the generations of a segment's channels. They cover the stored values, so
// whoever writes, copies or verifies a generation arrives at the same name.
//
// A hasher belongs to one thread at a time and is large, see base::Blake3.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/digest.h"
#include "base/hash.h"
#include "storage/format/channel_ref.h"
#include "storage/format/storage_error.h"

namespace korvel::storage::channels {

class ImpactGenerationHasher {
 public:
  // `meta` is the value of the identity map. The digest begins with the number of terms, so that
  // has to be foretold.
  ImpactGenerationHasher(std::string_view meta, uint64_t predicted_terms);

  // In ascending byte order of the terms.
  void push(std::string_view term, std::string_view value);

  // MergeRefused when the number of terms is not the one foretold.
  Result<ChannelRef> finish();

 private:
  base::Blake3 hash_;
  uint64_t predicted_terms_;
  ChannelRef ref_;
};

// Takes the values in the order of the members below. The caller sees to it that as many records
// and leaves come as it announced.
class VectorGenerationHasher {
 public:
  VectorGenerationHasher(std::string_view summary, uint64_t record_count);
  void push_record(std::string_view value);

  // Only for a generation with an index.
  void begin_index(std::string_view model, uint64_t stored_leaves);
  void push_leaf(uint32_t leaf, std::string_view value);
  void end_index(std::string_view directory);

  ChannelRef finish();

 private:
  void push_value(std::string_view value);

  base::Blake3 hash_;
  ChannelRef ref_;
  bool has_index_ = false;
};

// CorruptSegment unless the generation found in `segment` has the digest and the bytes expected.
Status check_generation_content(const SegmentRef& segment, const ChannelRef& found,
                                const ChannelRef& expected);

// What the directory of a vector generation holds for a leaf with this value.
base::ContentDigest leaf_digest(std::string_view value);

}  // namespace korvel::storage::channels
