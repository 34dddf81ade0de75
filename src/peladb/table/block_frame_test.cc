/*
 * Round trips and damage tests for block frames and the codecs beneath them. The frame tests
 * encode a block, patch single header or payload bytes by offset, and check the one-step decode as
 * well as parsing followed by decompressing. The codec tests go below the frame, where no checksum
 * stands between damaged bytes and the decompressor. Random input comes from fixed seeds, so a
 * failure repeats.
 */
#include "peladb/table/block_frame.h"

#include <random>
#include <string>
#include <string_view>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/bytes.h"
#include "peladb/table/codec.h"

namespace peladb {
namespace {

using testing::HasSubstr;

// A codec added to the enum is covered only once it is listed here.
constexpr Compression ALL_CODECS[] = {Compression::None,    Compression::Snappy,
                                      Compression::Lz4,     Compression::Zstd,
                                      Compression::Lz4Fast, Compression::Deflate};

// The standard fixes the output of mt19937 for a given seed, so the bytes are the same with every
// library.
std::string random_bytes(size_t length, uint32_t seed) {
  std::mt19937 random(seed);
  std::string bytes(length, '\0');
  for (char& byte : bytes) byte = static_cast<char>(random());
  return bytes;
}

// 5290 bytes: 300 times 15 fixed characters, plus 790 digits.
std::string repetitive_block() {
  std::string block;
  for (int i = 0; i < 300; ++i) block += "key" + std::to_string(i) + "=some value;";
  return block;
}

std::string message_of(const DbError& error) {
  EXPECT_EQ(error.kind(), DbError::Kind::Corruption) << error.to_string();
  return error.message();
}

// Dereferences the parse result unchecked, so the frame needs an intact header and checksum; a
// wrong raw length still parses.
Result<Block::Owner> decompress(std::string_view frame) {
  return decompress_block_frame(*parse_block_frame(frame),
                                [](uint32_t size) { return Block::allocate(size); });
}

TEST(BlockFrame, EveryCodecReturnsTheBlock) {
  for (const Compression codec : ALL_CODECS) {
    SCOPED_TRACE(static_cast<int>(codec));
    const std::string block = repetitive_block();
    std::string out = "before";
    const auto length = encode_block_frame(out, codec, block);
    ASSERT_TRUE(length);
    ASSERT_EQ(out.size(), 6 + *length);
    EXPECT_EQ(static_cast<uint8_t>(out[6]), static_cast<uint8_t>(codec));
    // None adds 13 header bytes to an unchanged block, so its frame is longer than the block.
    EXPECT_EQ(*length < block.size(), codec != Compression::None);

    const std::string_view frame = std::string_view(out).substr(6);
    const auto decoded = decode_block_frame(std::string(frame) + "next frame");
    ASSERT_TRUE(decoded);
    EXPECT_EQ(decoded->block, block);
    EXPECT_EQ(decoded->consumed, *length);

    const auto shared = decompress(frame);
    ASSERT_TRUE(shared);
    EXPECT_EQ((*shared)->view(), block);
  }
}

TEST(BlockFrame, StoresWhatDoesNotShrinkAsItIs) {
  for (const Compression codec : ALL_CODECS) {
    SCOPED_TRACE(static_cast<int>(codec));
    std::string empty;
    ASSERT_TRUE(encode_block_frame(empty, codec, ""));
    // Algorithm 0, two zero lengths, and the CRC-32 of no bytes, which is 0.
    EXPECT_EQ(empty, std::string(13, '\0'));

    const std::string noise = random_bytes(16, 1);
    std::string frame;
    ASSERT_TRUE(encode_block_frame(frame, codec, noise));
    const auto parsed = parse_block_frame(frame);
    ASSERT_TRUE(parsed);
    EXPECT_EQ(parsed->algorithm, Compression::None);
    EXPECT_EQ(parsed->stored, noise);
    EXPECT_EQ(parsed->raw_len, 16u);
  }
}

TEST(BlockFrame, NamesWhatIsDamaged) {
  std::string frame;
  ASSERT_TRUE(encode_block_frame(frame, Compression::None, "sixteen bytes ok"));

  EXPECT_EQ(message_of(decode_block_frame(frame.substr(0, 12)).error()), "block: short header");
  EXPECT_EQ(message_of(decode_block_frame(frame.substr(0, frame.size() - 1)).error()),
            "block: truncated payload");
  std::string unknown_codec = frame;
  // Id 6 must stay unassigned for this case to hold.
  unknown_codec[0] = 6;
  EXPECT_EQ(message_of(decode_block_frame(unknown_codec).error()), "block: bad algorithm 6");
  std::string flipped = frame;
  flipped.back() ^= 1;
  EXPECT_EQ(message_of(decode_block_frame(flipped).error()), "block: checksum mismatch");
  std::string other_length = frame;
  // Byte 5 is the low byte of the raw length, behind one algorithm byte and four of stored length:
  // 16 becomes 17.
  other_length[5] ^= 1;
  EXPECT_EQ(message_of(decode_block_frame(other_length).error()), "block: raw length mismatch");
  EXPECT_TRUE(parse_block_frame(other_length));
}

// The raw length is outside the checksum.
TEST(BlockFrame, AWrongRawLengthIsAnErrorAndAllocatesNothingForIt) {
  for (const Compression codec : ALL_CODECS) {
    std::string frame;
    const std::string block = repetitive_block();
    ASSERT_TRUE(encode_block_frame(frame, codec, block));
    for (const uint32_t claimed : {0u, 1u, static_cast<uint32_t>(block.size()) - 1,
                                   static_cast<uint32_t>(block.size()) + 1, UINT32_MAX}) {
      SCOPED_TRACE(testing::Message() << static_cast<int>(codec) << " " << claimed);
      // Only the header changes, so parsing still succeeds and the refusal has to come from the
      // decompressing step.
      korvel::base::store_le32(frame.data() + 5, claimed);
      EXPECT_FALSE(decode_block_frame(frame));
      EXPECT_FALSE(decompress(frame));
    }
  }
}

TEST(Codec, BothLz4IdsShareOneFormat) {
  const std::string block = repetitive_block();
  const auto compressed = codec::compress(Compression::Lz4, block);
  ASSERT_TRUE(compressed);
  EXPECT_EQ(*compressed, *codec::compress(Compression::Lz4Fast, block));
  EXPECT_EQ(*codec::decompress(Compression::Lz4Fast, *compressed, block.size()), block);
  // Room for 100 bytes cannot hold the 5290, which LZ4 reports as a failure.
  EXPECT_THAT(message_of(codec::decompress(Compression::Lz4, *compressed, 100).error()),
              HasSubstr("lz4 decompress: "));
}

TEST(Codec, DamagedInputIsAnErrorOrOtherBytesButNeverMoreThanAskedFor) {
  const std::string block = repetitive_block();
  std::mt19937 random(7);
  for (const Compression codec : ALL_CODECS) {
    SCOPED_TRACE(static_cast<int>(codec));
    const std::string compressed = *codec::compress(codec, block);
    for (int round = 0; round < 300; ++round) {
      // The cut may keep nothing or everything and the mask may be zero, so undamaged input can
      // occur too.
      std::string damaged = compressed.substr(0, random() % (compressed.size() + 1));
      if (!damaged.empty()) damaged[random() % damaged.size()] ^= static_cast<char>(random());
      const auto raw = codec::decompress(codec, damaged, block.size());
      // One byte more than asked for is allowed, since a DEFLATE stream that overruns its room
      // counts as room + 1.
      EXPECT_TRUE(!raw || raw->size() <= block.size() + 1);
    }
  }
}

}  // namespace
}  // namespace peladb
