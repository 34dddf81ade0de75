// Nodes on a shared tier, step by step: what is published, what is mounted, and when it goes again.
#include <filesystem>

#include <gmock/gmock.h>

#include "base/testing/manual_clock.h"
#include "server/common/server_metrics.h"
#include "server/jobs/gc_sweep.h"
#include "server/state/merges.h"
#include "server/testing/engine_fixture.h"
#include "storage/format/segment_keys.h"
#include "storage/gc/segment_purge.h"
#include "storage/read/segment_reader.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;
using ::testing::IsEmpty;

// Nodes that share one bucket directory and one clock. written_ is the list of ids, in order, that
// the namespace under test must hold. seal() extends it, whichever node does the writing, and
// expect_all_documents() compares an export with it.
class SharedTierNodes : public ::testing::Test {
 protected:
  TestEngine start(std::string holder) {
    EngineOptions options = bucket_node_options(std::move(holder));
    options.bucket->bucket_url = "file://" + bucket_.path();
    options.shared_tier = true;
    options.replication_factor = 0;
    options.merge_max_segments = 2;
    // Lets merge_and_drop_the_inputs() plan a merge right after a seal, without moving the clock.
    options.merge_quiet_window = 0ms;
    return TestEngine(std::move(options), {clock_});
  }

  void SetUp() override {
    writer_.create("ns");
    seal(writer_);
    seal(writer_);
  }

  void seal(TestEngine& node, const std::string& name = "ns") {
    // The numbering goes on from what was written before, so ids never repeat: after the two seals
    // of SetUp the next three start at 6.
    const DocIds ids = numbered_ids("d", 3, written_.size());
    node.write(name, ids);
    node.seal_all(name);
    written_.insert(written_.end(), ids.begin(), ids.end());
  }

  // Afterwards the writer's parts have none of the tables that they had before.
  void merge_and_drop_the_inputs() {
    seal(writer_);
    Merges& merges = writer_->merges();
    // Expects that there is something to merge: value() throws if the plan is empty.
    must(merges.execute_merge(must(merges.plan_merge(*writer_.view("ns"))).value()));
    for (int pass = 0; pass < 2; ++pass) local_gc_pass(*writer_, {.apply = true});
    // One more seal publishes the time bucket again, now that the inputs of the merge are gone
    // from the node.
    seal(writer_);
  }

  void collect_garbage() {
    for (int pass = 0; pass < 2; ++pass) bucket_gc_pass(*writer_, {.apply = true});
  }

  void expect_all_documents(TestEngine& node, const std::string& name = "ns") {
    DocIds ids;
    for (const FetchedDocument& document : node.export_all(name)) {
      EXPECT_EQ(document.text, "text of " + document.doc_id);
      ids.push_back(document.doc_id);
    }
    EXPECT_EQ(ids, written_);
  }

  // What the jobs of a node do every few seconds.
  static void follow(TestEngine& node) {
    node->refresh_roots();
    node->hydrator_pass();
  }
  static std::vector<storage::MountedPartition> mounted(TestEngine& node) {
    return node->storage().mounted_partitions().value();
  }
  static uint64_t bundles_fetched(TestEngine& node) {
    return node->metrics().hydrations_s3_total.value();
  }
  // The parts of the first time bucket only. The view must have at least one.
  static std::vector<manifest::PartRecord> parts(TestEngine& node) {
    return node.view("ns")->buckets().begin()->second;
  }

  // The clock and the bucket have to be declared before writer_, whose initializer calls start()
  // and uses both.
  base::ManualClock clock_;
  base::TempDir bucket_;
  TestEngine writer_ = start("writer");
  DocIds written_;
};

TEST_F(SharedTierNodes, ADiscoveredNamespaceIsMountedAndTakesNoDisk) {
  TestEngine reader = start("reader");
  const uint64_t disk_bytes = reader->storage().disk_usage().table_bytes;
  // The documents of "ns" are not expected in "late". Clearing the list also starts the ids again
  // at 0.
  written_.clear();
  writer_.create("late");
  seal(writer_, "late");
  // The reader was started before "late" existed, and has to serve it even before its jobs have
  // run.
  expect_all_documents(reader, "late");
  follow(reader);
  EXPECT_TRUE(reader->serving_ready());
  EXPECT_EQ(mounted(reader), mounted(writer_));
  EXPECT_EQ(bundles_fetched(reader), 0);
  EXPECT_EQ(must(reader->stats_snapshot()).at("store_bytes"), disk_bytes);
}

TEST_F(SharedTierNodes, ANewDayIsMountedAndANewSegmentOfAnOldOneIsFetched) {
  TestEngine reader = start("reader");
  // The reader has this day mounted already, so the third segment reaches it as a bundle. The
  // segment sealed 24 hours later opens a new partition, which is mounted whole: two mounts, one
  // fetch.
  seal(writer_);
  clock_.advance(24h);
  seal(writer_);
  follow(reader);
  expect_all_documents(reader);
  EXPECT_EQ(mounted(reader).size(), 2);
  EXPECT_EQ(bundles_fetched(reader), 1);
}

TEST_F(SharedTierNodes, ReplacedTablesAreUnmountedOnceNobodyReadsThem) {
  TestEngine reader = start("reader");
  const std::vector<storage::MountedPartition> old_tables = mounted(reader);
  // This open reader is what keeps the old tables in use on the node.
  auto open = storage::SegmentReader::open(reader->storage(),
                                           reader.view("ns")->sealed()[0].record.segment);
  merge_and_drop_the_inputs();
  ASSERT_NE(mounted(writer_), old_tables);
  follow(reader);
  // The view has moved on, but the unmount has to wait for the open reader. Once that is gone, the
  // next pass succeeds.
  EXPECT_EQ(mounted(reader), old_tables);

  open.value().reset();
  follow(reader);
  EXPECT_NE(mounted(reader), old_tables);
  // From here on the old tables are gone from the bucket too, so the reader must live on the new
  // ones, also after a restart.
  collect_garbage();
  expect_all_documents(reader);
  reader.restart();
  expect_all_documents(reader);
}

TEST_F(SharedTierNodes, TablesThatWereCollectedWhileANodeWasDownAreReplacedAtItsStart) {
  TestEngine reader = start("reader");
  // While it is down the reader cannot follow the merge, so it comes back with mounts whose tables
  // the bucket no longer has.
  reader.stop();
  merge_and_drop_the_inputs();
  collect_garbage();
  reader.restart();
  expect_all_documents(reader);
  EXPECT_EQ(mounted(reader), mounted(writer_));
  // The replacement tables were mounted. The documents did not come back by way of bundles.
  EXPECT_EQ(bundles_fetched(reader), 0);
}

TEST_F(SharedTierNodes, ATableThatOnlyQueriesNeedIsMissedAtTheStart) {
  writer_.stop();
  // Takes the tables of a single column family out of the bucket and leaves the others. The node
  // must notice this when it starts, and not at the first query.
  std::filesystem::remove_all(bucket_.file("c/i/parts/cf-t_post"));
  writer_.restart();
  EXPECT_THAT(mounted(writer_), IsEmpty());
  // With nothing mounted, both segments of SetUp come from their bundles.
  EXPECT_EQ(bundles_fetched(writer_), 2);
}

TEST_F(SharedTierNodes, RetentionAndDeletionUnmountOnEveryNode) {
  writer_.create("other");
  seal(writer_, "other");
  TestEngine reader = start("reader");
  ASSERT_EQ(mounted(reader).size(), 2);
  // Retention empties "ns" but keeps the namespace, while "other" goes away altogether. Both have
  // to end without a mount, on the node that made the change and on the one that only follows.
  must(writer_->set_retention("ns", 0, UINT64_MAX));
  must(writer_->delete_namespace("other", true));
  for (TestEngine* node : {&writer_, &reader}) {
    follow(*node);
    EXPECT_THAT(mounted(*node), IsEmpty());
  }
}

TEST_F(SharedTierNodes, TheTablesOfASealThatFailedAreUnmounted) {
  const std::vector<storage::MountedPartition> named = mounted(writer_);
  const DocIds ids = {"unsealed"};
  writer_.write("ns", ids);
  written_.push_back(ids[0]);
  const std::string tree = bucket_.file("c/i/ns/ns/tree");
  std::filesystem::rename(tree, tree + ".aside");
  // A dangling link in place of the directory makes the publication of the root fail. By then the
  // tables are on the shared tier, since the parts are published before the root.
  std::filesystem::create_symlink("nowhere", tree);
  ASSERT_FALSE(writer_->seal("ns"));
  std::filesystem::remove(tree);
  std::filesystem::rename(tree + ".aside", tree);
  // The tables of the failed seal are mounted although no view names them, which is the state that
  // the sweep has to clear up.
  ASSERT_NE(mounted(writer_), named);

  follow(writer_);
  EXPECT_EQ(mounted(writer_), named);
  collect_garbage();
  writer_.seal_all("ns");
  // Without its local data the node depends on the bucket alone, so this shows that the second
  // seal published usable tables.
  writer_.restart_wiped();
  expect_all_documents(writer_);
  EXPECT_EQ(bundles_fetched(writer_), 0);
}

TEST_F(SharedTierNodes, ATimeBucketWithAnAbsentSegmentIsNotPublished) {
  const storage::SegmentRef evicted = writer_.view("ns")->sealed()[0].record.segment;
  // The view still names the segment, but the node no longer has its records.
  ASSERT_TRUE(storage::gc::purge_segment(writer_->storage(), evicted));
  seal(writer_);
  // Parts that lacked the absent segment would hide its documents from other nodes, so the view
  // names none, and the old mount goes as well.
  EXPECT_THAT(parts(writer_), IsEmpty());
  follow(writer_);
  EXPECT_THAT(mounted(writer_), IsEmpty());
  collect_garbage();
  expect_all_documents(writer_);

  // All segments are present again, so this seal publishes the time bucket, and a new reader needs
  // no bundle.
  seal(writer_);
  TestEngine reader = start("reader");
  expect_all_documents(reader);
  EXPECT_EQ(bundles_fetched(reader), 0);
}

TEST_F(SharedTierNodes, ATimeBucketWithATextlessSegmentIsNotPublished) {
  TestEngine successor = start("successor");
  successor.options().text_locality_bucket = true;
  seal(writer_);
  successor.restart();
  // Only the third segment counts: the two older ones were mounted with their text when the
  // successor first started.
  ASSERT_EQ(must(successor->text_elided_segment_count()), 1);
  clock_.advance(1min);
  seal(successor);
  // Tables made from this node's copy would lack the text of one segment.
  EXPECT_THAT(parts(successor), IsEmpty());
  writer_.restart_wiped();
  expect_all_documents(writer_);
}

TEST_F(SharedTierNodes, ASlotThatAKillLeftHalfUnmountedIsRepairedFromItsBundle) {
  storage::StorageDb& db = writer_->storage();
  const storage::SegmentRef slot = writer_.view("ns")->sealed()[0].record.segment;
  {
    const storage::SlotLock lock(db.slots(), slot);
    // Removes the segment's records and one of its documents but leaves the rest. The block ends
    // before the restart, so that the slot is no longer locked then.
    ASSERT_TRUE(storage::gc::delete_segment_records(db, *storage::ReaderExclusion::acquire(lock)));
    ASSERT_TRUE(db.remove(db.cf().d_doc, storage::keys::document_key(slot, 1)));
  }
  writer_.restart();
  expect_all_documents(writer_);
  EXPECT_EQ(bundles_fetched(writer_), 1);
}

TEST_F(SharedTierNodes, ABranchMountsItsOwnSegmentsAndOutlivesTheTablesOfItsSource) {
  must(writer_->branch_namespace("ns", "branch"));
  // written_ now has nine ids: six that the branch took over from "ns" and three of its own.
  seal(writer_, "branch");
  must(writer_->set_retention("ns", 0, UINT64_MAX));
  follow(writer_);
  collect_garbage();
  TestEngine reader = start("reader");
  for (TestEngine* node : {&writer_, &reader}) {
    expect_all_documents(*node, "branch");
    // The two inherited segments come from their bundles, since the tables of "ns" are gone. The
    // branch's own segment is mounted.
    EXPECT_EQ(bundles_fetched(*node), 2);
  }
}

}  // namespace
}  // namespace korvel::server
