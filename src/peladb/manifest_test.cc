/*
 * Pins the manifest's byte format, checks that what was encoded reads back and that malformed
 * input is refused, then checks how a file on disk is replaced. The helpers build a family with
 * one table, cut the optional sections out of an encoding, and put a fresh checksum behind edited
 * bytes. That last step lets a test reach the checks behind the checksum, which would otherwise
 * refuse the edited file first.
 */
#include "peladb/manifest.h"

#include <filesystem>

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "base/file.h"
#include "base/hash.h"
#include "base/hex.h"
#include "base/testing/temp_dir.h"

namespace peladb {
namespace {

using korvel::base::hex_string;
using korvel::base::TempDir;

TableMeta table(uint64_t id) {
  TableMeta meta;
  meta.smallest = "a";
  meta.largest = "b";
  meta.id = id;
  meta.level = 1;
  return meta;
}

DbManifest with_table(const TableMeta& meta) {
  DbManifest manifest;
  manifest.column_families = {{"f", "", {meta}}};
  return manifest;
}

// The bytes behind the header and the one family, without the checksum.
std::string sections(const DbManifest& manifest) {
  // Encoding a copy without the optional fields measures where the sections begin. This works
  // because they stand behind everything else, so clearing them leaves the length of the earlier
  // bytes alone. The 4 is the checksum.
  DbManifest bare = manifest;
  bare.instance_nonce.reset();
  bare.wal_layout = WalLayout::PerColumnFamily;
  for (CfManifest& family : bare.column_families) {
    for (TableMeta& meta : family.tables) {
      meta.created_at.reset();
      meta.partition.reset();
      meta.tier.reset();
      meta.object.reset();
    }
  }
  const std::string whole = manifest::encode(manifest);
  const size_t first = manifest::encode(bare).size() - 4;
  return whole.substr(first, whole.size() - 4 - first);
}

std::string with_checksum(std::string bytes) {
  // The checksum is computed before put_le32 appends it, so it covers the bytes as passed in and
  // not itself.
  korvel::base::put_le32(bytes, korvel::base::crc32(bytes));
  return bytes;
}

TEST(ManifestTest, WritesExactBytes) {
  EXPECT_EQ(hex_string(manifest::encode({})),
            "464d504b010000000100000000000000000000000000000000"
            "85bb7a73");

  DbManifest unified;
  unified.wal_layout = WalLayout::Unified;
  EXPECT_EQ(sections(unified), "PELAWAL1\x01");
  unified.instance_nonce = 0x0102030405060708;
  EXPECT_EQ(sections(unified), "PELAINS1\x08\x07\x06\x05\x04\x03\x02\x01PELAWAL1\x01");

  // Partition, tier and creation time are lists in that order, each a count and then table index
  // and value per entry. An empty list ahead of a used one still takes its zero byte: a tier alone
  // gives no partitions, one tier, table 0, length 1, 't'. Lengths are spelled out because a plain
  // literal would end at its first zero byte.
  const struct {
    void (*set)(TableMeta&);
    std::string sections;
  } cases[] = {
      {[](TableMeta&) {}, ""},
      {[](TableMeta& meta) { meta.partition = "p"; }, {"\1\0\1p", 4}},
      {[](TableMeta& meta) { meta.tier = "t"; }, {"\0\1\0\1t", 5}},
      {[](TableMeta& meta) { meta.created_at = 5; }, {"\0\0\1\0\5", 5}},
      {[](TableMeta& meta) { meta.object = "o"; }, {"\0\0\0PELAOBJ1\1\0\1o", 15}},
  };
  for (const auto& [set, expected] : cases) {
    TableMeta meta = table(7);
    set(meta);
    EXPECT_EQ(hex_string(sections(with_table(meta))), hex_string(expected));
  }
}

DbManifest sample() {
  DbManifest manifest;
  manifest.instance_nonce = 1ULL << 63;
  manifest.next_table_id = 12;
  manifest.last_seq = UINT64_MAX;
  manifest.wal_layout = WalLayout::Unified;
  // Only the middle table has the optional fields, so a wrong table index would show, and the
  // extreme numbers would expose a narrowing.
  TableMeta full = table(UINT64_MAX);
  full.level = UINT32_MAX;
  full.entries = 1ULL << 63;
  full.tombstones = 2;
  full.max_seq = 3;
  full.klog_bytes = 4;
  full.vlog_bytes = 5;
  full.smallest = std::string(200, '\0');
  full.created_at = 6;
  full.partition = "2026-12";
  full.tier = "s3";
  full.object = "ab-7";
  manifest.column_families = {{"one", "options", {table(1), full, table(2)}}, {"two", "", {}}};
  return manifest;
}

TEST(ManifestTest, ReadsBackWhatItWrote) {
  const std::string bytes = manifest::encode(sample());
  EXPECT_EQ(manifest::decode(bytes), sample());
  for (size_t i = 0; i < bytes.size(); ++i) {
    std::string damaged = bytes;
    damaged[i] = static_cast<char>(damaged[i] ^ 0x10);
    EXPECT_EQ(manifest::decode(damaged).error(),
              DbError::corruption("manifest: corrupt or invalid"));
    EXPECT_FALSE(manifest::decode(std::string_view(bytes).substr(0, i)).has_value());
    // With a good checksum a cut can fall between two sections; what is left must be sound.
    if (const auto cut = manifest::decode(with_checksum(bytes.substr(0, i)))) {
      EXPECT_EQ(manifest::decode(manifest::encode(*cut)), *cut);
    }
  }
}

// A partition's name is what the embedding program answers for a key.
TEST(ManifestTest, StaysReadableWhateverAPartitionIsCalled) {
  TableMeta meta = table(7);
  // A lone 0xE9 is not UTF-8, which decode() refuses in a partition. The name is therefore mended
  // on the way out, at the price of reading back changed.
  meta.partition = "caf\xE9";
  const auto read = manifest::decode(manifest::encode(with_table(meta)));
  ASSERT_TRUE(read);
  EXPECT_EQ(read->column_families[0].tables[0].partition, "caf\uFFFD");
}

TEST(ManifestTest, RefusesWhatBreaksTheFormat) {
  const std::string whole = manifest::encode(with_table(table(7)));
  const std::string body = whole.substr(0, whole.size() - 4);
  // If the unedited body were already bad, the cases below that expect a refusal would prove
  // nothing.
  ASSERT_TRUE(manifest::decode(with_checksum(body)).has_value());
  const std::string none(3, '\0');  // three empty sections
  const std::string nonce = none + "PELAINS1" + std::string(8, 'n');
  // The default layout is expressed by leaving its section out, so the tag followed by 0 is
  // refused. Nine 0xFF bytes and a 2, at seven bits a byte, spell a count that needs 65 bits.
  const struct {
    std::string bytes;
    bool valid;
  } cases[] = {
      {body + std::string("\1\0\1p", 4), true},
      {body + "\1\1\1p", false},                     // no such table
      {body + std::string("\1\0\1\xFF", 4), false},  // not UTF-8
      {body + std::string("\2\0\1p\0\1q", 7), true},
      {body + std::string("\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\2", 10), false},
      {body + nonce, true},
      {body + nonce + "x", false},
      {body + nonce + "PELAWAL1\1", true},
      {body + nonce + std::string("PELAWAL1\0", 9), false},
      {body + none + "x", false},
      {"\x47" + body.substr(1), false},
      {body.substr(0, 4) + "\2" + body.substr(5), false},
      {body.substr(0, 24), false},
      {body.substr(0, 24) + "\x7F", false},  // 127 families
      {"", false},
  };
  for (const auto& [bytes, valid] : cases)
    EXPECT_EQ(manifest::decode(with_checksum(bytes)).has_value(), valid) << hex_string(bytes);

  // Case 3 names table 0 twice, first 'p' and then 'q', and the later entry wins. The index is a
  // position in the list above and has to move with it.
  const auto replaced = manifest::decode(with_checksum(cases[3].bytes));
  EXPECT_EQ(replaced->column_families[0].tables[0].partition, "q");
}

TEST(ManifestTest, ReplacesTheFile) {
  const TempDir dir;
  const std::string path = dir.file("MANIFEST");
  EXPECT_EQ(manifest::read(path), DbManifest());
  ASSERT_TRUE(manifest::write({}, path).has_value());
  ASSERT_TRUE(manifest::write(sample(), path).has_value());
  EXPECT_EQ(manifest::read(path), sample());
  EXPECT_FALSE(std::filesystem::exists(path + ".tmp"));

  // A directory in place of the file is an error, unlike a missing file.
  EXPECT_TRUE(manifest::read(dir.path()).error().is(DbError::Kind::Io));
  EXPECT_TRUE(manifest::write({}, dir.file("none/MANIFEST")).error().is(DbError::Kind::Io));
  // A replacement that cannot be finished leaves the old file.
  std::filesystem::create_directory(path + ".tmp");
  // The directory occupies the temporary file's name, so the write fails before the old manifest
  // is touched.
  EXPECT_FALSE(manifest::write({}, path).has_value());
  EXPECT_EQ(manifest::read(path), sample());
}

}  // namespace
}  // namespace peladb
