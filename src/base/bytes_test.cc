/*
 * Checks the byte helpers against literal byte strings and by round trips, with ByteReader as the
 * reading side. Besides the values, the tests pin down what a failed read leaves behind: the
 * cursor unmoved and, for cut varints, the output untouched.
 */
#include "base/bytes.h"

#include <vector>

#include <gtest/gtest.h>

namespace korvel::base {
namespace {

TEST(Bytes, FixedWidthIntegersKeepTheirByteOrder) {
  std::string out;
  put_be16(out, 0x0102);
  put_le16(out, 0x0102);
  put_be32(out, 0x01020304);
  put_le32(out, 0x01020304);
  put_be64(out, 0x0102030405060708);
  put_le64(out, 0x0102030405060708);
  // The escapes are octal, so \10 is the byte 8. The length is 2 + 2 + 4 + 4 + 8 + 8 = 28.
  EXPECT_EQ(out, std::string("\1\2\2\1\1\2\3\4\4\3\2\1\1\2\3\4\5\6\7\10\10\7\6\5\4\3\2\1", 28));

  ByteReader reader(out);
  uint16_t a, b;
  uint32_t c, d;
  uint64_t e, f;
  ASSERT_TRUE(reader.read_be16(a) && reader.read_le16(b) && reader.read_be32(c) &&
              reader.read_le32(d) && reader.read_be64(e) && reader.read_le64(f));
  EXPECT_EQ(a, b);
  EXPECT_EQ(c, d);
  EXPECT_EQ(e, f);
  EXPECT_EQ(e, 0x0102030405060708u);
  EXPECT_TRUE(reader.at_end());
}

TEST(Bytes, VarintsHaveTheirShortestForm) {
  const struct {
    uint64_t value;
    std::string bytes;
  } cases[] = {{0, std::string(1, '\0')},
               {127, "\x7F"},
               {128, "\x80\x01"},
               {300, "\xAC\x02"},
               {uint64_t{1} << 63, "\x80\x80\x80\x80\x80\x80\x80\x80\x80\x01"},
               {UINT64_MAX, "\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\x01"}};
  for (const auto& [value, bytes] : cases) {
    std::string out;
    put_varint(out, value);
    EXPECT_EQ(out, bytes);
    // Each proper prefix, the empty one included, must fail; only the full length may succeed.
    for (size_t length = 0; length <= bytes.size(); ++length) {
      // A copy of its own, so that the sanitizer sees a read past the end.
      const std::vector<char> part(bytes.begin(), bytes.begin() + static_cast<ptrdiff_t>(length));
      ByteReader reader({part.data(), part.size()});
      uint64_t read = 0;
      ASSERT_EQ(reader.read_varint(read), length == bytes.size());
      EXPECT_EQ(reader.position(), length == bytes.size() ? length : 0);
      EXPECT_EQ(read, length == bytes.size() ? value : 0);
    }
  }
}

TEST(Bytes, VarintsBeyond64BitsAreRefused) {
  uint64_t value;
  // Nine bytes carry 63 bits, so the tenth may add only bit 63; a 2 there would be bit 64.
  EXPECT_FALSE(ByteReader("\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\x02").read_varint(value));
  EXPECT_FALSE(ByteReader("\x80\x80\x80\x80\x80\x80\x80\x80\x80\x80\x01").read_varint(value));
}

TEST(Bytes, ZigzagKeepsSmallMagnitudesSmall) {
  EXPECT_EQ(zigzag_encode(0), 0u);
  EXPECT_EQ(zigzag_encode(-1), 1u);
  EXPECT_EQ(zigzag_encode(1), 2u);
  // INT64_MIN is the far end of the range: it encodes to UINT64_MAX and must come back without
  // overflow.
  for (const int64_t value : {INT64_MIN, int64_t{-77}, int64_t{0}, INT64_MAX})
    EXPECT_EQ(zigzag_decode(zigzag_encode(value)), value);
}

TEST(Bytes, ReaderRefusesHostileLengthsAndStaysWhereItWas) {
  ByteReader reader("abc");
  std::string_view bytes;
  uint32_t number;
  // The length is compared with what remains before the cursor moves, so a huge one can't wrap the
  // pointer.
  EXPECT_FALSE(reader.read_bytes(UINT64_MAX, bytes));
  EXPECT_FALSE(reader.read_bytes(4, bytes));
  EXPECT_FALSE(reader.read_be32(number));
  EXPECT_TRUE(reader.read_bytes(2, bytes));
  EXPECT_EQ(bytes, "ab");
  EXPECT_EQ(reader.rest(), "c");
}

}  // namespace
}  // namespace korvel::base
