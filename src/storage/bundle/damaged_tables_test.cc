/*
 * Flips a byte in a table file, lets a read or an installation come across it, and checks that
 * exactly the segments sharing that table disappear and can be installed again from their bundles.
 * The fixture stores and publishes three segments and keeps their contents as the reference for
 * later comparison. The cases differ in what meets the damage, in how the segments come back, and
 * in what stops a table from being dropped.
 */
#include "storage/bundle/damaged_tables.h"

#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "storage/bundle/bundle_install.h"
#include "storage/bundle/bundle_mapping.h"
#include "storage/bundle/bundle_publish.h"
#include "storage/database/range_scan.h"
#include "storage/database/region_manifest.h"
#include "storage/database/segment_markers.h"
#include "storage/format/metadata_keys.h"
#include "storage/testing/memory_tier.h"
#include "storage/testing/sample_segment.h"
#include "storage/testing/slot_contents.h"
#include "storage/testing/unreadable_table.h"

namespace korvel::storage::cas {
namespace {

struct Published {
  SegmentRecord record;
  base::ContentDigest digest;
  SlotContents contents;
};

// Two segments share a table in each lane; a third has its own.
class DamagedTables : public ::testing::Test {
 protected:
  void SetUp() override {
    // The two "docs" segments are the ones lost together, at indices 0 and 1. The "other" segment
    // at index 2 is the control that has to survive.
    for (const auto& [name, documents] : {std::pair("docs", 300), {"docs", 200}, {"other", 300}}) {
      const SegmentRecord record =
          store_segment(*db_, name, 1, sample_segment(documents).index).value();
      segments_.push_back({record, encode_bundle(bucket_, *db_, record)->digest,
                           slot_contents(*db_, record.segment)});
    }
    // Brings the lanes into table files, without which there would be no file to damage.
    ASSERT_TRUE(db_->flush_and_compact_data());
  }

  // Only changes the file. The engine doesn't list the table as damaged until a read has met the
  // changed byte.
  std::filesystem::path damage(std::string_view lane) {
    const std::filesystem::path table = table_of_lane(directory_.path(), lane, "docs");
    flip_a_byte_of(table);
    return table;
  }
  void read(std::string_view lane) {
    // Bypasses the cache, because a cached block would hide the changed byte on disk.
    peladb::DbIterator scan =
        scan_range(*db_, db_->data_cf(lane), keys::prefix_range("docs"), peladb::CacheUse::Bypass);
    while (scan.valid()) scan.next();
    EXPECT_TRUE(scan.status());
  }
  auto install(const Published& segment, bool text_elided = false) {
    const std::string bytes = fetch_bundle_bytes(bucket_, segment.digest).value();
    return hydrate_bundle(*db_, segment.record, segment.digest, bytes, {}, text_elided);
  }
  bool is_here(const Published& segment) {
    // The mapping and the descriptor alone don't prove that the lanes are back, so the contents
    // are compared as well.
    return read_bundle_mapping(*db_, segment.record.segment).value() == segment.digest &&
           writer::read_base_descriptor(*db_, segment.record.segment).value() &&
           slot_contents(*db_, segment.record.segment) == segment.contents;
  }

  const base::TempDir directory_;
  const std::shared_ptr<StorageDb> db_ = open_storage(directory_);
  MemoryTier bucket_;
  std::vector<Published> segments_;
};

TEST_F(DamagedTables, AreReplacedFromTheBundlesAndNothingElseIsLost) {
  for (const std::string_view lane : {"d_doc", "t_imp", "s_pass"}) {
    SCOPED_TRACE(lane);
    damage(lane);
    EXPECT_EQ(drop_damaged_tables(*db_), 0u) << "nobody has come across it";
    read(lane);
    EXPECT_EQ(drop_damaged_tables(*db_), 1u);
    // Both segments lose their mappings although one byte was hit, since the table's whole range
    // of keys goes.
    for (const size_t lost : {0, 1}) {
      EXPECT_FALSE(read_bundle_mapping(*db_, segments_[lost].record.segment).value());
      const auto installed = install(segments_[lost]);
      ASSERT_TRUE(installed) << installed.error().message();
    }
    // Includes the third segment, which was not installed again and so must have been left alone.
    for (const Published& segment : segments_) EXPECT_TRUE(is_here(segment));
    // Puts the reinstalled lanes into tables again, so that the next lane starts from the same
    // state.
    ASSERT_TRUE(db_->flush_and_compact_data());
  }
}

TEST_F(DamagedTables, AreReplacedByAnInstallationThatComesAcrossThem) {
  // No read follows, so the installations themselves have to meet the damage, here in two lanes at
  // once.
  const std::filesystem::path tables[] = {damage("t_post"), damage("t_pos")};
  // Each of the two segments may be the one that was hit, and the other goes with it.
  for (int round = 0; round < 2; ++round) {
    // The threads are joined at the end of each round. A segment installed early in the first
    // round can still be dropped on behalf of its neighbour, and the second round brings it back.
    std::vector<std::jthread> installers;
    for (const Published& segment : segments_) {
      installers.emplace_back([&] {
        // A node tries again too: another installation may use the table for longer than this one
        // waits for it.
        auto installed = install(segment);
        for (int tries = 1; !installed && tries < 50; ++tries) installed = install(segment);
        EXPECT_TRUE(installed) << installed.error().message();
      });
    }
  }
  for (const Published& segment : segments_) EXPECT_TRUE(is_here(segment));
  for (const std::filesystem::path& table : tables) EXPECT_FALSE(std::filesystem::exists(table));
}

// What is left of a segment can have been installed with its texts, and now they stay elsewhere.
TEST_F(DamagedTables, AreReplacedWhereverTheTextsAreToBe) {
  damage("t_post");
  read("t_post");
  EXPECT_EQ(drop_damaged_tables(*db_), 1u);
  for (const size_t lost : {0, 1}) {
    const auto installed = install(segments_[lost], /*text_elided=*/true);
    ASSERT_TRUE(installed) << installed.error().message();
    EXPECT_TRUE(open_reader(*db_, segments_[lost].record.segment)->text_elided());
  }
}

TEST_F(DamagedTables, StayWhereAListedSegmentHasNoBundleOrOneHasAReader) {
  // Stored in the same namespace but never published, so it has no bundle mapping and falls among
  // the segments that share the tables.
  const SegmentRecord unpublished =
      store_segment(*db_, "docs", 1, sample_segment(100).index).value();
  RegionManifest manifest;
  manifest.namespaces.push_back({.name = "docs", .segments = {unpublished}});
  // Being listed in a manifest is what turns the missing bundle into a reason to keep the table.
  ASSERT_TRUE(
      db_->write(db_->cf().m_meta, keys::manifest_key(1), region_manifest::encode(manifest)));
  ASSERT_TRUE(db_->flush_and_compact_data());
  damage("t_pos");
  // The damaged table can't be dropped, so this installation has no way round it and reports the
  // engine's error.
  const auto refused = install(segments_[0]);
  ASSERT_FALSE(refused);
  EXPECT_TRUE(refused.error().is<StorageError::Pela>()) << refused.error().message();
  EXPECT_EQ(drop_damaged_tables(*db_), 0u);
  for (const Published& segment : segments_) {
    EXPECT_TRUE(writer::read_base_descriptor(*db_, segment.record.segment).value());
  }

  // Now it is what a failed seal has left behind.
  ASSERT_TRUE(db_->remove(db_->cf().m_meta, keys::manifest_key(1)));
  // The unlisted segment no longer stands in the way, but this reader does: exclusive hold of the
  // range fails before a record is deleted, so the descriptor is still there afterwards.
  auto reader = open_reader(*db_, segments_[1].record.segment);
  EXPECT_TRUE(is_busy(drop_damaged_tables(*db_).error()));
  EXPECT_TRUE(writer::read_base_descriptor(*db_, segments_[1].record.segment).value());
  reader.reset();
  EXPECT_EQ(drop_damaged_tables(*db_), 1u);
  // The result counts the drops of one call only, and nothing damaged is left.
  EXPECT_EQ(drop_damaged_tables(*db_), 0u);
  // The unpublished segment went with the table, and with no bundle it can't come back.
  EXPECT_FALSE(writer::read_base_descriptor(*db_, unpublished.segment).value());
  EXPECT_TRUE(install(segments_[1]));
  EXPECT_TRUE(is_here(segments_[1]));
  EXPECT_TRUE(is_here(segments_[2]));
}

}  // namespace
}  // namespace korvel::storage::cas
