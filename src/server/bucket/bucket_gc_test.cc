#include "server/bucket/bucket_gc.h"

#include <gmock/gmock.h>

#include "server/bucket/obj_store_storage.h"
#include "server/bucket/quarantine_record.h"
#include "server/testing/bucket_fixture.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::StartsWith;
using ::testing::UnorderedElementsAre;

const std::string SEGMENTS = "c/i/segments/v2/";
const std::string QUARANTINE = "c/i/gc/";

// "docs" exists and is empty; the bundle of `segment_` is in the bucket, but no root names it.
class BucketGcTest : public BucketTest {
 protected:
  BucketGcTest() { put(bundle_key_, "bundle"); }

  BucketGcReport collect(std::chrono::milliseconds grace = 0ms) {
    return must(bucket_gc::collect(bucket_, clock_, grace));
  }
  void publish(std::span<const SealedSegment> segments) {
    published_.segments = segments;
    published_.replaces = must(node_->publish_root("docs", published_));
  }

  const std::unique_ptr<CasState> node_ = start_node("a");
  RootPublication published_ = create(*node_, "docs");
  const SealedSegment segment_ = listed_segment(7, 1);
  const std::string bundle_key_ = SEGMENTS + segment_.bundle->to_hex();
};

TEST_F(BucketGcTest, AnOrphanGoesAfterItsGrace) {
  // Root, lease, index and statistics are reachable.
  const ScrubReport before = must(bucket_gc::scrub(bucket_));
  EXPECT_EQ(before, (ScrubReport{1, 5, 4, 1, 6, 0}));
  EXPECT_EQ(must(bucket_gc::scrub(bucket_)), before);

  EXPECT_EQ(collect(1s), (BucketGcReport{.scanned = 5, .reachable = 4, .newly_quarantined = 1}));
  clock_.advance(999ms);
  EXPECT_EQ(collect(1s), (BucketGcReport{.scanned = 5, .reachable = 4, .waiting = 1}));
  EXPECT_EQ(must(bucket_gc::scrub(bucket_)).quarantined, 1u);
  clock_.advance(1ms);
  EXPECT_EQ(collect(1s),
            (BucketGcReport{.scanned = 5, .reachable = 4, .deleted = 1, .deleted_bytes = 6}));
  EXPECT_EQ(must(bucket_gc::scrub(bucket_)), (ScrubReport{1, 4, 4, 0, 0, 0}));
}

TEST_F(BucketGcTest, KeepsAllThatRootsAndBranchesNeed) {
  put(bundle_key_ + ".text", "texts");
  for (const char* key : {"c/i/parts/t.klog", "c/i/parts/t.vlog", "c/i/parts/u.klog", "c/i/nodes/n",
                          "c/i/jobs/merge/j", "c/other/stats/s"}) {
    put(key, "");
  }
  published_.schema = "descriptor";
  publish({&segment_, 1});
  must(node_->branch("docs", "copy", must(node_->ensure_writer("copy", CommitMode::S3, 2))));
  published_.schema.reset();
  published_.buckets[8] = {{{"t"}, ""}};
  const SealedSegment merged = listed_segment(8, 2);
  publish({&merged, 1});
  must(node_->append_wal("docs", 1, CommitMode::S3, sample_batch(1, 1, 1)));

  collect();
  EXPECT_EQ(collect().deleted, 4u) << "two indexes, a leaf, a part";
  EXPECT_EQ(must(bucket_gc::scrub(bucket_)).unreachable, 0u);
  EXPECT_THAT(keys_under("c/i/parts/"), ElementsAre("c/i/parts/t.klog", "c/i/parts/t.vlog"));
  EXPECT_EQ(keys_under(SEGMENTS).size(), 2u);
  EXPECT_EQ(must(node_->read_namespace("docs", std::nullopt)).wal_docs.size(), 1u);
  EXPECT_EQ(must(node_->read_namespace("copy", std::nullopt)).root->schema, "descriptor");
  EXPECT_EQ(must(node_->read_ancestry("copy")), "docs");

  for (const auto& [name, epoch] : {std::pair("docs", 1), std::pair("copy", 3)}) {
    must(node_->publish_tombstone(name, epoch));
    must(node_->finish_deletion(name, epoch));
  }
  collect();
  collect();
  EXPECT_THAT(keys_under(""),
              UnorderedElementsAre("c/i/ns/docs/lease", "c/i/ns/docs/tombstone",
                                   "c/i/ns/copy/lease", "c/i/ns/copy/tombstone", "c/i/nodes/n",
                                   "c/i/jobs/merge/j", "c/other/stats/s"));
}

TEST_F(BucketGcTest, RescuesWhatARootHasNamedSince) {
  collect();
  publish({&segment_, 1});
  EXPECT_EQ(collect(1h).rescued, 1u);
  EXPECT_FALSE(store_->get(quarantine_record_key(bucket_.root(), bundle_key_)));
}

TEST_F(BucketGcTest, RescuesWhatARootNamesDuringTheRun) {
  collect();
  store_->before_next("list " + QUARANTINE, [&] { publish({&segment_, 1}); });
  const BucketGcReport report = collect();
  EXPECT_EQ(report.rescued, 1u);
  EXPECT_EQ(report.deleted, 0u);
}

TEST_F(BucketGcTest, SparesWhatIsPutAgainDuringTheRun) {
  collect();
  store_->before_next("list " + SEGMENTS, [&] {
    const auto writer = *ObjStoreStorage(bucket_).create(bundle_key_.substr(4));
    ASSERT_TRUE(writer->write_all("bundle") && writer->sync());
  });
  EXPECT_EQ(collect().deleted, 0u);
  EXPECT_THAT(keys_under(SEGMENTS), ElementsAre(bundle_key_));
}

TEST_F(BucketGcTest, APublicationTakesItsObjectsOutOfQuarantine) {
  must(store_->remove(bundle_key_));
  published_.schema = "descriptor";
  store_->fail_next("put c/i/ns/docs/tree/");
  EXPECT_FALSE(node_->publish_root("docs", published_));
  EXPECT_EQ(collect().newly_quarantined, 1u);
  publish({});
  EXPECT_THAT(keys_under(QUARANTINE), IsEmpty());
}

TEST_F(BucketGcTest, DropsRecordsThatItCannotHaveWritten) {
  must(store_->remove(bundle_key_));
  put("c/other/x", "");
  put(QUARANTINE + "quarantine/v1/a", "no line feed");
  put(QUARANTINE + "quarantine/v1/b", "0\nc/other/x");
  EXPECT_EQ(collect(), (BucketGcReport{.scanned = 4, .reachable = 4}));
  EXPECT_THAT(keys_under(QUARANTINE), IsEmpty());
  EXPECT_TRUE(store_->get("c/other/x"));
}

TEST_F(BucketGcTest, DeletesNothingWhileATreeCannotBeRead) {
  collect();
  put(keys_under("c/i/ns/docs/tree/").at(0), "nonsense");
  EXPECT_THAT(failure_of(bucket_gc::collect(bucket_, clock_, 0ms)),
              StartsWith("internal: gc: buckets: "));
  EXPECT_TRUE(store_->get(bundle_key_));
}

}  // namespace
}  // namespace korvel::server
