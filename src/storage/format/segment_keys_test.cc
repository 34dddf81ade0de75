/*
 * Pins the byte layout and sort order of the segment keys, and checks that KorvaPartitioner cuts
 * those same keys behind namespace and cluster key. Expected bytes are spelled out as literals,
 * not computed, so a change of layout can't slip through by changing both sides. Literals with
 * zero bytes carry the s suffix, since without it a string would end at its first zero. The tests
 * share no state and may run in any order.
 */
#include "storage/format/segment_keys.h"

#include <algorithm>
#include <limits>
#include <vector>

#include <gtest/gtest.h>

#include "storage/format/segment_partitions.h"

namespace korvel::storage {
namespace {

using std::string_literals::operator""s;

constexpr uint64_t U64_MAX = std::numeric_limits<uint64_t>::max();
constexpr uint32_t U32_MAX = std::numeric_limits<uint32_t>::max();

TEST(Ordval, EscapesAndSorts) {
  EXPECT_EQ(keys::encode_ordval(""), "\0\0"s);
  // The literal is in two pieces because a hex escape takes all hex digits behind it: "\xFFb"
  // would be read as a single escape.
  EXPECT_EQ(keys::encode_ordval("a\0b"s),
            "a\0\xFF"
            "b\0\0"s);

  // Listed in byte order, with texts that begin one another side by side. "a" becomes a 00 00,
  // "a\0" becomes a 00 FF 00 00 and "ab" becomes a b 00 00, so the third byte, then the second,
  // keeps the order of the texts.
  std::vector<std::string> texts = {"", "\0"s, "\0\0"s, "\0\x01"s, "a", "a\0"s, "a\0b"s, "ab", "b"};
  ASSERT_TRUE(std::ranges::is_sorted(texts));
  for (size_t i = 0; i < texts.size(); ++i) {
    const std::string encoded = keys::encode_ordval(texts[i]);
    // In a key more bytes follow the namespace, so decoding must stop at the two zero bytes and
    // leave "rest" out of key_bytes.
    const auto decoded = keys::decode_ordval(encoded + "rest");
    ASSERT_TRUE(decoded);
    EXPECT_EQ(decoded->text, texts[i]);
    EXPECT_EQ(decoded->key_bytes, encoded.size());
    EXPECT_TRUE(i == 0 || keys::encode_ordval(texts[i - 1]) < encoded);
  }
}

TEST(Ordval, RefusesMalformedKeys) {
  // A zero byte must be followed by 0xFF or a second zero; the end of the key or 0x07 there gives
  // the same error. The last case is well terminated, but 0xC3 opens a two-byte UTF-8 sequence
  // that 0x28 can't continue.
  const std::pair<std::string, std::string> cases[] = {
      {"", "unterminated ordval"},
      {"ab", "unterminated ordval"},
      {"a\0"s, "truncated ordval escape"},
      {"a\0\x07"s, "truncated ordval escape"},
      {"\xC3\x28\0\0"s, "namespace is not valid UTF-8"},
  };
  for (const auto& [key, what] : cases) {
    const auto decoded = keys::decode_ordval(key);
    ASSERT_FALSE(decoded);
    EXPECT_EQ(decoded.error().message(), "malformed key: " + what);
  }
}

TEST(SegmentKeys, PrefixEndSeparatesSegments) {
  const auto next = [](SegmentRef ref) { return keys::segment_prefix_end(ref); };
  // The end is the next slot's prefix, with a carry from 255 to 256. A slot of eight 0xFF bytes
  // can't be raised, so they drop off and cluster key 5 becomes 6; when that is all 0xFF too, the
  // last zero byte of the namespace becomes 0x01.
  EXPECT_EQ(next({"n", 5, 41}), keys::segment_prefix({"n", 5, 42}));
  EXPECT_EQ(next({"n", 5, 255}), keys::segment_prefix({"n", 5, 256}));
  EXPECT_EQ(next({"n", 5, U64_MAX}), "n\0\0\0\0\0\0\0\0\0\x06"s);
  EXPECT_EQ(next({"n", U64_MAX, U64_MAX}), "n\0\x01"s);

  for (const SegmentRef& ref :
       {SegmentRef{"n", 5, 41}, SegmentRef{"n", 5, U64_MAX}, SegmentRef{"n", U64_MAX, U64_MAX}}) {
    EXPECT_LT(keys::segment_prefix(ref) + "\xFF\xFF\xFF\xFF", next(ref));
  }
  EXPECT_LE(next({"n", 5, U64_MAX}), keys::segment_prefix({"n", 6, 0}));
  // The nearest namespace above "n" is "n\0", encoded as n 00 FF 00 00. It still lies above n 00
  // 01, so a range that ends there takes in no key of another namespace.
  EXPECT_LE(next({"n", U64_MAX, U64_MAX}), keys::segment_prefix({"n\0"s, 0, 0}));
}

TEST(SegmentKeys, HaveTheirExactBytes) {
  const SegmentRef ref{"n", 1, 2};
  // The namespace takes three bytes with its two closing zeros, cluster key and slot eight each:
  // 19 bytes.
  const std::string prefix = "n\0\0\0\0\0\0\0\0\0\x01\0\0\0\0\0\0\0\x02"s;
  const base::ContentDigest digest{.bytes = {0xAB}};
  const std::string generation = prefix + "\xFF\x02" + std::string(digest.view());

  // Each key with what it holds behind the prefix. 258 is 0x0102, so swapped bytes would show.
  const std::pair<std::string, std::string> cases[] = {
      {keys::segment_prefix(ref), ""},
      {keys::head_key(ref), "\0"s},
      {keys::id_key(ref, 258), "\x01\0\0\x01\x02"s},
      {keys::document_key(ref, 258), "\0\0\x01\x02"s},
      {keys::dictionary_key(ref, "ab"), "\0ab"s},
      {keys::frame_key(ref, 3, 127), "\x01\0\0\0\x03\0\0\0\x7F"s},
      {keys::position_lane_key(ref, 3, 127), "\0\0\0\x03\0\0\0\x7F"s},
      {keys::structure_key(ref, 7), "\0\0\0\x07\0\0"s},
      {keys::field_bitmap_key(ref, "lang", "de"), "lang\0de"s},
      {keys::min_regions_key(ref), "\x01"},
      {keys::doc_metas_key(ref), "\x02"},
      {keys::bound_blocks_key(ref, 1), "\x03\0\0\0\x01"s},
      {keys::presence_filter_key(ref), "\x04"},
      {keys::pk_filter_key(ref), "\x05"},
      {keys::pk_bucket_key(ref, 1), "\x06\0\0\0\x01"s},
      {keys::text_index_key(ref), "\x07"},
  };
  for (const auto& [key, suffix] : cases) EXPECT_EQ(key, prefix + suffix);

  EXPECT_EQ(keys::generation_prefix(ref, digest), generation);
  EXPECT_EQ(keys::generation_head_key(ref, digest), generation + "\0"s);
  EXPECT_EQ(keys::generation_id_key(ref, digest, 1), generation + "\x01\0\0\0\x01"s);
  // Split for the same reason as above: "\x01ab" would be one escape.
  EXPECT_EQ(keys::generation_term_key(ref, digest, "ab"), generation + "\x01" + "ab");
  EXPECT_EQ(keys::generation_directory_key(ref, digest), generation + "\x02");
  // The end is excluded and equals the directory key, so the range stops just short of the
  // directory.
  EXPECT_EQ(keys::generation_id_range(ref, digest).end, generation + "\x02");
}

TEST(SegmentKeys, TermFramesRangeHoldsThatTermOnly) {
  const SegmentRef ref{"n", 1, 2};
  // 255 makes the end carry into the next byte of the term id. Behind U32_MAX there is no next id,
  // so the end has to lie beyond all frames.
  for (const uint32_t term : {0U, 255U, U32_MAX}) {
    const keys::Range range = keys::term_frames_range(ref, term);
    const auto holds = [&](const std::string& key) {
      return range.start <= key && key < range.end;
    };
    EXPECT_TRUE(holds(keys::frame_key(ref, term, 0)));
    EXPECT_TRUE(holds(keys::frame_key(ref, term, U32_MAX)));
    // The dictionary's tag 0x00 sorts below the frames' 0x01, however high the term's own bytes
    // are.
    EXPECT_FALSE(holds(keys::dictionary_key(ref, "\xFF")));
    // The first and last ids have no neighbour on one side; the check is skipped there, as the
    // subtraction or addition would wrap around.
    EXPECT_TRUE(term == 0 || !holds(keys::frame_key(ref, term - 1, U32_MAX)));
    EXPECT_TRUE(term == U32_MAX || !holds(keys::frame_key(ref, term + 1, 0)));
  }
}

TEST(KorvaPartitioner, CutsKeysByNamespaceAndClusterKey) {
  const KorvaPartitioner partitioner;
  const SegmentRef escaped{"a\0b"s, 7, 9};
  struct Case {
    std::string key;
    size_t prefix_len;
    std::optional<std::string> name;
  };
  // The length is the encoded namespace plus eight bytes: 4 + 2 + 8 = 14 for "docs", and 10 for
  // the empty one. Keys that are cut short or malformed still get a length, their own size, but no
  // name.
  const Case cases[] = {
      {keys::frame_key(SegmentRef{"docs", 31, 9}, 0, 0), 14, "docs-000000000000001f"},
      {keys::head_key(SegmentRef{"a b", 31, 9}), 13, "=612062-000000000000001f"},
      {keys::head_key(SegmentRef{"", 1, 9}), 10, "=-0000000000000001"},
      {keys::head_key(escaped), 14, "=610062-0000000000000007"},
      {keys::segment_prefix(escaped).substr(0, 10), 10, std::nullopt},
      {"a\0\x07\0\0\0\0\0\0\0\0\x01"s, 12, std::nullopt},
      {"docs", 4, std::nullopt},
      {"", 0, std::nullopt},
      {"\0"s, 1, std::nullopt},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(partitioner.prefix_len(c.key), c.prefix_len);
    EXPECT_EQ(partitioner.partition_name(c.key), c.name);
  }
}

}  // namespace
}  // namespace korvel::storage
