/*
 * Encodes and decodes region manifests as bytes with big-endian numbers. The envelope is a 48-byte
 * head with length and digest, then the payload: two counters, the namespaces with their segment
 * records, and the dedup root. pack() checks one namespace and encodes it once; encode() copies
 * such bytes as they are, and encode_checked() first packs the namespaces that are not yet packed.
 * decode_v2() goes the other way: head, digest, fields, and at last validate() on the whole.
 */
#include "storage/database/region_manifest.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

#include <fmt/format.h>

#include "base/hash.h"
#include "base/result.h"
#include "base/utf8.h"
#include "storage/format/metadata_keys.h"
#include "storage/format/value_reader.h"
#include "storage/format/value_writer.h"

namespace korvel::storage {

Result<std::string_view> ManifestReader::read_string(std::string_view field, uint64_t bytes_max) {
  uint32_t length = 0;
  if (!read_be32(length)) return std::unexpected(region_manifest::truncated());
  // Tested before the bytes are asked for: a length of 5000 under a limit of 1000 gives
  // LimitExceeded even if only ten bytes follow.
  if (length > bytes_max) {
    return std::unexpected(StorageError::LimitExceeded{
        .format = "region_manifest/v2", .field = field, .limit = bytes_max, .actual = length});
  }
  std::string_view text;
  if (!read_bytes(length, text)) return std::unexpected(region_manifest::truncated());
  // The length of the valid start of the text; if it falls short of the whole, it is also the
  // offset of the first bad byte.
  if (const size_t valid = base::valid_utf8_length(text); valid != text.size()) {
    return std::unexpected(StorageError::Corrupt{
        fmt::format("manifest utf8: invalid byte sequence at offset {}", valid)});
  }
  return text;
}

Result<uint32_t> ManifestReader::read_count(std::string_view format, std::string_view field,
                                            uint64_t count_max, uint64_t element_bytes_min) {
  uint32_t count = 0;
  if (!read_be32(count)) return std::unexpected(region_manifest::truncated());
  if (count > count_max) {
    return std::unexpected(StorageError::LimitExceeded{
        .format = format, .field = field, .limit = count_max, .actual = count});
  }
  // Callers reserve room for so many elements, so the count must be one that the input can hold:
  // 1000 bytes left at 262 each allow 3, and 4 is refused before any memory is taken. The division
  // cannot overflow as a product could, but element_bytes_min must not be 0.
  if (count > remaining() / element_bytes_min) {
    return std::unexpected(region_manifest::truncated());
  }
  return count;
}

namespace region_manifest {
namespace {

constexpr std::string_view MAGIC = "QXM2";
constexpr uint32_t ENVELOPE_VERSION = 1;
// Magic 4, version 4, payload length 8, digest 32. decode_v2() reads the fields at these offsets.
constexpr size_t ENVELOPE_HEAD_BYTES = 48;
constexpr uint32_t STANDALONE_VERSION = 1;

constexpr std::string_view FORMAT_V1 = "region_manifest/v1";
constexpr std::string_view FORMAT_V2 = "region_manifest/v2";

// The smallest that each can be.
constexpr size_t NAMESPACE_BYTES_MIN = 16;
// Without lane_roots it is 70: name length 4, cluster_key and segment 16, base digest 32, two
// versions 8, doc_count 8 and two presence bytes. That leaves 192 for the roots, the size of six
// digests. Were it larger than a real record, read_count() would refuse valid input.
constexpr size_t SEGMENT_RECORD_BYTES_MIN = 262;
// An empty name takes 4, the two numbers 8 each.
constexpr size_t LEGACY_SEGMENT_BYTES_MIN = 20;

constexpr std::string_view IMPACT_SLOT_MISMATCH = "impact slot holds a non-impact channel ref";
constexpr std::string_view VECTOR_SLOT_MISMATCH = "vector slot holds a non-vector channel ref";

std::unexpected<StorageError> malformed(std::string_view what) {
  return std::unexpected<StorageError>(
      StorageError::Corrupt{fmt::format("v2 region manifest: {}", what)});
}

// One byte when absent, 50 when present: presence 1, kind 1, digest 32, count 8, bytes 8.
void put_channel_ref(std::string& out, const std::optional<ChannelRef>& ref) {
  base::put_u8(out, ref ? 1 : 0);
  if (!ref) return;
  base::put_u8(out, static_cast<uint8_t>(ref->kind));
  out.append(ref->digest.view());
  base::put_be64(out, ref->count);
  base::put_be64(out, ref->bytes);
}

Result<std::optional<ChannelRef>> read_channel_ref(ManifestReader& reader) {
  uint8_t presence = 0;
  if (!reader.read_u8(presence)) return std::unexpected(truncated());
  if (presence == 0) return std::nullopt;
  if (presence != 1) return malformed("unknown channel-ref presence tag");
  uint8_t kind = 0;
  if (!reader.read_u8(kind)) return std::unexpected(truncated());
  // Tested before the cast, so that no ref carries a kind outside the enum. This relies on Vector
  // being the highest.
  if (kind > static_cast<uint8_t>(ChannelKind::Vector)) {
    return malformed("unknown channel kind tag");
  }
  ChannelRef ref;
  ref.kind = static_cast<ChannelKind>(kind);
  if (!read_digest(reader, ref.digest) || !reader.read_be64(ref.count) ||
      !reader.read_be64(ref.bytes)) {
    return std::unexpected(truncated());
  }
  return ref;
}

// Each ref stores its own kind, so a swapped pair would still parse; this is what catches it. It
// runs when a record is read and again when a namespace is checked, since records to be packed
// need not have been read from bytes.
Status check_channel_kinds(const SegmentRecord& record) {
  if (record.impact && record.impact->kind != ChannelKind::Impact) {
    return malformed(IMPACT_SLOT_MISMATCH);
  }
  if (record.vector && record.vector->kind != ChannelKind::Vector) {
    return malformed(VECTOR_SLOT_MISMATCH);
  }
  return {};
}

Result<ManifestNamespace> read_namespace(ManifestReader& reader, const DecodeLimits& limits) {
  ManifestNamespace entry;
  KORVEL_TRY_ASSIGN(entry.name, reader.read_string("namespace name", limits.max_string_bytes));
  if (!reader.read_be64(entry.next_position)) return std::unexpected(truncated());
  KORVEL_TRY(count, reader.read_count(FORMAT_V2, "segments per namespace",
                                      limits.max_segments_per_namespace, SEGMENT_RECORD_BYTES_MIN));
  entry.segments.reserve(count);
  for (uint32_t i = 0; i < count; ++i) {
    KORVEL_TRY(record, decode_segment_record(reader, limits));
    entry.segments.push_back(std::move(record));
  }
  return entry;
}

// `records` is a range of SegmentRecord, here and below.
void put_namespace(std::string& out, std::string_view name, uint64_t next_position,
                   const auto& records) {
  // The same order as in read_namespace(). Packed bytes are this and nothing else, so encode() can
  // place them between others.
  put_string(out, name);
  base::put_be64(out, next_position);
  base::put_be32(out, static_cast<uint32_t>(records.size()));
  for (const SegmentRecord& record : records) encode_segment_record(out, record);
}

// What must not occur twice among the segments of one namespace. Several namespaces may hold the
// same segment: branches of one source do.
class SeenSegments {
 public:
  explicit SeenSegments(size_t expected) {
    slots_.reserve(expected);
    bases_.reserve(expected);
  }

  bool add_slot(const SegmentRef& slot) { return slots_.insert(slot).second; }
  bool add_base(const base::ContentDigest& digest) { return bases_.insert(digest).second; }
  // check_segment() has refused a second record of the slot before it comes here, so this fails
  // only when impact and vector of one record have the same digest. Another slot may have that
  // digest too.
  bool add_generation(const SegmentRef& slot, const base::ContentDigest& digest) {
    return generations_.insert({slot, digest}).second;
  }

 private:
  // The manifest outlives the check.
  using Slot = std::reference_wrapper<const SegmentRef>;
  struct Generation {
    Slot slot;
    base::ContentDigest digest;
    bool operator==(const Generation& other) const {
      return digest == other.digest && slot.get() == other.slot.get();
    }
  };
  // For a generation the digest alone: the same digest in two slots gives the same hash, and
  // operator== tells them apart.
  struct Hash {
    size_t operator()(const Slot& slot) const { return std::hash<SegmentRef>{}(slot.get()); }
    size_t operator()(const Generation& generation) const {
      return std::hash<base::ContentDigest>{}(generation.digest);
    }
  };
  // Compares the segments, not where they lie: two records with equal refs are duplicates.
  struct SameSlot {
    bool operator()(const Slot& a, const Slot& b) const { return a.get() == b.get(); }
  };

  std::unordered_set<Slot, Hash, SameSlot> slots_;
  std::unordered_set<base::ContentDigest> bases_;
  std::unordered_set<Generation, Hash> generations_;
};

Status check_segment(const SegmentRecord& record, SeenSegments& seen) {
  // Older format versions pass; only newer ones are refused.
  if (record.format_version > SEGMENT_FORMAT_VERSION) {
    return std::unexpected(StorageError::FormatVersion{.found = record.format_version,
                                                       .expected = SEGMENT_FORMAT_VERSION});
  }
  if (!seen.add_slot(record.segment)) return malformed("duplicate physical segment slot");
  if (!seen.add_base(record.base_digest)) return malformed("duplicate base digest");
  KORVEL_TRY_VOID(check_channel_kinds(record));
  for (const std::optional<ChannelRef>* ref : {&record.impact, &record.vector}) {
    if (*ref && !seen.add_generation(record.segment, (*ref)->digest)) {
      return malformed("duplicate channel generation digest");
    }
  }
  return {};
}

Status check_namespace(uint64_t next_position, const auto& records) {
  // A namespace without segments passes too, as long as this is not 0. The set below is new for
  // each call, which confines duplicates to one namespace.
  if (next_position == 0) return malformed("namespace next_position must be at least 1");
  SeenSegments seen(records.size());
  for (const SegmentRecord& record : records) KORVEL_TRY_VOID(check_segment(record, seen));
  return {};
}

Status check_ceiling(std::string_view field, uint64_t actual, uint64_t limit) {
  if (actual <= limit) return {};
  return std::unexpected(StorageError::LimitExceeded{
      .format = FORMAT_V2, .field = field, .limit = limit, .actual = actual});
}

// Whether it can be read back.
Status check_name(std::string_view field, std::string_view name, const DecodeLimits& limits) {
  // Writes the name and lets read_string() judge it, so that writer and reader apply the same
  // limit and the same rule for UTF-8.
  std::string bytes;
  put_string(bytes, name);
  KORVEL_TRY_VOID(ManifestReader(bytes).read_string(field, limits.max_string_bytes));
  return {};
}

}  // namespace

StorageError truncated() { return StorageError::Corrupt{"region manifest truncated"}; }

// The order of the calls is the format, and decode_segment_record() must follow it. lane_roots has
// no count in front: another number of roots would shift all that comes after.
void encode_segment_record(std::string& out, const SegmentRecord& record) {
  put_string(out, record.segment.namespace_name);
  base::put_be64(out, record.segment.cluster_key);
  base::put_be64(out, record.segment.segment);
  out.append(record.base_digest.view());
  base::put_be32(out, record.format_version);
  base::put_be32(out, record.analyzer_version);
  base::put_be64(out, record.doc_count);
  for (const base::ContentDigest& root : record.lane_roots) out.append(root.view());
  put_channel_ref(out, record.impact);
  put_channel_ref(out, record.vector);
}

Result<SegmentRecord> decode_segment_record(ManifestReader& reader, const DecodeLimits& limits) {
  SegmentRecord record;
  KORVEL_TRY_ASSIGN(record.segment.namespace_name,
                    reader.read_string("segment namespace", limits.max_string_bytes));
  // The chain stops at the first read that fails, and the roots are then skipped too; one test
  // below covers them all.
  bool whole = reader.read_be64(record.segment.cluster_key) &&
               reader.read_be64(record.segment.segment) &&
               read_digest(reader, record.base_digest) && reader.read_be32(record.format_version) &&
               reader.read_be32(record.analyzer_version) && reader.read_be64(record.doc_count);
  for (base::ContentDigest& root : record.lane_roots) whole = whole && read_digest(reader, root);
  if (!whole) return std::unexpected(truncated());
  KORVEL_TRY_ASSIGN(record.impact, read_channel_ref(reader));
  KORVEL_TRY_ASSIGN(record.vector, read_channel_ref(reader));
  KORVEL_TRY_VOID(check_channel_kinds(record));
  return record;
}

// Has a version of its own, since no envelope surrounds the record.
std::string encode_standalone_record(const SegmentRecord& record) {
  std::string out;
  base::put_be32(out, STANDALONE_VERSION);
  encode_segment_record(out, record);
  return out;
}

Result<SegmentRecord> decode_standalone_record(std::string_view bytes, const DecodeLimits& limits) {
  ManifestReader reader(bytes);
  uint32_t version = 0;
  if (!reader.read_be32(version)) return std::unexpected(truncated());
  if (version != STANDALONE_VERSION) {
    return malformed(fmt::format("standalone segment record has unknown version {}", version));
  }
  KORVEL_TRY(record, decode_segment_record(reader, limits));
  // A record does not state its length, so left-over bytes show only here.
  if (!reader.at_end()) return malformed("trailing bytes after a standalone segment record");
  return record;
}

// Applies the rules of decode_v2() to one namespace while its records are still at hand. The
// result has the name, the position and the packed bytes, but its `segments` stay empty; copies of
// it share the bytes.
Result<ManifestNamespace> pack(std::string name, uint64_t next_position,
                               const SegmentRecords& records, const DecodeLimits& limits) {
  KORVEL_TRY_VOID(check_name("namespace name", name, limits));
  KORVEL_TRY_VOID(
      check_ceiling("segments per namespace", records.size(), limits.max_segments_per_namespace));
  for (const SegmentRecord& record : records) {
    const std::string& source = record.segment.namespace_name;
    // The namespace's own name has just passed; only a different one needs the test, which encodes
    // the name each time.
    if (source != name) KORVEL_TRY_VOID(check_name("segment namespace", source, limits));
  }
  KORVEL_TRY_VOID(check_namespace(next_position, records));
  std::string bytes;
  // An estimate, to avoid growing: two present channel refs add 49 bytes each to the smallest
  // record, 98 in all. Longer names of other namespaces only make the string grow.
  bytes.reserve(records.size() * (SEGMENT_RECORD_BYTES_MIN + name.size() + 100));
  put_namespace(bytes, name, next_position, records);
  return ManifestNamespace{.name = std::move(name),
                           .next_position = next_position,
                           .packed = std::make_shared<const std::string>(std::move(bytes))};
}

std::string encode(const RegionManifest& manifest) {
  // Pointers are sorted, not the namespaces, so the manifest stays as it is. decode_v2() accepts
  // names only in ascending order.
  std::vector<const ManifestNamespace*> sorted;
  sorted.reserve(manifest.namespaces.size());
  for (const ManifestNamespace& entry : manifest.namespaces) sorted.push_back(&entry);
  std::ranges::stable_sort(
      sorted, {}, [](const ManifestNamespace* entry) -> std::string_view { return entry->name; });

  std::string out;
  size_t packed_bytes = 0;
  for (const ManifestNamespace* entry : sorted)
    if (entry->packed) packed_bytes += entry->packed->size();
  // Head 48, two counters 16, count 4 and root 32 make 100 beside the namespaces; this gives 128.
  // Namespaces that are not packed are left out of the sum and may make the string grow.
  out.reserve(packed_bytes + 2 * ENVELOPE_HEAD_BYTES + base::ContentDigest::SIZE);
  // The head holds the digest of what follows, so its place is kept and filled last, with exactly
  // as many bytes.
  out.resize(ENVELOPE_HEAD_BYTES);
  base::put_be64(out, manifest.checkpoint_generation);
  base::put_be64(out, manifest.applied_index);
  base::put_be32(out, static_cast<uint32_t>(sorted.size()));
  for (const ManifestNamespace* entry : sorted) {
    if (entry->packed) {
      out.append(*entry->packed);
    } else {
      put_namespace(out, entry->name, entry->next_position, entry->segments);
    }
  }
  out.append(manifest.dedup_root.view());

  const std::string_view payload = std::string_view(out).substr(ENVELOPE_HEAD_BYTES);
  const base::ContentDigest digest = base::blake3(payload);
  std::string head(MAGIC);
  base::put_be32(head, ENVELOPE_VERSION);
  base::put_be64(head, payload.size());
  head.append(digest.view());
  return out.replace(0, ENVELOPE_HEAD_BYTES, head);
}

// Works on its own copy of the manifest, since packing replaces the entries. Those packed before
// are taken over without another check.
Result<std::string> encode_checked(RegionManifest manifest, const DecodeLimits& limits) {
  KORVEL_TRY_VOID(check_ceiling("namespaces", manifest.namespaces.size(), limits.max_namespaces));
  for (ManifestNamespace& entry : manifest.namespaces) {
    if (entry.packed) continue;
    const SegmentRecords records(entry.segments.begin(), entry.segments.end());
    KORVEL_TRY_ASSIGN(entry, pack(entry.name, entry.next_position, records, limits));
  }
  std::string value = encode(manifest);
  // Known only once all is encoded. The head does not count, just as in decode_v2(): a value of
  // 1048 bytes has a payload of 1000.
  KORVEL_TRY_VOID(check_ceiling("payload bytes", value.size() - ENVELOPE_HEAD_BYTES,
                                limits.max_manifest_bytes));
  return value;
}

Result<RegionManifest> decode_v2(std::string_view bytes, const DecodeLimits& limits) {
  if (bytes.size() < ENVELOPE_HEAD_BYTES) {
    return malformed("envelope shorter than its fixed header");
  }
  if (!bytes.starts_with(MAGIC)) return malformed("wrong magic");
  if (const uint32_t version = base::load_be32(bytes.data() + 4); version != ENVELOPE_VERSION) {
    return std::unexpected(
        StorageError::FormatVersion{.found = version, .expected = ENVELOPE_VERSION});
  }
  const uint64_t payload_bytes = base::load_be64(bytes.data() + 8);
  KORVEL_TRY_VOID(check_ceiling("payload bytes", payload_bytes, limits.max_manifest_bytes));
  const std::string_view payload = bytes.substr(ENVELOPE_HEAD_BYTES);
  if (payload.size() != payload_bytes) {
    return malformed("envelope length disagrees with the declared payload length");
  }
  // Compared before anything is parsed, so that damaged bytes are reported as such and not as some
  // odd field. The digest lies at 16, after magic, version and length, and covers the payload
  // alone.
  if (base::blake3(payload).view() != bytes.substr(16, base::ContentDigest::SIZE)) {
    return malformed("payload digest mismatch");
  }

  ManifestReader reader(payload);
  RegionManifest manifest;
  if (!reader.read_be64(manifest.checkpoint_generation) ||
      !reader.read_be64(manifest.applied_index)) {
    return std::unexpected(truncated());
  }
  KORVEL_TRY(count, reader.read_count(FORMAT_V2, "namespaces", limits.max_namespaces,
                                      NAMESPACE_BYTES_MIN));
  manifest.namespaces.reserve(count);
  for (uint32_t i = 0; i < count; ++i) {
    KORVEL_TRY(entry, read_namespace(reader, limits));
    manifest.namespaces.push_back(std::move(entry));
  }
  if (!read_digest(reader, manifest.dedup_root)) return std::unexpected(truncated());
  if (!reader.at_end()) return malformed("trailing bytes after the manifest payload");
  // Checks what a single record cannot show: the order of the namespaces and duplicates among the
  // segments.
  KORVEL_TRY_VOID(validate(manifest));
  return manifest;
}

// Looks at `segments`, which pack() leaves empty: the records of a packed namespace are not seen
// here, but pack() has checked them.
Status validate(const RegionManifest& manifest) {
  const std::string* previous = nullptr;
  for (const ManifestNamespace& entry : manifest.namespaces) {
    // Equal names are refused as well, so a name occurs once.
    if (previous != nullptr && entry.name <= *previous) {
      return malformed("namespaces are not strictly ascending by name");
    }
    previous = &entry.name;
    KORVEL_TRY_VOID(check_namespace(entry.next_position, entry.segments));
  }
  return {};
}

Result<LegacyManifest> decode_v1(std::string_view bytes, const DecodeLimits& limits) {
  // This format has no envelope and so no declared length or digest; the limit applies to the
  // whole input.
  if (bytes.size() > limits.max_manifest_bytes) {
    return std::unexpected(StorageError::LimitExceeded{.format = FORMAT_V1,
                                                       .field = "manifest bytes",
                                                       .limit = limits.max_manifest_bytes,
                                                       .actual = bytes.size()});
  }
  ManifestReader reader(bytes);
  LegacyManifest manifest;
  if (!reader.read_be64(manifest.leading_word)) return std::unexpected(truncated());
  KORVEL_TRY(namespaces, reader.read_count(FORMAT_V1, "namespaces", limits.max_namespaces,
                                           NAMESPACE_BYTES_MIN));
  manifest.namespaces.resize(namespaces);
  for (LegacyNamespace& entry : manifest.namespaces) {
    KORVEL_TRY_ASSIGN(entry.name, reader.read_string("namespace name", limits.max_string_bytes));
    if (!reader.read_be64(entry.next_position)) return std::unexpected(truncated());
    KORVEL_TRY(segments,
               reader.read_count(FORMAT_V1, "segments per namespace",
                                 limits.max_segments_per_namespace, LEGACY_SEGMENT_BYTES_MIN));
    entry.segments.resize(segments);
    for (SegmentRef& segment : entry.segments) {
      KORVEL_TRY_ASSIGN(segment.namespace_name,
                        reader.read_string("segment namespace", limits.max_string_bytes));
      if (!reader.read_be64(segment.cluster_key) || !reader.read_be64(segment.segment)) {
        return std::unexpected(truncated());
      }
    }
  }
  if (!reader.at_end()) {
    return std::unexpected(
        StorageError::Corrupt{"v1 region manifest: trailing bytes after the manifest"});
  }
  return manifest;
}

Result<std::optional<RegionManifest>> load(const StorageDb& db, uint64_t region,
                                           const DecodeLimits& limits) {
  KORVEL_TRY(value, db.read(db.cf().m_meta, keys::manifest_key(region)));
  // Having no manifest is not an error; one that cannot be decoded is.
  if (!value) return std::nullopt;
  return decode_v2(*value, limits);
}

}  // namespace region_manifest
}  // namespace korvel::storage
