// The frame around every block of a table's key file: a header that names the codec, both lengths
// and a checksum, then the stored bytes. A frame describes itself, so one table may mix codecs.
//
// Pure functions, callable from any thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

#include "base/function_ref.h"
#include "peladb/common/db_error.h"
#include "peladb/common/options.h"
#include "peladb/table/held_block.h"

namespace peladb {

// Algorithm (u8), stored length, raw length, CRC-32 of the stored bytes (u32 each, little-endian).
inline constexpr size_t BLOCK_FRAME_HEADER_BYTES = 13;

// A parsed frame; `stored` points into the bytes it was parsed from.
struct BlockFrame {
  std::string_view stored;
  uint32_t raw_len;
  Compression algorithm;

  size_t consumed() const { return BLOCK_FRAME_HEADER_BYTES + stored.size(); }
};

struct DecodedBlock {
  std::string block;
  size_t consumed;
};

// Appends one frame and returns its length. A block that the codec does not shrink is stored as it
// is. Nothing is appended when the codec fails. `block` is shorter than 4 GiB.
std::expected<size_t, DbError> encode_block_frame(std::string& out, Compression codec,
                                                  std::string_view block);

// Reads the frame at the start of `bytes`; what follows it is ignored.
std::expected<DecodedBlock, DbError> decode_block_frame(std::string_view bytes);

// Reads the header and verifies the checksum; copies nothing.
std::expected<BlockFrame, DbError> parse_block_frame(std::string_view bytes);

// The raw block of a parsed frame, in the memory that `allocate` gives for its length.
std::expected<Block::Owner, DbError> decompress_block_frame(
    const BlockFrame& frame, korvel::base::FunctionRef<Block::Owner(uint32_t)> allocate);

}  // namespace peladb
