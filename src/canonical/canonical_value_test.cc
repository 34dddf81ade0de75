/*
 * Pins the canonical encoding through encode, decode and digest. The expected bytes stand here as
 * hex literals, so a changed tag, width or byte order fails even while encoder and decoder still
 * agree with each other. Other tests cover the order of map keys, the messages for refused input,
 * the depth limit, random damage and the layout of what is hashed.
 */
#include "canonical/canonical_value.h"

#include <random>

#include <gtest/gtest.h>

#include "base/hash.h"
#include "base/hex.h"

namespace korvel::canonical {
namespace {

using Array = CanonicalValue::Array;
using Map = CanonicalValue::Map;

// The result is taken without a check, so the text must be well-formed hex.
std::string unhex(std::string_view text) { return *base::parse_hex(text); }

// `levels` counts the innermost array too: 1 gives that array alone, 128 puts it at depth 127.
CanonicalValue nested_arrays(int levels, Array innermost = {}) {
  CanonicalValue value{std::move(innermost)};
  for (int i = 1; i < levels; ++i) {
    Array outer;
    outer.push_back(std::move(value));
    value = {std::move(outer)};
  }
  return value;
}

// Holds each of the eight kinds at least once, so damage to its bytes can reach every branch of
// the decoder. The raw bytes are given with their length because a zero byte would end a plain
// literal.
CanonicalValue sample() {
  return {Map{
      {"list", {Array{{true}, {uint64_t{7}}, {int64_t{-7}}, {WordWithByte{1, 7}}}}},
      {"raw", {Bytes{std::string("\x00\xff", 2)}}},
      {"text", {"héllo"}},
      {"void", {Map{}}},
  }};
}

TEST(CanonicalValueTest, EncodesEachKindToItsBytesAndBack) {
  const std::pair<CanonicalValue, std::string_view> cases[] = {
      {{true}, "0101"},
      {{false}, "0100"},
      {{uint64_t{1}}, "020000000000000001"},
      {{int64_t{-1}}, "03ffffffffffffffff"},
      {{Bytes{}}, "0400000000"},
      {{"abc"}, "0500000003616263"},
      {{WordWithByte{1, 7}}, "06000000000000000107"},
      {{Array{}}, "0700000000"},
      {{Array{{false}, {"b"}}},
       "070000000201000500000001"
       "62"},
      {{Map{}}, "0800000000"},
      {{Map{{"a", {true}}}},
       "0800000001"
       "0500000001"
       "61"
       "0101"},
  };
  // Both directions are held against the literal, not against each other.
  for (const auto& [value, bytes] : cases) {
    EXPECT_EQ(base::hex_string(encode(value).value()), bytes);
    EXPECT_EQ(decode(unhex(bytes)).value(), value) << bytes;
  }
}

TEST(CanonicalValueTest, MapsAreOrderedByTheBytesOfTheirKeys) {
  // The empty braces stand for false, the variant's first alternative. "B" (0x42) comes before "a"
  // (0x61), "a" before the longer "ab", and "é" (0xC3 0xA9) last; with signed bytes it would come
  // first.
  const CanonicalValue shuffled{Map{{"b", {}}, {"é", {}}, {"ab", {}}, {"B", {}}, {"a", {}}}};
  const CanonicalValue ordered{Map{{"B", {}}, {"a", {}}, {"ab", {}}, {"b", {}}, {"é", {}}}};
  EXPECT_EQ(encode(shuffled).value(), encode(ordered).value());
  EXPECT_EQ(decode(encode(shuffled).value()).value(), ordered);

  // The equal keys are apart and hold different values, so the encoder finds them only after
  // sorting.
  const CanonicalValue twice{Map{{"a", {true}}, {"b", {}}, {"a", {false}}}};
  EXPECT_EQ(encode(twice).error().message(), "duplicate map key a");
}

TEST(CanonicalValueTest, RefusesDamagedBytes) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", "truncated input"},
      {"020000", "truncated input"},
      {"05ffffffff61", "truncated input"},
      {"07ffffffff", "truncated input"},
      {"0102", "invalid bool payload 0x02"},
      {"09", "unknown tag 0x09"},
      {"00", "unknown tag 0x00"},
      {"0500000001ff", "string payload is not valid UTF-8"},
      {"0800000001"
       "0500000001ff"
       "0101",
       "string payload is not valid UTF-8"},
      {"0800000001"
       "040000000161"
       "0101",
       "map key has non-string tag 0x04"},
      {"0800000002"
       "050000000162"
       "0101"
       "050000000161"
       "0101",
       "map keys not in strictly increasing UTF-8 byte order"},
      {"0800000002"
       "050000000161"
       "0101"
       "050000000161"
       "0101",
       "duplicate map key a"},
      {"0101"
       "0000",
       "2 trailing byte(s) after value"},
  };
  for (const auto& [bytes, message] : cases) {
    const auto decoded = decode(unhex(bytes));
    ASSERT_FALSE(decoded) << bytes;
    EXPECT_EQ(decoded.error().message(), message) << bytes;
  }
}

TEST(CanonicalValueTest, DepthIsBoundedInBothDirections) {
  const std::string deepest = encode(nested_arrays(128)).value();
  EXPECT_EQ(decode(deepest).value(), nested_arrays(128));

  EXPECT_EQ(encode(nested_arrays(129)).error().message(), "nesting exceeds MAX_DEPTH (128)");
  // The innermost array is at depth 127, so the bool inside it is at 128: plain values count as a
  // level as well.
  EXPECT_FALSE(encode(nested_arrays(128, {{true}})));

  // One more array around the deepest legal value.
  EXPECT_EQ(decode(unhex("0700000001") + deepest).error().message(),
            "nesting exceeds MAX_DEPTH (128)");
}

TEST(CanonicalValueTest, DecoderSurvivesDamage) {
  const std::string good = encode(sample()).value();
  // Lengths and counts stand in front of what they count, so no proper prefix of the bytes is a
  // whole value.
  for (size_t length = 0; length < good.size(); ++length) {
    EXPECT_FALSE(decode(std::string_view(good).substr(0, length))) << length;
  }
  // The fixed seed gives the same damage on every run.
  std::mt19937 random(1);
  for (int round = 0; round < 5000; ++round) {
    std::string damaged = good;
    // One to three flips a round. Two may hit the same bit and cancel out, which the check below
    // allows.
    for (int flips = 1 + round % 3; flips > 0; --flips) {
      damaged[random() % damaged.size()] ^= static_cast<char>(1 << random() % 8);
    }
    // What still decodes is in canonical form: it has no second spelling.
    if (const auto decoded = decode(damaged)) {
      EXPECT_EQ(encode(*decoded).value(), damaged) << "round " << round;
    }
  }
}

TEST(CanonicalValueTest, DigestCoversDomainVersionAndEncoding) {
  // The header is spelled out byte by byte: prefix, length 3, "dom", version 2. Hashing it in one
  // piece must give what digest gets by feeding its hasher in parts.
  const std::string preimage = unhex(
                                   "5243414e01"
                                   "00000003") +
                               "dom" + unhex("00000002") + encode(sample()).value();
  EXPECT_EQ(digest("dom", 2, sample()).value(), base::blake3(preimage));
  EXPECT_FALSE(digest("dom", 2, nested_arrays(129)));
}

}  // namespace
}  // namespace korvel::canonical
