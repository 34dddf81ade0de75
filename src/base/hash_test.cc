/*
 * Holds the hash functions to fixed digests, then checks that feeding them in pieces gives the
 * same results as one call. The long inputs come from counting_bytes(), so they need no data file.
 * The streaming test carries one Blake3 and one Sha256 through all step sizes, so each round also
 * depends on what the round before left in them. The last test covers ContentDigest itself: its
 * order, its conversion from bytes and its debug text.
 */
#include "base/hash.h"

#include <gtest/gtest.h>

#include "base/hex.h"

namespace korvel::base {
namespace {

// The byte pattern of BLAKE3's published test vectors.
std::string counting_bytes(size_t length) {
  std::string bytes(length, '\0');
  // The pattern repeats after 251 bytes, a prime, so blocks of a power-of-two size do not all hold
  // the same bytes.
  for (size_t i = 0; i < length; ++i) bytes[i] = static_cast<char>(i % 251);
  return bytes;
}

TEST(Hash, KnownDigests) {
  EXPECT_EQ(blake3("").to_hex(),
            "af1349b9f5f9a1a6a0404dea36dcc9499bcb25c9adc112b7cc9a93cae41f3262");
  EXPECT_EQ(blake3(counting_bytes(1)).to_hex(),
            "2d3adedff11b61f14c886e35afa036736dcd87a74d27b5c1510225d0f592e213");
  EXPECT_EQ(hex_string(sha256("abc")),
            "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  EXPECT_EQ(hex_string(hmac_sha256("key", "The quick brown fox jumps over the lazy dog")),
            "f7bc83f430538424b13298e6aa6fb143ef4d59a14946175997479dbc2d1a3cd8");
  EXPECT_EQ(hex_string(hmac_sha256({}, {})),
            "b613679a0814d9ec772f95d778c35fc5ff1697c493715653c6c712144292c5ad");
  EXPECT_EQ(crc32("123456789"), 0xCBF43926u);
  EXPECT_EQ(xxh3_64(""), 0x2D06800538D394C2u);
  EXPECT_EQ(fnv1a_64("a"), 0xAF63DC4C8601EC8Cu);
}

TEST(Hash, UpdatesOfAnySizeGiveTheDigestOfTheWhole) {
  const std::string bytes = counting_bytes(200'000);
  const ContentDigest expected = blake3(bytes);
  const std::string expected_sha256 = sha256(bytes);
  Blake3 hasher;
  Sha256 sha;
  for (const size_t step : {1, 7, 1000, 16'383, 16'384, 16'385, 40'000, 200'000}) {
    // substr() cuts the last piece short: with step 7 it has 3 bytes.
    for (size_t at = 0; at < bytes.size(); at += step) {
      hasher.update(std::string_view(bytes).substr(at, step));
      sha.update(std::string_view(bytes).substr(at, step));
    }
    // Only the Blake3 hasher is reset. The Sha256 goes straight into the next round, so its
    // finish() has to leave it as new.
    EXPECT_EQ(hasher.finish(), expected) << step;
    EXPECT_EQ(sha.finish(), expected_sha256) << step;
    hasher.reset();
  }

  // Blake3's finish() keeps the state: "b" added after it continues "a", which is why the loop
  // above needs reset().
  hasher.update("a");
  EXPECT_EQ(hasher.finish(), blake3("a"));
  hasher.update("b");
  EXPECT_EQ(hasher.finish(), blake3("ab"));
}

TEST(Hash, Crc32GoesOnFromAnEarlierResult) {
  // The empty middle call must hand the earlier result on unchanged.
  EXPECT_EQ(crc32("6789", crc32({}, crc32("12345"))), crc32("123456789"));
}

TEST(ContentDigest, TextsOrderLikeTheBytes) {
  const ContentDigest a = blake3("a");
  const ContentDigest b = blake3("b");
  EXPECT_EQ(ContentDigest::from_bytes(a.view()), a);
  // Holds because hex has a fixed width per byte and '0' to '9' sort before 'a' to 'f'.
  EXPECT_EQ(a < b, a.to_hex() < b.to_hex());
  EXPECT_EQ(ContentDigest::from_bytes("short"), std::nullopt);

  ContentDigest small;
  small.bytes[31] = 255;
  EXPECT_EQ(small.debug_text(),
            "ContentDigest([0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, "
            "0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 255])");
}

}  // namespace
}  // namespace korvel::base
