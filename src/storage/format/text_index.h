// Where the text of each document lies in a segment's text object (bundle/text_object.h). A node
// that leaves the texts in the bucket keeps this index in s_pass, so one ranged read gets a text.
//
// Plain values and functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "storage/format/decode_limits.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

// The texts of this many consecutive documents are compressed together.
inline constexpr uint32_t DOCS_PER_TEXT_FRAME = 64;

struct TextFrame {
  uint64_t offset = 0;  // in the object
  uint32_t compressed_len = 0;

  bool operator==(const TextFrame&) const = default;
};

struct TextLocation {
  uint64_t frame_offset = 0;  // in the object; tells the frames apart
  uint32_t frame_compressed_len = 0;
  uint64_t frame_len = 0;  // decompressed
  uint64_t offset_in_frame = 0;
  uint32_t length = 0;

  bool operator==(const TextLocation&) const = default;
};

struct TextIndex {
  std::vector<TextFrame> frames;
  std::vector<uint32_t> lengths;  // of the texts, by docno

  size_t doc_count() const { return lengths.size(); }
  // None for a document that the index does not cover.
  std::optional<TextLocation> locate(uint32_t docno) const;

  bool operator==(const TextIndex&) const = default;
};

namespace textobj {

// The two tables without their counts, as the object's trailer has them too.
void put_frame_table(std::string& out, const TextIndex& index);
void put_length_table(std::string& out, const TextIndex& index);

std::string encode_text_index(const TextIndex& index);
Result<TextIndex> decode_text_index(std::string_view value, const DecodeLimits& limits = {});

}  // namespace textobj

}  // namespace korvel::storage
