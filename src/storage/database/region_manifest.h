// A region's manifest: the segments that a node holds, by namespace, with the region's checkpoint
// counters and the root of its dedup state. One value in m_meta, which commit_meta_batch() alone
// writes. The record of a segment also stands in every bundle and in the bucket's manifest tree.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/digest.h"
#include "storage/database/storage_db.h"
#include "storage/format/decode_limits.h"
#include "storage/format/segment_record.h"

namespace korvel::storage {

struct ManifestNamespace {
  std::string name;
  uint64_t next_position = 1;  // at least 1
  // A branch shares the segments of its source: their keys keep the source's name.
  std::vector<SegmentRecord> segments{};
  // In place of the segments, for who only stores it: see pack().
  std::shared_ptr<const std::string> packed{};

  bool operator==(const ManifestNamespace&) const = default;
};

struct RegionManifest {
  std::vector<ManifestNamespace> namespaces;  // ascending by name
  uint64_t checkpoint_generation = 0;
  uint64_t applied_index = 0;
  base::ContentDigest dedup_root{};

  bool operator==(const RegionManifest&) const = default;
};

// The cursor over manifests and bundles. A read past the end is the caller's to report, as
// truncated(); the reads with limits report for themselves.
class ManifestReader : public base::ByteReader {
 public:
  using base::ByteReader::ByteReader;

  // A length and that many bytes of UTF-8; a view into the input. `field` is a literal.
  Result<std::string_view> read_string(std::string_view field, uint64_t bytes_max);
  // A count of elements, for each of which there are at least `element_bytes_min` bytes left.
  Result<uint32_t> read_count(std::string_view format, std::string_view field, uint64_t count_max,
                              uint64_t element_bytes_min);
};

namespace region_manifest {

StorageError truncated();

void encode_segment_record(std::string& out, const SegmentRecord& record);
Result<SegmentRecord> decode_segment_record(ManifestReader& reader,
                                            const DecodeLimits& limits = {});

// A record by itself, behind a version number.
std::string encode_standalone_record(const SegmentRecord& record);
Result<SegmentRecord> decode_standalone_record(std::string_view bytes,
                                               const DecodeLimits& limits = {});

// Checks a namespace and encodes it, for all manifests that list it until it changes: a node has
// thousands of segments, and a seal changes the list of one namespace.
using SegmentRecords = std::vector<std::reference_wrapper<const SegmentRecord>>;
Result<ManifestNamespace> pack(std::string name, uint64_t next_position,
                               const SegmentRecords& records, const DecodeLimits& limits = {});

// Writes the namespaces in order of their names, whatever their order in the manifest.
std::string encode(const RegionManifest& manifest);
// The same for a valid manifest that is to be stored: an error if it could not be decoded again.
Result<std::string> encode_checked(RegionManifest manifest, const DecodeLimits& limits = {});
// Decodes and validates.
Result<RegionManifest> decode_v2(std::string_view bytes, const DecodeLimits& limits = {});
// The first rule that the manifest breaks.
Status validate(const RegionManifest& manifest);

// What older nodes stored: segments without their content's digests.
struct LegacyNamespace {
  std::string name;
  uint64_t next_position = 0;
  std::vector<SegmentRef> segments;
};
struct LegacyManifest {
  uint64_t leading_word = 0;  // not interpreted
  std::vector<LegacyNamespace> namespaces;
};
Result<LegacyManifest> decode_v1(std::string_view bytes, const DecodeLimits& limits = {});

// None when the region has no manifest yet.
Result<std::optional<RegionManifest>> load(const StorageDb& db, uint64_t region,
                                           const DecodeLimits& limits = {});

}  // namespace region_manifest

}  // namespace korvel::storage
