// The record that names a segment's content: the roots of its six base lanes and what else decides
// how they are read. It is written last, so a segment with a descriptor is complete.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/digest.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

// The lanes whose content is the segment's identity. The number is hashed into the lane's root and
// is the lane's place in BaseDescriptor::lane_roots.
enum class BaseLane : uint8_t {
  Documents = 0,
  Postings = 1,
  Positions = 2,
  Statistics = 3,
  Structures = 4,
  FieldBitmaps = 5,
};

inline constexpr size_t BASE_LANES = 6;

// Each lane's column family, which is also its name in messages.
inline constexpr std::array<std::string_view, BASE_LANES> BASE_LANE_NAMES = {
    "d_doc", "t_post", "t_pos", "t_stat", "s_struct", "f_bit"};

constexpr std::string_view to_string(BaseLane lane) {
  return BASE_LANE_NAMES[static_cast<size_t>(lane)];
}

// The newest format of stored segments. Version 1 keeps shorter document records.
inline constexpr uint32_t SEGMENT_FORMAT_VERSION = 2;

struct BaseDescriptor {
  base::ContentDigest digest;  // over all fields below
  uint32_t format_version = SEGMENT_FORMAT_VERSION;
  uint32_t analyzer_version = 0;
  uint64_t doc_count = 0;
  std::array<base::ContentDigest, BASE_LANES> lane_roots{};

  // The slot that a segment with this content takes.
  uint64_t slot() const { return base::load_be64(digest.view().data()); }

  bool operator==(const BaseDescriptor&) const = default;
};

inline constexpr size_t BASE_DESCRIPTOR_BYTES = 241;

// The digest is stored as it is; neither function computes it.
std::string encode_base_descriptor(const BaseDescriptor& descriptor);
Result<BaseDescriptor> decode_base_descriptor(std::string_view value);

}  // namespace korvel::storage
