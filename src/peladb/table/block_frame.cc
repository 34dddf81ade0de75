/*
 * Packs a table block into a frame and checks it on the way back. The header holds the algorithm
 * at byte 0 and, little-endian in 32 bits each, the stored length at 1, the raw length at 5 and
 * the CRC-32 of the stored bytes at 9; the payload follows. Both decoders work on a frame from
 * parse_block_frame(), one returning a new buffer, the other filling memory from the caller's
 * `allocate`.
 */
#include "peladb/table/block_frame.h"

#include <utility>

#include <fmt/format.h>

#include "base/assert.h"
#include "base/bytes.h"
#include "base/hash.h"
#include "base/result.h"
#include "peladb/table/codec.h"

namespace peladb {

namespace {

namespace base = korvel::base;

std::unexpected<DbError> corruption(std::string text) {
  return std::unexpected(DbError::corruption(std::move(text)));
}

// The recorded raw length is outside the checksum, so it may claim anything: nothing is allocated
// for a length that the stored bytes cannot reach.
bool raw_length_is_possible(const BlockFrame& frame) {
  if (frame.algorithm == Compression::None) return frame.raw_len == frame.stored.size();
  return frame.raw_len <= codec::raw_length_max(frame.algorithm, frame.stored.size());
}

}  // namespace

std::expected<size_t, DbError> encode_block_frame(std::string& out, Compression codec,
                                                  std::string_view block) {
  KORVEL_ASSERT(block.size() <= UINT32_MAX, "a block frame holds less than 4 GiB");
  // Declared out here because `stored` may point into it until the end.
  std::string compressed;
  std::string_view stored = block;
  if (codec != Compression::None && !block.empty()) {
    KORVEL_TRY_ASSIGN(compressed, codec::compress(codec, block));
    // Only a real gain is kept: a block of 4096 bytes that compresses to 4096 is stored as it is,
    // and the header says None whatever codec was asked for.
    if (compressed.size() < block.size()) {
      stored = compressed;
    } else {
      codec = Compression::None;
    }
  } else {
    codec = Compression::None;
  }
  char header[BLOCK_FRAME_HEADER_BYTES];
  header[0] = static_cast<char>(codec);
  base::store_le32(header + 1, static_cast<uint32_t>(stored.size()));
  base::store_le32(header + 5, static_cast<uint32_t>(block.size()));
  base::store_le32(header + 9, base::crc32(stored));
  out.append(header, sizeof(header));
  out.append(stored);
  return sizeof(header) + stored.size();
}

std::expected<BlockFrame, DbError> parse_block_frame(std::string_view bytes) {
  if (bytes.size() < BLOCK_FRAME_HEADER_BYTES) return corruption("block: short header");
  const auto codec_id = static_cast<uint8_t>(bytes[0]);
  if (codec_id > codec::ID_MAX) return corruption(fmt::format("block: bad algorithm {}", codec_id));
  const uint32_t stored_length = base::load_le32(bytes.data() + 1);
  // The check for a short header keeps this subtraction from wrapping. Bytes beyond the payload
  // are allowed and left alone.
  if (stored_length > bytes.size() - BLOCK_FRAME_HEADER_BYTES) {
    return corruption("block: truncated payload");
  }
  const std::string_view stored = bytes.substr(BLOCK_FRAME_HEADER_BYTES, stored_length);
  if (base::crc32(stored) != base::load_le32(bytes.data() + 9)) {
    return corruption("block: checksum mismatch");
  }
  // `stored` is a view into `bytes`, which has to stay alive as long as the frame is used.
  return BlockFrame{stored, base::load_le32(bytes.data() + 5), static_cast<Compression>(codec_id)};
}

std::expected<DecodedBlock, DbError> decode_block_frame(std::string_view bytes) {
  KORVEL_TRY(frame, parse_block_frame(bytes));
  if (!raw_length_is_possible(frame)) return corruption("block: raw length mismatch");
  KORVEL_TRY(block, codec::decompress(frame.algorithm, frame.stored, frame.raw_len));
  if (block.size() != frame.raw_len) return corruption("block: raw length mismatch");
  return DecodedBlock{std::move(block), frame.consumed()};
}

std::expected<Block::Owner, DbError> decompress_block_frame(
    const BlockFrame& frame, base::FunctionRef<Block::Owner(uint32_t)> allocate) {
  if (!raw_length_is_possible(frame)) return corruption("block: raw length mismatch");
  Block::Owner block = allocate(frame.raw_len);
  KORVEL_TRY(length,
             codec::decompress_into(frame.algorithm, frame.stored, block->bytes(), frame.raw_len));
  // raw_len is the limit for decompressing, but the payload may end sooner, and then the rest of
  // the block would hold bytes that nobody wrote.
  if (length != frame.raw_len) return corruption("block: raw length mismatch");
  return block;
}

}  // namespace peladb
