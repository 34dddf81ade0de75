/*
 * Plays two nodes that share one tier directory: one publishes a partition, the other mounts it,
 * reads it in place, reopens and unmounts it. The fixture gives each node a database directory of
 * its own and stores the same two records for a segment, so that what a node can read shows which
 * partitions it holds. The other tests cover a tier that is not shared and an object that has
 * vanished from its tier; the latter works on the engine itself, without a StorageDb.
 */
#include <filesystem>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/testing/temp_dir.h"
#include "peladb/ingestion.h"
#include "peladb/part.h"
#include "storage/database/storage_db.h"
#include "storage/format/part_manifest.h"
#include "storage/format/segment_keys.h"
#include "storage/testing/memory_tier.h"

namespace korvel::storage {
namespace {

using peladb::PartManifest;
using testing::HasSubstr;

class SharedTier : public testing::Test {
 protected:
  StorageDbOptions options(std::string_view node) const {
    return {.directory = dir_.file(node),
            .shared_tier = SharedTierSetting{.name = "cas", .prefix = dir_.file("parts")}};
  }
  std::shared_ptr<StorageDb> open(std::string_view node) const {
    return StorageDb::open(options(node)).value();
  }

  // One record by ingestion and one by a commit, in two families.
  static void store(StorageDb& db, const SegmentRef& segment) {
    // The document's value is the path of its segment, so a read that ends up at the wrong segment
    // shows. A failed ASSERT leaves only this function, not the test that called it.
    peladb::Ingestion ingestion = db.engine().begin_ingestion(db.cf().d_doc).value();
    ASSERT_TRUE(ingestion.put(keys::document_key(segment, 0), segment.to_path_string()));
    ASSERT_TRUE(ingestion.finish());
    ASSERT_TRUE(db.write(db.cf().t_stat, keys::head_key(segment), "head"));
  }
  // Joins both records into one string, with "-" for an absent one: "- -" means that neither
  // family has the segment.
  static std::string read(const StorageDb& db, const SegmentRef& segment) {
    return db.read(db.cf().d_doc, keys::document_key(segment, 0)).value().value_or("-") + " " +
           db.read(db.cf().t_stat, keys::head_key(segment)).value().value_or("-");
  }
  size_t published_files() const {
    const std::filesystem::recursive_directory_iterator files(dir_.file("parts"));
    return std::ranges::count_if(files, [](const auto& file) { return file.is_regular_file(); });
  }

  base::TempDir dir_;
  // Segments 0 and UINT64_MAX of the largest cluster key lie at the two ends of the partition's
  // range. A bound that overflowed or fell one short would lose one of them.
  const SegmentRef first_{"docs", UINT64_MAX, 0};
  const SegmentRef second_{"docs", UINT64_MAX, UINT64_MAX};
  const SegmentRef other_{"docs", 3, 1};
};

TEST_F(SharedTier, AnotherNodeReadsAPublishedPartitionInPlace) {
  const auto writer = open("writer");
  for (const SegmentRef& segment : {first_, second_, other_}) store(*writer, segment);
  std::vector<PartManifest> manifests =
      writer->publish_partition("docs", UINT64_MAX, "cas").value();
  ASSERT_EQ(manifests.size(), 2U);
  // Joined, the names check the families and their order at once: "d_doc" and then "t_stat".
  EXPECT_EQ(manifests[0].column_family + manifests[1].column_family, "d_doct_stat");
  // One table for each family: the two segments of the partition share it, and other_, under
  // cluster key 3, is not published.
  EXPECT_EQ(published_files(), 2U);
  EXPECT_THAT(writer->publish_partition("docs", 4, "cas").value(), testing::IsEmpty());
  // Sends the manifests through their encoded form, so the mount below relies on nothing that the
  // codec would lose.
  for (PartManifest& manifest : manifests)
    manifest = part_manifest::decode(part_manifest::encode(manifest)).value();

  auto blank = open("blank");
  EXPECT_TRUE(blank->mount_partition("docs", UINT64_MAX, manifests, "cas").value());
  // The entries that the first mount brought in make the second one return false, which is not an
  // error.
  EXPECT_FALSE(blank->mount_partition("docs", UINT64_MAX, manifests, "cas").value());
  EXPECT_EQ(blank->disk_usage().table_bytes, 0U);
  // Closes the database, so that what follows depends on what the mount left on disk. Opening it
  // without the tier has to fail, and opening it with the tier has to find the partition again.
  blank.reset();
  EXPECT_THAT(StorageDb::open({.directory = dir_.file("blank")}).error().message(),
              HasSubstr("--shared-tier"));
  blank = open("blank");
  EXPECT_EQ(read(*blank, second_), second_.to_path_string() + " head");
  EXPECT_EQ(read(*blank, other_), "- -");
  // The names are expected in the order of the manifests, which holds only as long as the object
  // of d_doc sorts before that of t_stat.
  const std::vector<MountedPartition> mounted{
      {"docs", UINT64_MAX, {*manifests[0].tables[0].object, *manifests[1].tables[0].object}}};
  EXPECT_EQ(blank->mounted_partitions().value(), mounted);
  EXPECT_EQ(writer->mounted_partitions().value(), mounted);

  ASSERT_TRUE(blank->unmount_partition("docs", UINT64_MAX));
  EXPECT_EQ(read(*blank, first_), "- -");
  EXPECT_THAT(blank->mounted_partitions().value(), testing::IsEmpty());
  // The writer still reads its records from the tier, so the other node's unmount has deleted no
  // object.
  EXPECT_EQ(read(*writer, first_), first_.to_path_string() + " head");

  manifests[1].column_family = "m_meta";
  EXPECT_EQ(blank->mount_partition("docs", UINT64_MAX, manifests, "cas").error().message(),
            "unsupported part manifest cf value m_meta (expected one of: one of the data column "
            "families)");
}

TEST_F(SharedTier, ATierThatIsNotSharedGivesNoManifests) {
  StorageDbOptions unshared = options("writer");
  // The tables still move to the tier, but they get no object names, and that is what
  // publish_partition() reports. The placement rule names no tier; the engine's rule takes "cas"
  // from the setting.
  unshared.shared_tier->shared = false;
  unshared.shared_tier->placement_rules = {{"docs", std::chrono::hours(1)}};
  const auto writer = StorageDb::open(unshared).value();
  EXPECT_THAT(writer->engine().cf_config("d_doc")->tier_rules,
              testing::ElementsAre(peladb::TierRule{"docs", "cas", std::chrono::hours(1)}));
  store(*writer, other_);
  EXPECT_THAT(writer->publish_partition("docs", 3, "cas").error().message(),
              HasSubstr("published table carries no object name — tier is not shared"));
}

// Like the bridge to a bucket, this tier calls a missing object NotFound.
TEST_F(SharedTier, ALostTableIsAFailureAndNotAnAbsentKey) {
  const auto bucket = std::make_shared<MemoryTier>();
  peladb::Options options(dir_.file("engine"));
  options.tiers = {{.name = "cas", .prefix = "parts", .backend = bucket, .shared = true}};
  const auto db = peladb::Db::open(std::move(options)).value();
  peladb::ColumnFamilyConfig config;
  config.partition_rules.push_back({"a", "a"});
  ASSERT_TRUE(db->create_column_families({{"docs", config}}));
  const peladb::ColumnFamilyRef docs = db->cf_handle("docs");
  ASSERT_TRUE(db->put(docs, "a1", "v"));
  // Name, start and end of the range: "a1" lies between "a" and "b".
  ASSERT_TRUE(db->publish_partition(docs, {"a", "a", "b"}, "cas"));

  // Empties the tier behind the engine's back. If the tier's NotFound came through unchanged, a
  // reader would take the lost value for a key that was never written.
  bucket->objects.clear();
  EXPECT_THAT(db->get(docs, "a1").error().to_string(), HasSubstr("is missing from its tier"));
}

}  // namespace
}  // namespace korvel::storage
