/*
 * Builds the keys under which a segment's records are stored, and reads the segment back out of
 * them. A key begins with the segment's prefix: the namespace, escaped so that its end can be
 * recognised, then the cluster key and the segment number. Behind it come a tag, ids or text,
 * depending on the record. Numbers are big-endian, so that comparing keys byte by byte orders them
 * by value. The range functions rest on that order and return a first key and an end that lies
 * behind the last.
 */
#include "storage/format/segment_keys.h"

#include <limits>

#include "base/assert.h"
#include "base/bytes.h"
#include "base/result.h"
#include "base/utf8.h"

namespace korvel::storage::keys {
namespace {

using tag::GENERATION_DIRECTORY;
using tag::GENERATION_ENTRY;
using tag::GENERATION_HEAD;

// Follows a zero byte that belongs to the text; two zero bytes end the text.
constexpr char ESCAPED_ZERO = '\xFF';

// No record of the segment's own has a sub-key that starts so.
constexpr std::string_view GENERATION = "\xFF\x02";

// Writes "a\0b" as 61 00 FF 62 00 00. The end mark sorts below an escaped zero, so a text comes
// before any longer text that begins with it, and the encoded form keeps the order of the texts.
void append_ordval(std::string& out, std::string_view bytes) {
  for (size_t zero = bytes.find('\0'); zero != std::string_view::npos; zero = bytes.find('\0')) {
    out.append(bytes.substr(0, zero + 1));
    out.push_back(ESCAPED_ZERO);
    bytes.remove_prefix(zero + 1);
  }
  out.append(bytes);
  out.append(2, '\0');
}

// The segment's prefix with a tag behind it and room for `more` bytes.
std::string tagged(const SegmentPrefix& segment, char tag, size_t more = 0) {
  std::string key;
  key.reserve(segment.bytes().size() + 1 + more);
  key.append(segment.bytes());
  key.push_back(tag);
  return key;
}

std::string tagged_id(const SegmentPrefix& segment, char tag, uint32_t id) {
  std::string key = tagged(segment, tag, sizeof(id));
  base::put_be32(key, id);
  return key;
}

// The digest has a fixed length, so the tag behind it needs no separator.
std::string generation_key(const SegmentPrefix& segment, const base::ContentDigest& digest,
                           char tag, size_t more = 0) {
  std::string key;
  key.reserve(segment.bytes().size() + GENERATION.size() + digest.SIZE + 1 + more);
  key.append(segment.bytes()).append(GENERATION).append(digest.view()).push_back(tag);
  return key;
}

}  // namespace

std::string encode_ordval(std::string_view bytes) {
  std::string out;
  out.reserve(bytes.size() + 2);
  append_ordval(out, bytes);
  return out;
}

Result<DecodedOrdval> decode_ordval(std::string_view key) {
  const auto fail = [](std::string_view what) {
    return std::unexpected<StorageError>(StorageError::KeyDecode{what});
  };
  DecodedOrdval decoded{};
  while (true) {
    const size_t start = decoded.key_bytes;
    const size_t zero = key.find('\0', start);
    if (zero == std::string_view::npos) return fail("unterminated ordval");
    decoded.text.append(key.substr(start, zero - start));
    // Must precede the look at the next byte, which does not exist when the zero is the last one.
    if (zero + 1 == key.size()) return fail("truncated ordval escape");
    // Steps over the zero and the byte behind it. For 61 00 FF 62 00 00 it becomes 3 and then 6,
    // the number of bytes that the encoded text takes up.
    decoded.key_bytes = zero + 2;
    if (key[zero + 1] == '\0') break;
    // Refusing other bytes here leaves each text just one encoding.
    if (key[zero + 1] != ESCAPED_ZERO) return fail("truncated ordval escape");
    decoded.text.push_back('\0');
  }
  if (!base::is_valid_utf8(decoded.text)) return fail("namespace is not valid UTF-8");
  return decoded;
}

std::string segment_prefix(const SegmentRef& ref) {
  std::string key;
  key.reserve(ref.namespace_name.size() + 2 + 2 * sizeof(uint64_t));
  append_ordval(key, ref.namespace_name);
  base::put_be64(key, ref.cluster_key);
  base::put_be64(key, ref.segment);
  return key;
}

std::string segment_prefix_end(const SegmentRef& ref) {
  std::string end = segment_prefix(ref);
  // The number fills the last eight bytes, so adding one there gives the prefix of the next
  // segment. The largest number would wrap to 0 and sort in front, so it takes the other way.
  if (ref.segment != std::numeric_limits<uint64_t>::max()) {
    base::store_be64(end.data() + end.size() - sizeof(uint64_t), ref.segment + 1);
    return end;
  }
  // Carries into the bytes before the number: with cluster key 5, the eight FF bytes go and the 5
  // becomes 6.
  return prefix_successor(end);
}

Result<DecodedPrefix> decode_segment_prefix(std::string_view key) {
  KORVEL_TRY(name, decode_ordval(key));
  SegmentRef segment{.namespace_name = std::move(name.text)};
  // Only the text was moved out of name; key_bytes still holds its value.
  base::ByteReader reader(key.substr(name.key_bytes));
  if (!reader.read_be64(segment.cluster_key) || !reader.read_be64(segment.segment)) {
    return std::unexpected(StorageError::KeyDecode{"key too short for cluster_key ‖ segment"});
  }
  return DecodedPrefix{.segment = std::move(segment), .rest = reader.rest()};
}

// The shortest string above all that begin with the prefix. FF bytes at the end cannot be raised
// and are dropped, so 61 FF gives 62. An empty prefix fails the assertion too, having no byte to
// raise.
std::string prefix_successor(std::string_view prefix) {
  const size_t last = prefix.find_last_not_of('\xFF');
  KORVEL_ASSERT(last != std::string_view::npos, "a prefix of 0xFF bytes has no successor");
  std::string end(prefix.substr(0, last + 1));
  ++end.back();
  return end;
}

Range prefix_range(std::string_view prefix) {
  return {std::string(prefix), prefix_successor(prefix)};
}

Range segment_range(const SegmentRef& ref) {
  return {segment_prefix(ref), segment_prefix_end(ref)};
}

std::string head_key(const SegmentPrefix& segment) { return tagged(segment, tag::HEAD); }

std::string id_key(const SegmentPrefix& segment, uint32_t id) {
  return tagged_id(segment, tag::ID, id);
}

// The bare next tag sorts behind all ids, even the largest, which an end made from an id would
// leave out.
Range id_range(const SegmentPrefix& segment) {
  return {tagged(segment, tag::ID), tagged(segment, tag::ID + 1)};
}

// Has no tag: the docno follows the prefix directly, so documents lie in docno order.
std::string document_key(const SegmentPrefix& segment, uint32_t docno) {
  std::string key;
  key.reserve(segment.bytes().size() + sizeof(docno));
  key.append(segment.bytes());
  base::put_be32(key, docno);
  return key;
}

// The term stands last and needs neither escape nor end mark, and terms sort by their bytes.
std::string dictionary_key(const SegmentPrefix& segment, std::string_view term) {
  return tagged(segment, tag::DICTIONARY, term.size()).append(term);
}

Range dictionary_range(const SegmentPrefix& segment) {
  return {tagged(segment, tag::DICTIONARY), tagged(segment, tag::DICTIONARY + 1)};
}

// Since key_docno is the frame's last docno, the first key at or above a docno names the one frame
// of the term that can hold it. With frames at 40 and 90, a search for 41 lands on 90.
std::string frame_key(const SegmentPrefix& segment, uint32_t term_id, uint32_t key_docno) {
  std::string key = tagged(segment, tag::FRAME, sizeof(term_id) + sizeof(key_docno));
  base::put_be32(key, term_id);
  base::put_be32(key, key_docno);
  return key;
}

Range term_frames_range(const SegmentPrefix& segment, uint32_t term_id) {
  // The end is the first possible key of the next term. The largest term id has no next, and
  // adding one would wrap to 0, so its range runs up to the next tag.
  return {frame_key(segment, term_id, 0), term_id == std::numeric_limits<uint32_t>::max()
                                              ? tagged(segment, tag::FRAME + 1)
                                              : frame_key(segment, term_id + 1, 0)};
}

// Orders like frame_key but without a tag, so the positions of a term lie in the order of its
// frames.
std::string position_lane_key(const SegmentPrefix& segment, uint32_t term_id, uint32_t key_docno) {
  std::string key;
  key.reserve(segment.bytes().size() + sizeof(term_id) + sizeof(key_docno));
  key.append(segment.bytes());
  base::put_be32(key, term_id);
  base::put_be32(key, key_docno);
  return key;
}

// The parts of one document lie together and in order.
std::string structure_key(const SegmentPrefix& segment, uint32_t docno, uint16_t part) {
  std::string key;
  key.reserve(segment.bytes().size() + sizeof(docno) + sizeof(part));
  key.append(segment.bytes());
  base::put_be32(key, docno);
  base::put_be16(key, part);
  return key;
}

std::string field_bitmap_key(const SegmentPrefix& segment, std::string_view field,
                             std::string_view value) {
  std::string key;
  key.reserve(segment.bytes().size() + field.size() + 1 + value.size());
  // The first zero byte ends the name, so the name must not contain one; the value comes last and
  // may hold any bytes.
  key.append(segment.bytes()).append(field).push_back('\0');
  key.append(value);
  return key;
}

std::string min_regions_key(const SegmentPrefix& segment) {
  return tagged(segment, tag::MIN_REGIONS);
}

std::string doc_metas_key(const SegmentPrefix& segment) { return tagged(segment, tag::DOC_METAS); }

std::string bound_blocks_key(const SegmentPrefix& segment, uint32_t term_id) {
  return tagged_id(segment, tag::BOUND_BLOCKS, term_id);
}

std::string presence_filter_key(const SegmentPrefix& segment) {
  return tagged(segment, tag::PRESENCE_FILTER);
}

std::string pk_filter_key(const SegmentPrefix& segment) { return tagged(segment, tag::PK_FILTER); }

std::string pk_bucket_key(const SegmentPrefix& segment, uint32_t bucket) {
  return tagged_id(segment, tag::PK_BUCKET, bucket);
}

std::string text_index_key(const SegmentPrefix& segment) {
  return tagged(segment, tag::TEXT_INDEX);
}

Range generations_range(const SegmentPrefix& segment) {
  return prefix_range(segment.bytes() + std::string(GENERATION));
}

std::string generation_prefix(const SegmentPrefix& segment, const base::ContentDigest& digest) {
  // Any tag would do, as it is removed again; what remains begins all keys of this generation.
  std::string key = generation_key(segment, digest, GENERATION_HEAD);
  key.pop_back();
  return key;
}

std::string generation_head_key(const SegmentPrefix& segment, const base::ContentDigest& digest) {
  return generation_key(segment, digest, GENERATION_HEAD);
}

std::string generation_id_key(const SegmentPrefix& segment, const base::ContentDigest& digest,
                              uint32_t id) {
  std::string key = generation_key(segment, digest, GENERATION_ENTRY, sizeof(id));
  base::put_be32(key, id);
  return key;
}

// Takes in all keys with the entry tag, whatever follows it.
Range generation_id_range(const SegmentPrefix& segment, const base::ContentDigest& digest) {
  return {generation_key(segment, digest, GENERATION_ENTRY),
          generation_key(segment, digest, GENERATION_ENTRY + 1)};
}

// Uses the same tag as generation_id_key. A term of four bytes can spell the same key as an id, so
// the two kinds must not share a lane.
std::string generation_term_key(const SegmentPrefix& segment, const base::ContentDigest& digest,
                                std::string_view term) {
  return generation_key(segment, digest, GENERATION_ENTRY, term.size()).append(term);
}

std::string generation_directory_key(const SegmentPrefix& segment,
                                     const base::ContentDigest& digest) {
  return generation_key(segment, digest, GENERATION_DIRECTORY);
}

}  // namespace korvel::storage::keys
