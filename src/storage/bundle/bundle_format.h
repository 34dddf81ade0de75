// The bytes of a bundle, the one object in which a sealed segment travels to the bucket and between
// nodes: a frame around the segment's record and the entries of its lanes. docs/segment-bundles.md
// has the layout.
//
// Functions without state; any thread may call them.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/digest.h"
#include "storage/database/region_manifest.h"
#include "storage/format/decode_limits.h"
#include "storage/format/lane_entry.h"
#include "storage/format/segment_record.h"
#include "storage/format/storage_error.h"

namespace korvel::storage::cas {

// Lanes are numbered on the wire: the base lanes as BaseLane has them, then these.
inline constexpr uint8_t IMPACT_LANE = 6;
inline constexpr uint8_t VECTOR_LANE = 7;
inline constexpr uint8_t VECTOR_CODE_LANE = 8;
inline constexpr size_t BUNDLE_LANES = 9;

// The lanes that share one count of entries, from `begin`, included, to `end`, excluded.
struct Section {
  uint8_t begin;
  uint8_t end;
};
inline constexpr Section BASE_SECTION = {0, BASE_LANES};
inline constexpr Section IMPACT_SECTION = {IMPACT_LANE, VECTOR_LANE};
inline constexpr Section VECTOR_SECTION = {VECTOR_LANE, BUNDLE_LANES};

inline constexpr size_t FRAME_HEADER_BYTES = 16;
// The lane's number and two lengths.
inline constexpr size_t ENTRY_OVERHEAD_BYTES = 9;

// A bundle's name is the digest of this tag and the payload.
inline constexpr std::string_view BUNDLE_DOMAIN = "korvel.cas.bundle.v2";
base::ContentDigest bundle_digest(std::string_view payload);

// Below the bucket's root.
std::string bundle_object_path(const base::ContentDigest& digest);
std::string text_object_path(const base::ContentDigest& digest);

void put_frame_header(std::string& out, uint64_t payload_bytes);
void put_bundle_entry(std::string& out, uint8_t lane, const LaneEntry& entry);

// What readers accept, and so what builders may write.
Status check_object_bytes(uint64_t bytes, const DecodeLimits& limits);
Status check_value_bytes(uint64_t bytes, const DecodeLimits& limits);
Status check_section_entries(Section section, uint64_t entries, const DecodeLimits& limits);

// The entries of one lane where they lie in a bundle whose form has been checked.
struct PackedLane {
  std::string_view bytes;
  size_t entry_count = 0;

  // With `uses_up`, for who owns the object: its memory goes back to the system meanwhile, so that
  // a long lane is never there twice. Its bytes are lost.
  LaneEntries unpack(bool uses_up) const;
};
using PackedLanes = std::array<PackedLane, BUNDLE_LANES>;

// Reads the section at the reader's position into its lanes' places in `lanes`.
Status parse_bundle_section(ManifestReader& reader, Section section, const DecodeLimits& limits,
                            PackedLanes& lanes);

struct ParsedBundle {
  SegmentRecord record;
  PackedLanes lanes;  // point into the object
};

// Checks the object's name and form, not whether its lanes are those of its record.
Result<ParsedBundle> parse_bundle(std::string_view object, const base::ContentDigest& name,
                                  const DecodeLimits& limits = {});

}  // namespace korvel::storage::cas
