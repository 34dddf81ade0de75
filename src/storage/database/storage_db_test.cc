/*
 * Checks a StorageDb against real databases in temporary directories: how its families are
 * configured when created and when reopened, what an open warns of or refuses, and what compaction
 * leaves in the tables. The later tests use such a database to store namespace records, segment
 * markers and region manifests, and read them back through their own functions. Several overwrite
 * a record with raw bytes through write(), to tell apart a record that is absent, one that is
 * empty and one that is damaged.
 */
#include "storage/database/storage_db.h"

#include <gtest/gtest.h>

#include "base/testing/temp_dir.h"
#include "storage/database/namespace_records.h"
#include "storage/database/region_manifest.h"
#include "storage/database/segment_markers.h"
#include "storage/format/metadata_keys.h"
#include "storage/format/segment_keys.h"

namespace korvel::storage {
namespace {

using std::string_literals::operator""s;

// A block size of 0 KiB does not reach the engine as zero: the first test finds blocks of 1024
// bytes.
std::shared_ptr<StorageDb> open(const base::TempDir& directory,
                                std::optional<std::string> compression = {}) {
  auto db = StorageDb::open({.directory = directory.path(),
                             .block_cache_mb = 0,
                             .compression = std::move(compression),
                             .data_block_kib = 0});
  EXPECT_TRUE(db) << db.error().message();
  return *db;
}

TEST(StorageDb, CreatesItsFamiliesOnceAndKeepsTheirConfiguration) {
  const base::TempDir directory;
  auto db = open(directory, "ZSTD");
  for (const std::string_view name : DATA_CFS) {
    const auto config = db->engine().cf_config(name);
    ASSERT_TRUE(config);
    // The setting was given as "ZSTD", so upper case is accepted.
    EXPECT_EQ(config->compression, peladb::Compression::Zstd);
    EXPECT_EQ(config->data_block_size, 1024U);
    EXPECT_EQ(config->value_log_threshold, 16384U);
    EXPECT_EQ(config->sync_mode, peladb::SyncMode::None);
    EXPECT_NE(db->data_cf(name), nullptr);
  }
  // These two are synced on each commit, and data_cf() does not give them out although they exist.
  for (const char* name : {"m_meta", "w_tail"}) {
    EXPECT_EQ(db->engine().cf_config(name)->sync_mode, peladb::SyncMode::Full);
    EXPECT_EQ(db->data_cf(name), nullptr);
  }
  // The s suffix keeps the zero bytes; a plain literal would end at the first of them. The last x
  // is no hexadecimal digit, so it ends the \x01 before it and is a byte of its own.
  ASSERT_TRUE(db->write(db->cf().t_post, "docs\0\0\0\0\0\0\0\0\0\x01x"s, "kept"));

  // The old handle has to go first. A plain assignment would open the directory a second time
  // while the first database is still open.
  db.reset();
  db = open(directory, "lz4_fast");
  // The second open asks for another compression, but that setting reaches only families which the
  // open creates. The spelling with an underscore is accepted as well.
  EXPECT_EQ(db->engine().cf_config("d_doc")->compression, peladb::Compression::Zstd);
  EXPECT_EQ(db->read(db->cf().t_post, "docs\0\0\0\0\0\0\0\0\0\x01x"s).value(), "kept");
  // "docs" is only the beginning of a stored key, and a read matches whole keys.
  EXPECT_EQ(db->read(db->cf().t_post, "docs").value(), std::nullopt);
}

TEST(StorageDb, WarnsOfMetadataThatIsNotSynced) {
  const base::TempDir directory;
  {
    // Creates m_meta through the engine with its default configuration, before any StorageDb has
    // seen the directory. The block closes the engine again, so that open() can take over the
    // directory.
    const auto engine = peladb::Db::open(peladb::Options(directory.path()));
    ASSERT_TRUE((*engine)->create_column_families({{"m_meta", {}}}));
  }
  ::testing::internal::CaptureStderr();
  const auto db = open(directory);
  // The whole output is compared: w_tail, which this open creates as synced, must cause no
  // warning.
  EXPECT_EQ(::testing::internal::GetCapturedStderr(),
            "warning: column family m_meta was created with durability mode None; this database "
            "predates the SyncMode::Full fix. Standalone use continues with its original "
            "durability; clustered (raft) startup will refuse it until the database is "
            "recreated.\n");
}

TEST(StorageDb, RefusesUnknownCompressionBeforeTouchingTheDisk) {
  const base::TempDir directory;
  const std::string path = directory.file("db");
  const auto db = StorageDb::open({.directory = path, .compression = "brotli"});
  ASSERT_FALSE(db);
  EXPECT_EQ(db.error().message(),
            "unsupported storage.compression value brotli (expected one of: none, lz4fast, lz4, "
            "snappy, zstd, flate)");
  // The path must not exist afterwards, which shows that the setting is checked before the
  // directory is made.
  EXPECT_NE(access(path.c_str(), F_OK), 0);
}

TEST(StorageDb, CompactsTheTailAndCutsDataByPartition) {
  const base::TempDir directory;
  const auto db = open(directory);
  const std::string document(1000, 'd');
  // One synced commit each: there are many keys.
  peladb::Txn writes = db->engine().begin_txn(peladb::IsolationLevel::ReadCommitted);
  for (int i = 0; i < 200; ++i) writes.stage_write(db->cf().w_tail, std::to_string(i), document);
  ASSERT_TRUE(writes.commit());
  ASSERT_TRUE(db->compact_tail());
  const uint64_t full = db->disk_usage().table_bytes;
  // 200 documents of 1000 bytes are 200,000 bytes, and keys come on top. This holds only while the
  // tail's values are stored uncompressed, as a run of one letter would shrink to almost nothing.
  EXPECT_GT(full, 200'000U);
  peladb::Txn removals = db->engine().begin_txn(peladb::IsolationLevel::ReadCommitted);
  // Starts at 1, so document "0" is the only one to survive.
  for (int i = 1; i < 200; ++i) {
    removals.stage_write(db->cf().w_tail, std::to_string(i), {}, 0, /*tombstone=*/true);
  }
  ASSERT_TRUE(removals.commit());
  ASSERT_TRUE(db->compact_tail());
  // Of some 200,000 bytes less than a tenth may remain: one document and the table's overhead.
  // Deletions alone would only add entries; the space comes back when compaction drops the
  // documents together with their tombstones.
  EXPECT_LT(db->disk_usage().table_bytes, full / 10);
  EXPECT_EQ(db->read(db->cf().w_tail, "0").value(), document);

  const SegmentRef segments[] = {{"a b", 7, 1}, {"docs", 31, 1}, {"docs", 31, 2}, {"docs", 32, 1}};
  for (const SegmentRef& segment : segments) {
    ASSERT_TRUE(db->write(db->cf().d_doc, keys::document_key(segment, 0), document));
  }
  // The documents were only committed; the flush makes sure that they are in tables, which is what
  // list_tables() shows.
  ASSERT_TRUE(db->flush_and_compact_data());
  std::vector<std::string> partitions;
  for (const peladb::TableInfo& table : db->engine().list_tables(db->cf().d_doc)) {
    partitions.push_back(table.partition);
  }
  // Four segments give three partitions, as segments 1 and 2 of cluster key 31 share one. The key
  // is written as 16 hexadecimal digits, 31 as 1f and 32 as 20. The name "a b" contains a space
  // and appears as "=" and the hexadecimal codes of its bytes, 61 20 62.
  EXPECT_EQ(partitions,
            (std::vector<std::string>{"=612062-0000000000000007", "docs-000000000000001f",
                                      "docs-0000000000000020"}));
}

TEST(NamespaceRecords, KeepSchemaAndAnalyzerVersion) {
  const base::TempDir directory;
  const auto db = open(directory);
  EXPECT_EQ(meta::load_schema(*db, "a").value(), std::nullopt);
  EXPECT_EQ(meta::load_analyzer_version(*db, "a").value(), std::nullopt);

  // An empty schema is a stored value and must not read back as none. The name "a" is also the
  // beginning of "ab", so a lookup that matched by prefix could mix up the two.
  ASSERT_TRUE(meta::store_schema(*db, "a", ""));
  ASSERT_TRUE(meta::store_schema(*db, "ab", "schema"));
  EXPECT_EQ(meta::load_schema(*db, "a").value(), "");
  EXPECT_EQ(meta::load_schema(*db, "ab").value(), "schema");

  ASSERT_TRUE(meta::store_analyzer_version(*db, "a", 4));
  // The version is stored as four bytes with the lowest first: 4 becomes 04 00 00 00.
  EXPECT_EQ(db->read(db->cf().m_meta, keys::analyzer_key("a")).value(), "\x04\0\0\0"s);
  EXPECT_EQ(meta::load_analyzer_version(*db, "a").value(), 4U);
  ASSERT_TRUE(meta::delete_analyzer_version(*db, "a"));
  EXPECT_EQ(meta::load_analyzer_version(*db, "a").value(), std::nullopt);

  // Three bytes are too few for a version. That is reported as damage, not taken for an absent
  // record.
  ASSERT_TRUE(db->write(db->cf().m_meta, keys::analyzer_key("a"), "abc"));
  EXPECT_EQ(meta::load_analyzer_version(*db, "a").error().message(),
            "corrupt region manifest: analyzer-version record for a is 3 bytes, want 4");
}

TEST(SegmentMarkers, TellWhatIsHeldOfASegment) {
  const base::TempDir directory;
  const auto db = open(directory);
  const SegmentRef segment{"docs", 31, 7};
  // slot() reads the first eight bytes of the digest as a big-endian number, here 7. The 9 behind
  // them must not count.
  BaseDescriptor descriptor{.digest = {.bytes = {0, 0, 0, 0, 0, 0, 0, 7, 9}},
                            .format_version = 2,
                            .analyzer_version = 4,
                            .doc_count = 12};
  // One root in the middle differs from the rest, so a codec that dropped or moved roots would
  // fail the comparison below.
  descriptor.lane_roots[5].bytes = {5};
  EXPECT_EQ(descriptor.slot(), 7U);

  EXPECT_EQ(writer::read_base_descriptor(*db, segment).value(), std::nullopt);
  ASSERT_TRUE(writer::write_base_descriptor(*db, segment, descriptor));
  EXPECT_EQ(writer::read_base_descriptor(*db, segment).value(), descriptor);

  EXPECT_EQ(writer::read_text_elided_marker(*db, segment), false);
  ASSERT_TRUE(writer::write_text_elided_marker(*db, segment));
  EXPECT_EQ(writer::read_text_elided_marker(*db, segment), true);
  // The key exists in both cases, but neither an empty value nor an unknown one counts as the
  // marker, and neither is an error.
  for (const char* other : {"", "\x02"}) {
    ASSERT_TRUE(db->write(db->cf().m_meta, keys::text_elided_key(segment), other));
    EXPECT_EQ(writer::read_text_elided_marker(*db, segment), false);
  }
}

TEST(BaseDescriptor, ChecksVersionThenLength) {
  const std::string value = encode_base_descriptor({});
  ASSERT_EQ(value.size(), BASE_DESCRIPTOR_BYTES);
  // The single byte \x02 is also too short, yet the version is what gets reported: it is checked
  // first. The empty value has no version to check and counts as truncated.
  const std::pair<std::string, std::string> cases[] = {
      {"", "truncated"},
      {"\x02", "unknown base-descriptor codec version"},
      {value.substr(0, 240), "truncated"},
      {value + "x", "trailing bytes"},
  };
  for (const auto& [bytes, what] : cases) {
    EXPECT_EQ(decode_base_descriptor(bytes).error().message(),
              "malformed value in m_meta: " + what);
  }
}

TEST(SegmentMarkers, FindSlotsInManifestsOfBothForms) {
  const base::TempDir directory;
  const auto db = open(directory);
  const SegmentRef current{"docs", 31, 7};
  const SegmentRef legacy{"old", 5, 6};
  EXPECT_EQ(writer::slot_in_region_manifests(*db, current), false);

  const RegionManifest manifest{
      .namespaces = {{.name = "docs", .next_position = 1, .segments = {{.segment = current}}}}};
  ASSERT_TRUE(db->write(db->cf().m_meta, keys::manifest_key(UINT64_MAX),
                        region_manifest::encode(manifest)));
  // Written out byte by byte, since encode() is used above for the other form. It ends with the
  // fields of `legacy`: the name after its length, then 5 and 6 as eight-byte big-endian numbers.
  const std::string v1 =
      "\0\0\0\0\0\0\0\0\0\0\0\x01\0\0\0\x03old\0\0\0\0\0\0\0\x01\0\0\0\x01"
      "\0\0\0\x03old\0\0\0\0\0\0\0\x05\0\0\0\0\0\0\0\x06"s;
  ASSERT_TRUE(db->write(db->cf().m_meta, std::string(keys::REGION_MANIFEST_V1) + "r", v1));

  EXPECT_EQ(writer::slot_in_region_manifests(*db, current), true);
  EXPECT_EQ(writer::slot_in_region_manifests(*db, legacy), true);
  // Namespace and cluster key match a listed segment and only the number differs, so all three
  // must be compared.
  EXPECT_EQ(writer::slot_in_region_manifests(*db, {"docs", 31, 8}), false);

  // An unreadable manifest might list any slot.
  ASSERT_TRUE(db->write(db->cf().m_meta, keys::manifest_key(1), "damaged"));
  // Checks for an error, unlike the line above, which expects a successful answer of false. The
  // damaged manifest spoils the answer even for a slot that a readable one lists.
  EXPECT_FALSE(writer::slot_in_region_manifests(*db, current));
}

}  // namespace
}  // namespace korvel::storage
