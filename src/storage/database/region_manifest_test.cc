/*
 * Checks that region manifests and single segment records survive being stored, and that bad bytes
 * are refused with a given message. The layout of sample_manifest() is known byte by byte, so the
 * tests can change a field at a fixed offset. Damage within the payload goes through seal(), which
 * gives it a fitting length and digest; otherwise the envelope's checks would answer before the
 * parser. Other tests hold validate(), encode_checked() and decode_v2() against each other.
 */
#include "storage/database/region_manifest.h"

#include <functional>
#include <random>

#include <gtest/gtest.h>

#include "base/hash.h"

namespace korvel::storage {
namespace {

using region_manifest::decode_v2;
using region_manifest::encode;
using region_manifest::validate;
using std::string_literals::operator""s;

base::ContentDigest digest_of(std::string_view text) { return base::blake3(text); }

// The digests hash the namespace and slot, so the two slots of a sample differ in their base
// digest; validate() would refuse equal ones. Slot 1 of docs hashes "docs1", and "docs10" for its
// first lane.
SegmentRecord sample_record(const std::string& namespace_name, uint64_t slot) {
  const std::string name = namespace_name + std::to_string(slot);
  SegmentRecord record{.segment = {namespace_name, 31, slot},
                       .base_digest = digest_of(name),
                       .format_version = 2,
                       .analyzer_version = 4,
                       .doc_count = 1000 + slot};
  for (size_t lane = 0; lane < BASE_LANES; ++lane) {
    record.lane_roots[lane] = digest_of(name + std::to_string(lane));
  }
  return record;
}

ChannelRef channel(ChannelKind kind, std::string_view name) {
  return {.digest = digest_of(name), .count = 7, .bytes = 900, .kind = kind};
}

// One segment lacks both channels and the other has both. Offsets in the tests below count on
// "docs" coming first, with its four letters.
RegionManifest sample_manifest() {
  SegmentRecord with_channels = sample_record("docs", 2);
  with_channels.impact = channel(ChannelKind::Impact, "i");
  with_channels.vector = channel(ChannelKind::Vector, "v");
  return {.namespaces = {{.name = "docs",
                          .next_position = 12,
                          .segments = {sample_record("docs", 1), with_channels}},
                         {.name = "empty", .next_position = 1}},
          .checkpoint_generation = 5,
          .applied_index = 9,
          .dedup_root = digest_of("root")};
}

// The payload in an envelope that fits it.
std::string seal(std::string_view payload) {
  // Magic 4, version 4, length 8 and digest 32 make the header of 48 bytes that the tests cut off
  // to get at a payload.
  std::string out = "QXM2";
  base::put_be32(out, 1);
  base::put_be64(out, payload.size());
  return out.append(base::blake3(payload).view()).append(payload);
}

TEST(RegionManifest, RoundTripsInFixedSizes) {
  RegionManifest manifest = sample_manifest();
  const std::string bytes = encode(manifest);
  EXPECT_EQ(decode_v2(bytes), manifest);
  EXPECT_EQ(seal(std::string_view(bytes).substr(48)), bytes);

  // encode() sorts by name, so the swapped manifest must give the same bytes.
  std::swap(manifest.namespaces[0], manifest.namespaces[1]);
  EXPECT_EQ(encode(manifest), bytes);

  // The envelope's 48 bytes, two counters of 8, a namespace count of 4 and the root of 32: 48 + 16
  // + 4 + 32 = 100.
  EXPECT_EQ(encode({}).size(), 100U);
  EXPECT_EQ(decode_v2(encode({})), RegionManifest{});
  std::string record;
  region_manifest::encode_segment_record(record, sample_record("docs", 1));
  // The 4 is the length of "docs". The 262 are its length field 4, two integers 16, base digest
  // 32, versions and document count 16, lane roots 192, and a presence byte for each of the two
  // absent channels.
  EXPECT_EQ(record.size(), 262U + 4);
}

TEST(RegionManifest, NamesWhatIsWrongWithStoredBytes) {
  const std::string good = encode(sample_manifest());
  const std::string payload = good.substr(48);
  const auto changed = [](std::string bytes, size_t at, std::string_view with) {
    return bytes.replace(at, with.size(), with);
  };
  // Comes to 304 in the payload: counters 16, namespace count 4, name length 4, name 4,
  // next_position 8, segment count 4, then the first record up to the end of its lane roots. The
  // offsets 16, 24 and 36 below are partial sums of the same layout.
  const size_t first_presence = 16 + 4 + 4 + 4 + 8 + 4 + 4 + 4 + 16 + 32 + 16 + 192;

  // Literals with a zero byte need the s suffix, since a plain one would end at the first zero.
  // Changes to `good` keep the old digest and so test the envelope; those within seal() reach the
  // parser. A namespace count of 65537 breaks the limit, while 65536 is within it and fails
  // because too few bytes are left for so many.
  const std::pair<std::string, std::string> cases[] = {
      {good.substr(0, 47), "v2 region manifest: envelope shorter than its fixed header"},
      {changed(good, 0, "QXM1"), "v2 region manifest: wrong magic"},
      {changed(good, 4, "\0\0\0\x02"s), "segment format version 2, expected 1"},
      {changed(good, 8, "\xFF"), "region_manifest/v2: payload bytes is " +
                                     std::to_string(0xFF00000000000000 + payload.size()) +
                                     ", exceeding the decode limit 67108864"},
      {good + "x",
       "v2 region manifest: envelope length disagrees with the declared payload length"},
      {changed(good, 60, "x"), "v2 region manifest: payload digest mismatch"},
      {seal(payload + "x"), "v2 region manifest: trailing bytes after the manifest payload"},
      {seal(payload.substr(0, payload.size() - 1)), "region manifest truncated"},
      {seal(changed(payload, 16, "\0\x01\0\x01"s)),
       "region_manifest/v2: namespaces is 65537, exceeding the decode limit 65536"},
      {seal(changed(payload, 16, "\0\x01\0\0"s)), "region manifest truncated"},
      {seal(changed(payload, 24, "\xFF")), "manifest utf8: invalid byte sequence at offset 0"},
      {seal(changed(payload, 36, "\0\0\0\x09"s)), "region manifest truncated"},
      {seal(changed(payload, first_presence, "\x02")),
       "v2 region manifest: unknown channel-ref presence tag"},
      {seal(changed(payload, first_presence, "\x01\x02")),
       "v2 region manifest: unknown channel kind tag"},
  };
  for (const auto& [bytes, message] : cases) {
    const auto decoded = decode_v2(bytes);
    ASSERT_FALSE(decoded) << message;
    const bool corrupt = decoded.error().as<StorageError::Corrupt>() != nullptr;
    EXPECT_EQ(decoded.error().message(), (corrupt ? "corrupt region manifest: " : "") + message);
  }
}

TEST(RegionManifest, ValidatesSegmentsWithinTheirNamespace) {
  using Change = std::function<void(RegionManifest&)>;
  const auto docs = [](RegionManifest& m) -> std::vector<SegmentRecord>& {
    return m.namespaces[0].segments;
  };
  // An empty message means that the manifest stays valid. Duplicates are judged by scope: a
  // channel digest may recur in another segment but not within one, and slots and base digests may
  // recur in another namespace.
  const std::pair<std::string, Change> cases[] = {
      {"", [](auto&) {}},
      {"namespaces are not strictly ascending by name",
       [](auto& m) { m.namespaces[1].name = "docs"; }},
      {"", [](auto& m) { m.namespaces[1].name = "docsx"; }},
      {"namespace next_position must be at least 1",
       [](auto& m) { m.namespaces[1].next_position = 0; }},
      {"duplicate physical segment slot",
       [&](auto& m) { docs(m)[1].segment = docs(m)[0].segment; }},
      {"duplicate base digest", [&](auto& m) { docs(m)[1].base_digest = docs(m)[0].base_digest; }},
      {"duplicate channel generation digest",
       [&](auto& m) { docs(m)[1].vector->digest = docs(m)[1].impact->digest; }},
      {"", [&](auto& m) { docs(m)[0].impact = docs(m)[1].impact; }},
      {"impact slot holds a non-impact channel ref",
       [&](auto& m) { docs(m)[1].impact->kind = ChannelKind::Vector; }},
      {"vector slot holds a non-vector channel ref",
       [&](auto& m) { docs(m)[1].vector->kind = ChannelKind::Impact; }},
      // A branch lists its source's segments beside the source.
      {"", [&](auto& m) { m.namespaces[1].segments = docs(m); }},
  };
  for (const auto& [message, change] : cases) {
    RegionManifest manifest = sample_manifest();
    change(manifest);
    const Status status = validate(manifest);
    EXPECT_EQ(status ? "" : status.error().message(),
              message.empty() ? "" : "corrupt region manifest: v2 region manifest: " + message);
    EXPECT_EQ(decode_v2(encode(manifest)).has_value(), message.empty());
  }

  // This cannot go through the table: encode() would sort "doc" before "docs", and decoding would
  // then succeed.
  RegionManifest unsorted = sample_manifest();
  unsorted.namespaces[1].name = "doc";
  EXPECT_FALSE(validate(unsorted));

  RegionManifest newer = sample_manifest();
  docs(newer)[0].format_version = 3;
  EXPECT_EQ(validate(newer).error().message(), "segment format version 3, expected 2");
}

// What is not decoded before it is stored must be refused for the same reasons.
TEST(RegionManifest, StoresWhatItCanReadBack) {
  using Change = std::function<void(RegionManifest&, DecodeLimits&)>;
  // The first change leaves all as it is. 49 is the header's 48 bytes and one more, so that limit
  // is one byte below the payload's size. The later limits allow one namespace or segment where
  // there are two, and three bytes for the four of "docs".
  const Change changes[] = {
      [](auto&, auto&) {},
      [](auto& m, auto&) { m.namespaces[0].name = "d\xFF"; },
      [](auto& m, auto&) { m.namespaces[0].segments[1].segment.namespace_name = "\xFF"; },
      [](auto& m, auto& limits) { limits.max_manifest_bytes = encode(m).size() - 49; },
      [](auto&, auto& limits) { limits.max_namespaces = 1; },
      [](auto&, auto& limits) { limits.max_segments_per_namespace = 1; },
      [](auto&, auto& limits) { limits.max_string_bytes = 3; },
  };
  int refused = 0;
  for (const Change& change : changes) {
    RegionManifest manifest = sample_manifest();
    DecodeLimits limits;
    change(manifest, limits);
    const std::string value = encode(manifest);
    const auto decoded = decode_v2(value, limits);
    const auto stored = region_manifest::encode_checked(manifest, limits);
    ASSERT_EQ(stored.has_value(), decoded.has_value());
    if (stored) {
      EXPECT_EQ(*stored, value);
    } else {
      EXPECT_EQ(stored.error().message(), decoded.error().message());
      ++refused;
    }
  }
  // Without this count the loop would also pass if both sides accepted everything.
  EXPECT_EQ(refused, 6);
}

TEST(RegionManifest, StandaloneRecordsStandAlone) {
  SegmentRecord record = sample_record("docs", 1);
  // validate() refuses version 3 in a manifest, but a standalone record must carry it through
  // unchanged.
  record.format_version = 3;
  const std::string bytes = region_manifest::encode_standalone_record(record);
  EXPECT_EQ(region_manifest::decode_standalone_record(bytes), record);

  const auto error_of = [](const std::string& altered) {
    return region_manifest::decode_standalone_record(altered).error().message();
  };
  const std::string head = "corrupt region manifest: v2 region manifest: ";
  EXPECT_EQ(error_of(bytes + "x"), head + "trailing bytes after a standalone segment record");
  EXPECT_EQ(error_of("\0\0\0\x02"s + bytes.substr(4)),
            head + "standalone segment record has unknown version 2");
  for (size_t length = 0; length < bytes.size(); ++length) {
    EXPECT_EQ(error_of(bytes.substr(0, length)),
              "corrupt region manifest: region manifest truncated");
  }
}

TEST(RegionManifest, ReadsTheOlderForm) {
  // The segment's name "ab" differs from its namespace's "a", which shows that a ref keeps the
  // name stored with it.
  std::string bytes;
  base::put_be64(bytes, 77);
  base::put_be32(bytes, 1);
  base::put_be32(bytes, 1);
  bytes += "a";
  base::put_be64(bytes, 3);
  base::put_be32(bytes, 1);
  base::put_be32(bytes, 2);
  bytes += "ab";
  base::put_be64(bytes, 5);
  base::put_be64(bytes, 6);

  const auto manifest = region_manifest::decode_v1(bytes);
  ASSERT_TRUE(manifest);
  EXPECT_EQ(manifest->leading_word, 77U);
  ASSERT_EQ(manifest->namespaces.size(), 1U);
  EXPECT_EQ(manifest->namespaces[0].segments, (std::vector<SegmentRef>{{"ab", 5, 6}}));

  EXPECT_EQ(region_manifest::decode_v1(bytes + "x").error().message(),
            "corrupt region manifest: v1 region manifest: trailing bytes after the manifest");
  for (size_t length = 0; length < bytes.size(); ++length) {
    EXPECT_FALSE(region_manifest::decode_v1(bytes.substr(0, length)));
  }
}

TEST(RegionManifest, SurvivesDamage) {
  const std::string payload = encode(sample_manifest()).substr(48);
  std::mt19937 random(1);
  for (int round = 0; round < 5000; ++round) {
    std::string damaged = payload;
    // One to four flips, as round % 4 is 0 to 3 and the bound is included. Two can hit the same
    // bit and cancel out, so a valid payload is possible.
    for (int flips = 0; flips <= round % 4; ++flips) {
      damaged[random() % damaged.size()] ^= static_cast<char>(1 << (random() % 8));
    }
    // What decodes in spite of it must be a manifest like any other.
    const auto decoded = decode_v2(seal(damaged));
    // An accepted payload must encode to the very same bytes. One with its names out of order, for
    // example, would come back sorted and fail here.
    EXPECT_TRUE(!decoded || encode(*decoded) == seal(damaged));
    (void)region_manifest::decode_v1(damaged);
  }
}

}  // namespace
}  // namespace korvel::storage
