/*
 * Pins the stored form of a part manifest byte for byte and checks which message decode() gives
 * for each kind of bad value. Both tests start from sample(), whose layout also fixes the offsets
 * patched in the second one. A change to the sample or the format therefore has to be followed in
 * the hex text and in those offsets.
 */
#include "storage/format/part_manifest.h"

#include <gtest/gtest.h>

#include "base/hex.h"
#include "storage/testing/damaged_values.h"

namespace korvel::storage {
namespace {

peladb::PartManifest sample() {
  peladb::PartManifest manifest{
      .column_family = "d_doc", .partition = "", .tier = "cas", .tables = {}};
  // One optional is absent and the other present, so both forms are encoded. The numbers differ
  // from each other, so swapping two fields would change the bytes, and the largest key is
  // deliberately not UTF-8.
  manifest.tables.push_back({.smallest = "a",
                             .largest = "\xFF",
                             .tier = std::nullopt,
                             .object = "o",
                             .id = 7,
                             .max_seq = 1,
                             .entries = 2,
                             .klog_bytes = 3,
                             .vlog_bytes = 4});
  manifest.tables[0].digest.fill('\x11');
  manifest.digest.fill('\x22');
  return manifest;
}

TEST(PartManifest, BytesAreFixed) {
  const std::string bytes = part_manifest::encode(sample());
  EXPECT_EQ(base::hex_string(bytes),
            "01"
            "0500000000000000645f646f63"
            "0300000000000000636173"
            "0100000000000000"
            "0700000000000000"
            "010000000000000061"
            "0100000000000000ff"
            "0100000000000000020000000000000003000000000000000400000000000000"
            "00"
            "0101000000000000006f" +
                std::string(64, '1') + std::string(64, '2'));
  EXPECT_EQ(part_manifest::decode(bytes).value(), sample());
  // The callback reports just whether a value was accepted; the reasons are checked in the next
  // test.
  decode_damaged(bytes,
                 [](std::string_view value) { return part_manifest::decode(value).has_value(); });
}

TEST(PartManifest, SaysWhatIsWrong) {
  const std::string good = part_manifest::encode(sample());
  const auto with = [](const auto& change) {
    peladb::PartManifest manifest = sample();
    change(manifest);
    return part_manifest::encode(manifest);
  };
  // Overwrites as many bytes as it is given, so the length and all later offsets stay the same.
  // The table count is at 25 (1 + 8 + 5 + 8 + 3), and the tier's flag at 91.
  const auto patched = [&](size_t at, std::string_view bytes) {
    return std::string(good).replace(at, bytes.size(), bytes);
  };
  // An empty reason means that decoding succeeds. The limits are tried on both sides: count bytes
  // 00 00 01 are 65,536 and pass, so the value cut at 33 is merely truncated, while 01 00 01 are
  // 65,537 and exceed the bound.
  const std::pair<std::string, std::string> cases[] = {
      {"\x01", "truncated"},
      {"\x02", "unknown part-manifest version"},
      {good + 'x', "trailing bytes"},
      {patched(25, {"\0\0\x01", 3}).substr(0, 33), "truncated"},
      {patched(25, {"\x01\0\x01", 3}), "table count exceeds the bound"},
      {patched(91, "\x02"), "unknown option flag"},
      {with([](auto& m) { m.tier = "\xFF"; }), "not UTF-8"},
      {with([](auto& m) { m.column_family.resize(4096); }), ""},
      {with([](auto& m) { m.column_family.resize(4097); }), "length exceeds the bound"},
      {with([](auto& m) { m.tables[0].smallest.resize(1 << 20); }), ""},
      {with([](auto& m) { m.tables[0].largest.resize((1 << 20) + 1); }),
       "length exceeds the bound"},
  };
  for (const auto& [bytes, reason] : cases) {
    const auto decoded = part_manifest::decode(bytes);
    EXPECT_EQ(decoded ? "" : decoded.error().message(),
              reason.empty() ? "" : "malformed value in part_manifest: " + reason);
  }
}

}  // namespace
}  // namespace korvel::storage
