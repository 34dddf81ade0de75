/*
 * Writes and checks the byte form of a bundle: a frame header, then a payload of the embedded
 * record, the base section and two optional sections, each of these behind a presence byte.
 * Parsing goes from the outside in: size, frame and digest first, then record and sections through
 * one reader, whose position carries over from step to step. It copies no lane entries but leaves
 * views into the object, which must therefore outlive them. Unpacking relies on the bounds that
 * parsing has checked.
 */
#include "storage/bundle/bundle_format.h"

#include <algorithm>
#include <limits>
#include <optional>

#include <sys/mman.h>
#include <unistd.h>

#include "base/bytes.h"
#include "base/hash.h"
#include "base/result.h"
#include "base/saturating.h"
#include "storage/format/value_writer.h"

namespace korvel::storage::cas {
namespace {

constexpr std::string_view FORMAT = "cas/segments/v2 bundle";
constexpr std::string_view MAGIC = "QXB2";
constexpr uint32_t VERSION = 1;
constexpr std::string_view SECTION_ENTRIES = "section entries";
constexpr ptrdiff_t FREED_BYTES = 4 << 20;  // at a time

std::unexpected<StorageError> malformed(std::string_view what) {
  return std::unexpected<StorageError>(
      StorageError::Corrupt{std::string(FORMAT) + ": " + std::string(what)});
}

std::unexpected<StorageError> truncated() { return std::unexpected(region_manifest::truncated()); }

// The whole pages within `bytes`, which are part of a buffer from the heap. They read as zeros
// then.
void free_pages(std::string_view bytes) {
  static const auto PAGE_BYTES = static_cast<uintptr_t>(::sysconf(_SC_PAGESIZE));
  const auto begin = reinterpret_cast<uintptr_t>(bytes.data());
  // Rounds the begin up and the end down, as a page that is only partly covered also holds other
  // bytes. With pages of 4096, the range from 5000 to 13000 gives 8192 and 12288, which is one
  // page. The range from 5000 to 6000 gives 8192 and 4096; without the comparison below, the
  // difference would wrap to a huge length.
  const uintptr_t first = (begin + PAGE_BYTES - 1) & ~(PAGE_BYTES - 1);
  const uintptr_t last = (begin + bytes.size()) & ~(PAGE_BYTES - 1);
  if (first < last) ::madvise(reinterpret_cast<void*>(first), last - first, MADV_DONTNEED);
}

Status check_limit(std::string_view field, uint64_t actual, uint64_t limit) {
  if (actual <= limit) return {};
  return std::unexpected<StorageError>(StorageError::LimitExceeded{
      .format = FORMAT, .field = field, .limit = limit, .actual = actual});
}

// The ceiling grows with the number of lanes: with max_elements at 1000, the vector section with
// its two lanes may hold 2000 entries. The product saturates, as a wrapped one could come out as a
// small limit, and the cap keeps a count within the uint32_t that parse_bundle_section counts
// with.
uint64_t section_entries_max(Section section, const DecodeLimits& limits) {
  return std::min<uint64_t>(
      base::saturating_multiply(section.end - section.begin, limits.max_elements),
      std::numeric_limits<uint32_t>::max());
}

// Reads the rest of an entry behind its lane's number, and returns its suffix. Suffixes have no
// ceiling of their own: the key of a field's bitmap is as long as the field's value.
Result<std::string_view> read_entry_suffix(ManifestReader& reader, const DecodeLimits& limits) {
  uint32_t suffix_bytes = 0;
  uint32_t value_bytes = 0;
  std::string_view suffix;
  if (!reader.read_be32(suffix_bytes) || !reader.read_bytes(suffix_bytes, suffix) ||
      !reader.read_be32(value_bytes)) {
    return truncated();
  }
  // Comes before the skip, so a value that is too long is reported as a limit exceeded even if the
  // object also ends too early.
  KORVEL_TRY_VOID(check_value_bytes(value_bytes, limits));
  if (!reader.skip(value_bytes)) return truncated();
  return suffix;
}

Result<std::string_view> read_payload(std::string_view object) {
  // The reads at fixed offsets below need these 16 bytes: magic at 0, version at 4, payload length
  // at 8.
  if (object.size() < FRAME_HEADER_BYTES) return malformed("frame shorter than its fixed header");
  if (!object.starts_with(MAGIC)) return malformed("wrong magic");
  if (const uint32_t version = base::load_be32(&object[4]); version != VERSION) {
    return std::unexpected(StorageError::FormatVersion{.found = version, .expected = VERSION});
  }
  // Must be equal, not just large enough: an object of 116 bytes has to declare 100.
  if (base::load_be64(&object[8]) != object.size() - FRAME_HEADER_BYTES) {
    return malformed("frame length disagrees with the declared payload length");
  }
  return object.substr(FRAME_HEADER_BYTES);
}

Result<SegmentRecord> read_record(ManifestReader& payload, const DecodeLimits& limits) {
  uint32_t length = 0;
  std::string_view bytes;
  if (!payload.read_be32(length)) return truncated();
  if (!payload.read_bytes(length, bytes)) return malformed("embedded record is truncated");
  // A reader of its own confines the decoding to the declared length, so that a record can't run
  // on into the section behind it.
  ManifestReader reader(bytes);
  KORVEL_TRY(record, region_manifest::decode_segment_record(reader, limits));
  if (!reader.at_end()) return malformed("trailing bytes after the embedded record");
  return record;
}

// Whether the section is there.
Result<bool> parse_channel_part(ManifestReader& reader, Section section,
                                std::string_view unknown_tag, const DecodeLimits& limits,
                                PackedLanes& lanes) {
  uint8_t presence = 0;
  if (!reader.read_u8(presence)) return truncated();
  if (presence > 1) return malformed(unknown_tag);
  // With 0 nothing more is read and the section's lanes stay empty.
  if (presence == 1) KORVEL_TRY_VOID(parse_bundle_section(reader, section, limits, lanes));
  return presence == 1;
}

}  // namespace

// The frame header is not part of the hash. Its three fields are compared one by one in
// read_payload instead.
base::ContentDigest bundle_digest(std::string_view payload) {
  base::Blake3 hash;
  hash.update(BUNDLE_DOMAIN);
  hash.update(payload);
  return hash.finish();
}

std::string bundle_object_path(const base::ContentDigest& digest) {
  return "segments/v2/" + digest.to_hex();
}

std::string text_object_path(const base::ContentDigest& digest) {
  return bundle_object_path(digest) + ".text";
}

// The counterpart of read_payload. `payload_bytes` leaves out the header's own 16 bytes.
void put_frame_header(std::string& out, uint64_t payload_bytes) {
  out.append(MAGIC);
  base::put_be32(out, VERSION);
  base::put_be64(out, payload_bytes);
}

// Entries have to be put in strictly ascending order of lane and suffix, or parse_bundle_section
// refuses the section; nothing here checks it. A suffix of 3 bytes with a value of 10 takes 9 + 3
// + 10 = 22 bytes.
void put_bundle_entry(std::string& out, uint8_t lane, const LaneEntry& entry) {
  base::put_u8(out, lane);
  put_string(out, entry.key_suffix);
  put_string(out, entry.value);
}

Status check_object_bytes(uint64_t bytes, const DecodeLimits& limits) {
  return check_limit("object bytes", bytes, limits.max_object_bytes);
}

Status check_value_bytes(uint64_t bytes, const DecodeLimits& limits) {
  return check_limit("value bytes", bytes, limits.max_value_bytes);
}

Status check_section_entries(Section section, uint64_t entries, const DecodeLimits& limits) {
  return check_limit(SECTION_ENTRIES, entries, section_entries_max(section, limits));
}

LaneEntries PackedLane::unpack(bool uses_up) const {
  std::string_view rest = bytes;
  const char* used_end = rest.data();
  // Takes a length and as many bytes behind it. There is no check of bounds, since
  // parse_bundle_section has already walked over the same lengths.
  const auto take_sized = [&] {
    const std::string_view field = rest.substr(sizeof(uint32_t), base::load_be32(rest.data()));
    rest.remove_prefix(sizeof(uint32_t) + field.size());
    return field;
  };
  LaneEntries entries;
  // The packed size also counts the 9 bytes of overhead of each entry, so it is an upper bound for
  // the suffixes and values.
  entries.reserve(entry_count, bytes.size());
  while (!rest.empty()) {
    rest.remove_prefix(sizeof(uint8_t));
    // Taken in a statement of its own: as two arguments of one call, the reads could run in either
    // order and swap suffix and value.
    const std::string_view suffix = take_sized();
    entries.add(suffix, take_sized());
    // Gives back only what lies behind the current position, so the loop doesn't come to read a
    // zeroed page. A page that straddles two steps is freed by neither, and a last stretch below
    // FREED_BYTES stays as it is.
    if (uses_up && rest.data() - used_end >= FREED_BYTES) {
      free_pages({used_end, rest.data()});
      used_end = rest.data();
    }
  }
  return entries;
}

Status parse_bundle_section(ManifestReader& reader, Section section, const DecodeLimits& limits,
                            PackedLanes& lanes) {
  KORVEL_TRY(count, reader.read_count(FORMAT, SECTION_ENTRIES, section_entries_max(section, limits),
                                      ENTRY_OVERHEAD_BYTES));
  std::optional<std::pair<uint8_t, std::string_view>> previous;
  for (uint32_t i = 0; i < count; ++i) {
    const char* const entry_begin = reader.rest().data();
    uint8_t lane = 0;
    if (!reader.read_u8(lane)) return truncated();
    if (lane < section.begin || lane >= section.end) {
      return malformed("entry names a lane its section does not declare");
    }
    KORVEL_TRY(suffix, read_entry_suffix(reader, limits));
    // Compares the lane first, then the suffix: (1, "b") followed by (2, "a") passes, a second (2,
    // "a") does not. The order also makes the entries of a lane one unbroken run, without which a
    // single view per lane could not hold them.
    if (previous && std::pair(lane, suffix) <= *previous) {
      return malformed(
          "entries are not strictly ascending by (lane, suffix) — duplicate or misordered");
    }
    previous.emplace(lane, suffix);
    ++lanes[lane].entry_count;
    std::string_view& packed = lanes[lane].bytes;
    // Keeps the begin of the lane's first entry and moves the end to the reader's position. No
    // entry is shorter than 9 bytes, so an empty view means that this is the first.
    packed = {packed.empty() ? entry_begin : packed.data(), reader.rest().data()};
  }
  return {};
}

Result<ParsedBundle> parse_bundle(std::string_view object, const base::ContentDigest& name,
                                  const DecodeLimits& limits) {
  KORVEL_TRY_VOID(check_object_bytes(object.size(), limits));
  KORVEL_TRY(payload, read_payload(object));
  // Comes before any decoding, so bytes that were altered on the way end here and not as some
  // error of form.
  if (bundle_digest(payload) != name) {
    return malformed("content does not hash to the requested object name");
  }

  ManifestReader reader(payload);
  ParsedBundle bundle;
  KORVEL_TRY_ASSIGN(bundle.record, read_record(reader, limits));
  KORVEL_TRY_VOID(parse_bundle_section(reader, BASE_SECTION, limits, bundle.lanes));
  KORVEL_TRY(has_impacts,
             parse_channel_part(reader, IMPACT_SECTION, "unknown impact-section presence tag",
                                limits, bundle.lanes));
  KORVEL_TRY(has_vectors,
             parse_channel_part(reader, VECTOR_SECTION, "unknown vector-section presence tag",
                                limits, bundle.lanes));
  if (!reader.at_end()) return malformed("trailing bytes after the bundle payload");
  // The digest shows only that these are the named bytes, not that they agree among themselves. A
  // section without its channel in the record is refused, and so is a channel without its section.
  if (has_impacts != bundle.record.impact.has_value() ||
      has_vectors != bundle.record.vector.has_value()) {
    return malformed("section presence disagrees with the embedded record's channels");
  }
  return bundle;
}

}  // namespace korvel::storage::cas
