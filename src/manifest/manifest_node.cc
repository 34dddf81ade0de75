/*
 * Turns manifest nodes into bytes and back: a version byte, a tag byte, then the body, in which
 * numbers are 64-bit little-endian and strings carry their length in front. The put functions and
 * NodeReader walk the same fields in the same order, so a change to one side needs the same change
 * on the other. encode() writes the newest version and checks no bounds, while the reader also
 * takes older versions and enforces the bounds. decode() compares the digest before NodeReader
 * sees a byte.
 */
#include "manifest/manifest_node.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/bytes.h"
#include "base/hash.h"
#include "base/result.h"
#include "base/utf8.h"

namespace korvel::manifest {
namespace {

// Version 2 brought the bundles of segments, version 3 the parts.
constexpr uint8_t VERSION = 3;
// The reader compares a node's version with these two, so they must stay as they are when VERSION
// grows.
constexpr uint8_t VERSION_WITH_BUNDLES = 2;
constexpr uint8_t VERSION_WITH_PARTS = 3;
constexpr uint8_t INDEX_TAG = 1;
constexpr uint8_t LEAF_TAG = 2;

// The least that one entry takes in the encoded form: how many there can be at most.
constexpr size_t CHILD_BYTES = 8 + base::ContentDigest::SIZE;
// Eight words and the length of the record, 72 bytes. The bundle flag isn't counted because
// version 1 has none.
constexpr size_t SEGMENT_BYTES_MIN = 9 * 8;
// An empty name still takes its length word.
constexpr size_t NAME_BYTES_MIN = 8;

void put_bytes(std::string& out, std::string_view bytes) {
  base::put_le64(out, bytes.size());
  out += bytes;
}

void put_segment(std::string& out, const LeafSegment& segment) {
  // The order of the words is the format. read_segment() lists the same fields in the same order.
  for (const uint64_t word :
       {segment.segment, segment.bucket, segment.reserved[0], segment.reserved[1],
        segment.reserved[2], segment.publisher_value, segment.doc_count, segment.writer_epoch})
    base::put_le64(out, word);
  // One byte, 0 or 1, says whether a digest follows. The digest needs no length because its size
  // is fixed.
  base::put_u8(out, segment.bundle.has_value());
  if (segment.bundle) out += segment.bundle->view();
  put_bytes(out, segment.record);
}

void put_part(std::string& out, const PartRecord& part) {
  base::put_le64(out, part.object_names.size());
  for (const std::string& name : part.object_names) put_bytes(out, name);
  put_bytes(out, part.blob);
}

// Reads the parts of a node, each with its own refusal.
class NodeReader {
 public:
  explicit NodeReader(std::string_view bytes) : bytes_(bytes) {}

  Result<ManifestNode> read_node() {
    // The version has to be known first: read_leaf() and read_segment() choose by it which fields
    // to expect.
    KORVEL_TRY_ASSIGN(version_, read_u8());
    if (version_ < 1 || version_ > VERSION)
      return corrupt(fmt::format("unknown manifest-node version {}", version_));
    KORVEL_TRY(tag, read_u8());
    ManifestNode node;
    if (tag == INDEX_TAG) {
      KORVEL_TRY_ASSIGN(node.value, read_index());
    } else if (tag == LEAF_TAG) {
      KORVEL_TRY_ASSIGN(node.value, read_leaf());
    } else {
      return corrupt(fmt::format("unknown manifest-node tag {}", tag));
    }
    // Without this check, bytes after the node would be dropped silently and encoding the result
    // would not give them back.
    if (!bytes_.at_end()) return corrupt("trailing manifest-node bytes");
    return node;
  }

 private:
  static std::unexpected<TreeError> truncated() { return corrupt("truncated manifest node"); }

  Result<uint8_t> read_u8() {
    uint8_t value = 0;
    if (!bytes_.read_u8(value)) return truncated();
    return value;
  }
  Result<uint64_t> read_u64() {
    uint64_t value = 0;
    if (!bytes_.read_le64(value)) return truncated();
    return value;
  }
  Result<base::ContentDigest> read_digest() {
    std::string_view raw;
    if (!bytes_.read_bytes(base::ContentDigest::SIZE, raw)) return truncated();
    // The read above delivers exactly ContentDigest::SIZE bytes, which is why the result is
    // dereferenced without a check.
    return *base::ContentDigest::from_bytes(raw);
  }
  // A number whose refusal names it: "{} of them exceeds the bound".
  Result<uint64_t> read_bounded(uint64_t max, fmt::format_string<uint64_t&> refusal) {
    KORVEL_TRY(value, read_u64());
    if (value > max) return corrupt(fmt::format(refusal, value));
    return value;
  }
  Result<std::string> read_bytes(uint64_t max, fmt::format_string<uint64_t&> refusal) {
    // The bound is checked before the bytes are looked for, so a length beyond it gets its own
    // refusal even when the input is also too short.
    KORVEL_TRY(length, read_bounded(max, refusal));
    std::string_view bytes;
    if (!bytes_.read_bytes(length, bytes)) return truncated();
    return std::string(bytes);
  }

  Result<ManifestNode::Index> read_index() {
    KORVEL_TRY(count, read_u64());
    ManifestNode::Index index;
    // The count comes from the input and has no bound of its own, so the reservation is capped by
    // what the remaining bytes can hold. With 80 bytes left and a count of a million, room for 80
    // / 40 = 2 children is reserved, and the loop fails as truncated at the third.
    index.children.reserve(std::min<uint64_t>(count, bytes_.remaining() / CHILD_BYTES));
    for (uint64_t i = 0; i < count; ++i) {
      KORVEL_TRY(bucket, read_u64());
      KORVEL_TRY(child, read_digest());
      index.children.push_back({bucket, child});
    }
    return index;
  }

  Result<ManifestNode::Leaf> read_leaf() {
    KORVEL_TRY(count, read_u64());
    ManifestNode::Leaf leaf;
    leaf.segments.reserve(std::min<uint64_t>(count, bytes_.remaining() / SEGMENT_BYTES_MIN));
    for (uint64_t i = 0; i < count; ++i) {
      KORVEL_TRY(segment, read_segment());
      leaf.segments.push_back(std::move(segment));
    }
    // Older leaves end after their segments and get no parts. read_node() still refuses any bytes
    // that follow.
    if (version_ < VERSION_WITH_PARTS) return leaf;

    KORVEL_TRY(part_count,
               read_bounded(ManifestNode::PARTS_MAX, "part-record count {} exceeds the bound"));
    for (uint64_t i = 0; i < part_count; ++i) {
      KORVEL_TRY(part, read_part());
      leaf.parts.push_back(std::move(part));
    }
    return leaf;
  }

  Result<LeafSegment> read_segment() {
    LeafSegment segment;
    for (uint64_t* word : {&segment.segment, &segment.bucket, &segment.reserved[0],
                           &segment.reserved[1], &segment.reserved[2], &segment.publisher_value,
                           &segment.doc_count, &segment.writer_epoch}) {
      KORVEL_TRY_ASSIGN(*word, read_u64());
    }
    // A version 1 entry has no flag byte: its record length comes right after the eight words, and
    // bundle stays empty.
    if (version_ >= VERSION_WITH_BUNDLES) {
      KORVEL_TRY(flag, read_u8());
      // Only 0 and 1 are taken, so that no two different flag bytes mean the same entry.
      if (flag > 1) return corrupt(fmt::format("unknown bundle flag {}", flag));
      if (flag == 1) {
        KORVEL_TRY_ASSIGN(segment.bundle, read_digest());
      }
    }
    // The refusal spells out RECORD_BYTES_MAX as a number, so the two must change together.
    KORVEL_TRY_ASSIGN(segment.record,
                      read_bytes(LeafSegment::RECORD_BYTES_MAX,
                                 "segment record of {} bytes exceeds the 1048576-byte bound"));
    return segment;
  }

  Result<PartRecord> read_part() {
    KORVEL_TRY(count,
               read_bounded(PartRecord::NAMES_MAX, "object-name count {} exceeds the bound"));
    PartRecord part;
    part.object_names.reserve(std::min<uint64_t>(count, bytes_.remaining() / NAME_BYTES_MIN));
    for (uint64_t i = 0; i < count; ++i) {
      KORVEL_TRY(name, read_bytes(PartRecord::NAME_BYTES_MAX,
                                  "object name of {} bytes exceeds the bound"));
      // Only names have to be text. Records and blobs are taken as raw bytes.
      if (!base::is_valid_utf8(name)) return corrupt("object name is not UTF-8");
      part.object_names.push_back(std::move(name));
    }
    KORVEL_TRY_ASSIGN(part.blob, read_bytes(PartRecord::BLOB_BYTES_MAX,
                                            "part blob of {} bytes exceeds the bound"));
    return part;
  }

  // Each read moves this on, so the order of the read calls decides which field gets which bytes.
  base::ByteReader bytes_;
  uint8_t version_ = 0;
};

}  // namespace

std::string ManifestNode::encode() const {
  std::string out;
  base::put_u8(out, VERSION);
  if (const auto* index = std::get_if<Index>(&value)) {
    base::put_u8(out, INDEX_TAG);
    // Two children make 2 + 8 + 2 * 40 = 90 bytes in all. The children are written in the order in
    // which they stand; nothing here sorts or checks them.
    base::put_le64(out, index->children.size());
    for (const Child& child : index->children) {
      base::put_le64(out, child.bucket);
      out += child.child.view();
    }
    return out;
  }
  const Leaf& leaf = std::get<Leaf>(value);
  base::put_u8(out, LEAF_TAG);
  base::put_le64(out, leaf.segments.size());
  for (const LeafSegment& segment : leaf.segments) put_segment(out, segment);
  // Written even when there are no parts: the reader expects this count in every version 3 leaf.
  base::put_le64(out, leaf.parts.size());
  for (const PartRecord& part : leaf.parts) put_part(out, part);
  return out;
}

Result<ManifestNode> ManifestNode::decode(std::string_view bytes,
                                          const base::ContentDigest& expected) {
  // Damaged bytes are reported as a digest mismatch. A corrupt-node error therefore means that the
  // bytes are the ones that were named, but don't form a valid node.
  const base::ContentDigest digest = base::blake3(bytes);
  if (digest != expected) return std::unexpected(TreeError::DigestMismatch{expected, digest});
  return NodeReader(bytes).read_node();
}

}  // namespace korvel::manifest
