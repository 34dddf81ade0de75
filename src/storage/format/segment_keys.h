// The keys under which a segment's records lie in the column families. Every key starts with the
// segment's prefix (namespace, cluster key, slot), so the records of a segment are one range, and
// those of one namespace and cluster key one partition of the engine. All integers are big-endian.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "base/digest.h"
#include "storage/format/segment_ref.h"
#include "storage/format/storage_error.h"

namespace korvel::storage::keys {

// The byte behind the segment's prefix, which tells the records of one column family apart. Writers
// of a lane begin an entry's suffix with it.
namespace tag {
// t_post
inline constexpr char DICTIONARY = 0x00;
inline constexpr char FRAME = 0x01;
// t_stat, v_vec, v_code
inline constexpr char HEAD = 0x00;
inline constexpr char ID = 0x01;
// s_pass
inline constexpr char REGION_TOTALS = 0x00;
inline constexpr char MIN_REGIONS = 0x01;
inline constexpr char DOC_METAS = 0x02;
inline constexpr char BOUND_BLOCKS = 0x03;
inline constexpr char PRESENCE_FILTER = 0x04;
inline constexpr char PK_FILTER = 0x05;
inline constexpr char PK_BUCKET = 0x06;
inline constexpr char TEXT_INDEX = 0x07;
// Behind the prefix of a channel generation.
inline constexpr char GENERATION_HEAD = 0x00;
inline constexpr char GENERATION_ENTRY = 0x01;
inline constexpr char GENERATION_DIRECTORY = 0x02;
}  // namespace tag

// What the keys of a frame in t_post and t_pos end with: the term's id and the frame's last docno.
inline constexpr size_t FRAME_ADDRESS_BYTES = 2 * sizeof(uint32_t);

// Bytes in a form that sorts as they do and is never the beginning of another: a zero byte is
// followed by 0xFF, and two zero bytes end it.
std::string encode_ordval(std::string_view bytes);

struct DecodedOrdval {
  std::string text;
  size_t key_bytes;  // how much of the key it took
};
// Reads the namespace at the start of a key.
Result<DecodedOrdval> decode_ordval(std::string_view key);

std::string segment_prefix(const SegmentRef& ref);
// Above every key of the segment and not above those of the next.
std::string segment_prefix_end(const SegmentRef& ref);

struct DecodedPrefix {
  SegmentRef segment;
  std::string_view rest;  // of the key
};
Result<DecodedPrefix> decode_segment_prefix(std::string_view key);

// The first key above all that begin with `prefix`, which has a byte other than 0xFF.
std::string prefix_successor(std::string_view prefix);

// From `start`, included, to `end`, excluded.
struct Range {
  std::string start;
  std::string end;
};
Range prefix_range(std::string_view prefix);
// All keys of the segment in a column family.
Range segment_range(const SegmentRef& ref);

// What the builders below take: a SegmentRef will do, but who builds many keys of one segment keeps
// its prefix.
class SegmentPrefix {
 public:
  SegmentPrefix(const SegmentRef& ref) : bytes_(segment_prefix(ref)) {}  // NOLINT

  const std::string& bytes() const { return bytes_; }

 private:
  std::string bytes_;
};

std::string head_key(const SegmentPrefix& segment);
std::string id_key(const SegmentPrefix& segment, uint32_t id);
Range id_range(const SegmentPrefix& segment);

// d_doc
std::string document_key(const SegmentPrefix& segment, uint32_t docno);

// t_post and t_pos. The key docno of a frame of postings is that of its last one.
std::string dictionary_key(const SegmentPrefix& segment, std::string_view term);
Range dictionary_range(const SegmentPrefix& segment);
std::string frame_key(const SegmentPrefix& segment, uint32_t term_id, uint32_t key_docno);
Range term_frames_range(const SegmentPrefix& segment, uint32_t term_id);
std::string position_lane_key(const SegmentPrefix& segment, uint32_t term_id, uint32_t key_docno);

// s_struct; there is one part a document.
std::string structure_key(const SegmentPrefix& segment, uint32_t docno, uint16_t part = 0);

// f_bit; a field's name holds no zero byte.
std::string field_bitmap_key(const SegmentPrefix& segment, std::string_view field,
                             std::string_view value);

// s_pass; head_key() is the region totals.
std::string min_regions_key(const SegmentPrefix& segment);
std::string doc_metas_key(const SegmentPrefix& segment);
std::string bound_blocks_key(const SegmentPrefix& segment, uint32_t term_id);
std::string presence_filter_key(const SegmentPrefix& segment);
std::string pk_filter_key(const SegmentPrefix& segment);
std::string pk_bucket_key(const SegmentPrefix& segment, uint32_t bucket);
std::string text_index_key(const SegmentPrefix& segment);

// All generations of the segment; each key goes on with a digest.
Range generations_range(const SegmentPrefix& segment);
// One generation of an index channel, in t_imp, v_vec and v_code.
std::string generation_prefix(const SegmentPrefix& segment, const base::ContentDigest& digest);
std::string generation_head_key(const SegmentPrefix& segment, const base::ContentDigest& digest);
std::string generation_id_key(const SegmentPrefix& segment, const base::ContentDigest& digest,
                              uint32_t id);
// Terms lie in it as well.
Range generation_id_range(const SegmentPrefix& segment, const base::ContentDigest& digest);
std::string generation_term_key(const SegmentPrefix& segment, const base::ContentDigest& digest,
                                std::string_view term);
std::string generation_directory_key(const SegmentPrefix& segment,
                                     const base::ContentDigest& digest);

}  // namespace korvel::storage::keys
