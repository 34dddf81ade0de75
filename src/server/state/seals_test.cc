// Seals, the sealer and the sweep.
#include <future>
#include <latch>
#include <thread>

#include <gmock/gmock.h>

#include "server/jobs/seal_sweep.h"
#include "server/state/publisher.h"
#include "server/testing/bucket_fixture.h"
#include "server/testing/engine_fixture.h"
#include "server/testing/hooked_clock.h"
#include "server/testing/two_nodes_fixture.h"
#include "server/view/tail_journal.h"
#include "storage/database/metadata_batch.h"
#include "storage/format/vector_values.h"
#include "storage/testing/unreadable_table.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;

// Runs one node on a clock that tests advance by hand and that can call a hook at a chosen
// reading, which puts a test inside a running seal without a race. clock_ stands before node_
// because the initializer of node_ takes it.
class SealsTest : public ::testing::Test {
 protected:
  // Between the building of the next seal's first segment and its publication.
  void during_next_seal(std::function<void()> hook) { clock_.at_reading(2, std::move(hook)); }

  // As a release without the checks of the write path could leave it.
  void plant_unsealable_document(const std::string& name) {
    TailDoc doc;
    doc.identity = {1, 1};
    doc.fields.set(index::DOC_ID_FIELD, "bad");
    // The explicit length of 3 keeps the NUL byte in the field's name; from a plain literal the
    // name would end at the a.
    doc.fields.set(std::string_view("a\0b", 3), "");
    must(
        TailJournal(node_->storage()).append(name, {&doc, 1}, encode_tail_record(name, {&doc, 1})));
    node_.restart();
  }

  size_t journaled(std::string_view name) {
    return must(TailJournal(node_->storage()).read(name)).size();
  }

  std::vector<uint64_t> sealed_doc_counts(std::string_view name) {
    std::vector<uint64_t> counts;
    for (const SealedSegment& segment : node_.view(name)->sealed())
      counts.push_back(segment.record.doc_count);
    return counts;
  }

  HookedClock clock_;
  TestEngine node_{{.seal_threshold = 4, .seal_wait = 50ms}, {.clock = clock_}};
};

// No sealer is started, so the seal runs within the write of d2 to d6. The tail then holds seven
// documents, of which the oldest four, d0 to d3, are sealed. The hook's write of d7 reports an
// error after 50 ms, yet d7 is journaled and shows up in the export.
TEST_F(SealsTest, SealsTheOldestDocumentsAndKeepsWhatComesMeanwhile) {
  node_.create("ns");
  node_.write("ns", {"d0", "d1"});
  during_next_seal([&] {
    EXPECT_THAT(failure_of(node_->write(sample_write("ns", {"d7"}))),
                HasSubstr("seal_backlog (retry after 50ms; a seal for this namespace has been "
                          "running longer than 50ms"));
  });
  node_.write("ns", numbered_ids("d", 5, 2));

  const SharedView view = node_.view("ns");
  ASSERT_EQ(view->sealed().size(), 1);
  EXPECT_EQ(view->sealed()[0].record.doc_count, 4);
  EXPECT_EQ(view->next_position, 5);
  // The record of d0 and d1 is gone. That of d2 to d6 stays whole because d4 to d6 are unsealed,
  // and d7 makes six. After the restart d2 and d3 lie below position 5 and stay out of the tail,
  // which leaves 4.
  EXPECT_EQ(journaled("ns"), 6) << "only whole records are pruned";
  node_.restart();
  EXPECT_EQ(node_.view("ns")->tail.size(), 4);
  EXPECT_EQ(node_.exported_ids("ns"), numbered_ids("d", 8));
}

TEST_F(SealsTest, CutsSegmentsByDayAndDropsTheExpired) {
  node_.create("ns");
  for (const std::string& id : numbered_ids("day", 3)) {
    clock_.time.advance(24h);
    node_.write("ns", {id});
  }
  node_.seal_all("ns");
  const SharedView view = node_.view("ns");
  ASSERT_EQ(view->sealed().size(), 3);
  const uint64_t second_day = view->sealed()[1].record.segment.cluster_key;

  const uint64_t day_ms = 86'400'000;
  // The first bucket ends where the second starts. A cutoff of second_day - 1 doesn't cover its
  // last millisecond, so nothing is dropped; at second_day the bucket lies wholly before the
  // cutoff and its segment goes.
  EXPECT_EQ(must(node_->set_retention("ns", 0, second_day - 1)), 0);
  EXPECT_EQ(must(node_->set_retention("ns", day_ms, second_day)), 1);
  node_.restart();
  EXPECT_EQ(node_.exported_ids("ns"), (DocIds{"day1", "day2"}));
  clock_.time.advance(24h);
  node_.write("ns", {"day3"});
  node_.seal_all("ns");
  EXPECT_EQ(node_.exported_ids("ns"), (DocIds{"day2", "day3"}));
}

TEST_F(SealsTest, WhatIsTooMuchForOneSegmentGoesIntoSeveral) {
  node_.options().segment_capacity.sealed_bytes = 40;  // a sample document counts as 14
  node_.restart();
  node_.create("ns");
  WriteRequest write = sample_write("ns", {"d0", "d1", "d2", "d3", "d4"});
  write.documents[0].fields[0].second.append(100, 'x');
  write.documents[3].text.append(100, 'x');
  must(node_->write(std::move(write)));
  node_.seal_all("ns");
  // With their long values d0 and d3 each count more than 100, over the capacity of 40, and get a
  // segment alone instead of failing. Between them d1 and d2 add up to 28, and d4 is left over.
  EXPECT_EQ(sealed_doc_counts("ns"), (std::vector<uint64_t>{1, 2, 1, 1}));
  node_.restart();
  EXPECT_EQ(node_.exported_ids("ns"), numbered_ids("d", 5));
}

TEST_F(SealsTest, TheVectorsOfASegmentFitIntoOneLeaf) {
  // Room for two vectors of two dimensions. d0 and d2 fill it and d1 has no vector, so the cut
  // comes before d3.
  node_.options().segment_capacity.load.leaf_bytes = 2 * storage::leaf_entry_bytes(2);
  node_.restart();
  node_.create("ns");
  WriteRequest write = sample_write("ns", numbered_ids("d", 4));
  for (const size_t document : {0, 2, 3}) write.documents[document].vector = {1, 2};
  must(node_->write(std::move(write)));
  node_.seal_all("ns");
  EXPECT_EQ(sealed_doc_counts("ns"), (std::vector<uint64_t>{3, 1}));
}

TEST_F(SealsTest, ADeletionWaitsForTheRunningSeal) {
  node_.create("ns");
  node_.write("ns", {"old"});
  // Declared outside the hook because the destructor of a future from std::async waits for its
  // task. Inside, it would hold up the very seal that the task's deletion waits for.
  std::future<void> replaced;
  during_next_seal([&] {
    replaced = std::async(std::launch::async, [&] {
      must(node_->delete_namespace("ns", true));
      node_.create("ns");
      node_.write("ns", {"new"});
    });
    EXPECT_EQ(replaced.wait_for(200ms), std::future_status::timeout);
  });
  must(node_->seal("ns"));
  replaced.get();
  node_.restart();
  EXPECT_EQ(node_.exported_ids("ns"), DocIds{"new"});
}

TEST_F(SealsTest, AFailedBackgroundSealLatchesItsNamespaceOnly) {
  node_.create("good");
  plant_unsealable_document("ns");
  must(node_->start_sealer(1, 1));
  node_.write("ns", {"a", "b", "c"});
  while (must(node_->stats_snapshot()).at("seal_poisoned_namespaces") == 0)
    std::this_thread::sleep_for(1ms);

  // The refused d is not journaled, so the journal stays at 4, while the documents acknowledged
  // earlier can still be read. Deleting the namespace takes its latch away too.
  const Result<WriteAck> refused = node_->write(sample_write("ns", {"d"}));
  EXPECT_TRUE(!refused && refused.error().is<ServerError::SealPoisoned>());
  EXPECT_EQ(node_.exported_ids("ns"), (DocIds{"bad", "a", "b", "c"}));
  EXPECT_EQ(journaled("ns"), 4);
  node_.write("good", {"a"});
  must(node_->delete_namespace("ns", true));
  node_.create("ns");
  node_.write("ns", {"d"});
}

TEST_F(SealsTest, TheSweepDrainsDueTailsAtOnceAndRestingOnesAtTheSecondLook) {
  plant_unsealable_document("broken");
  // No sealer runs, so the seal is tried within this write and its failure is the write's own. It
  // sets no latch, as the count of 0 at the end shows.
  EXPECT_FALSE(node_->write(sample_write("broken", {"a", "b", "c"})));
  for (const char* name : {"backlog", "growing"}) node_.create(name);
  node_.write("backlog", numbered_ids("d", 22));
  node_.write("growing", {"a"});

  SealSweep sweep(*node_, 2s);
  const StopFlag never;
  sweep.pass(never);
  EXPECT_EQ(node_.view("backlog")->tail.size(), 2);
  sweep.pass(never);
  EXPECT_EQ(node_.view("growing")->tail.size(), 1) << "another thread has looked just now";
  // The new document restarts the rest: the pass 2 s later leaves the tail alone, and the one
  // after that finds it unchanged and seals it.
  node_.write("growing", {"b"});
  clock_.time.advance(2s);
  sweep.pass(never);
  EXPECT_EQ(node_.view("growing")->tail.size(), 2);
  clock_.time.advance(2s);
  sweep.pass(never);
  EXPECT_EQ(node_.view("growing")->tail.size(), 0);
  EXPECT_EQ(node_.view("backlog")->tail.size(), 0);
  EXPECT_EQ(must(node_->stats_snapshot()).at("seal_poisoned_namespaces"), 0);
}

TEST_F(SealsTest, TheSweepAddsNoSmallSegmentsToAThousandThatNothingMerges) {
  node_.create("ns");
  storage::RegionManifest manifest =
      must(storage::region_manifest::load(node_->storage(), NODE_REGION)).value();
  ++manifest.checkpoint_generation;
  for (uint64_t slot = 0; slot <= 1'000; ++slot)
    manifest.namespaces[0].segments.push_back(listed_segment(uint64_t{1} << 50, slot).record);
  storage::MetaBatch batch{.fill_in_dedup_root = true};
  batch.manifest.emplace(NODE_REGION, std::move(manifest));
  must(storage::commit_meta_batch(node_->storage(), batch));
  node_.restart();

  SealSweep sweep(*node_, 2s);
  const auto tail_after_rest = [&] {
    for (int i = 0; i < 2; ++i) {
      sweep.pass({});
      clock_.time.advance(2s);
    }
    return node_.view("ns")->tail.size();
  };
  node_.write("ns", {"a"});
  EXPECT_EQ(tail_after_rest(), 1);
  // A cutoff of 0 drops no segment, as no bucket ends by then. What changes is that the namespace
  // now has a retention, and with it the same small tail is sealed.
  must(node_->set_retention("ns", 1'000'000, 0));
  EXPECT_EQ(tail_after_rest(), 0);
}

class BucketSealsTest : public TwoNodesTest {
 protected:
  // The upload of a bundle comes after the segment is stored locally and before it is published,
  // so a failure here leaves the documents in the tail.
  static constexpr const char* PUT_BUNDLE = "put c/i/segments/";

  double latched_count() { return must(a_->stats_snapshot()).at("seal_poisoned_namespaces"); }
  // Creates namespaces whose first seal on the first node has failed. Each holds d0 to d3.
  void create_latched(const std::vector<std::string>& names) {
    a_.options().seal_threshold = 4;
    a_.restart();
    must(a_->start_sealer(1, 1));
    for (size_t i = 0; i < names.size(); ++i) {
      a_.create(names[i], CommitMode::S3);
      // Armed before the write, as the sealer may upload as soon as the fourth document is in. The
      // wait that ends each round keeps the failure from hitting the next namespace's seal.
      store_->fail_next(PUT_BUNDLE);
      a_.write(names[i], numbered_ids("d", 4));
      while (latched_count() == static_cast<double>(i)) std::this_thread::sleep_for(1ms);
    }
  }
};

TEST_F(BucketSealsTest, ASealThatSucceedsLiftsTheLatch) {
  create_latched({"ns"});
  EXPECT_TRUE(fails_as<ServerError::SealPoisoned>(a_->write(sample_write("ns", {"refused"}))));
  a_.seal_all("ns");
  EXPECT_EQ(latched_count(), 0);

  // Nor does a failure latch that comes after the publication.
  a_.restart();
  must(a_->start_sealer(1, 1));
  a_.write("ns", {"d4"});
  store_->fail_next("list c/i/ns/ns/wal/");
  a_.write("ns", numbered_ids("d", 3, 5));
  while (!a_.view("ns")->tail.empty()) std::this_thread::sleep_for(1ms);
  must(a_->seal("ns"));  // waits for the end of the other
  EXPECT_EQ(latched_count(), 0);
  a_.write("ns", {"d8"});
  EXPECT_EQ(in_bucket(), numbered_ids("d", 9));
}

TEST_F(BucketSealsTest, ALatchedFormerWriterNamesTheNewOne) {
  create_latched({"ns"});
  let_leases_lapse();
  b_.write("ns", {"b"});
  a_->refresh_roots();
  EXPECT_TRUE(fails_as<ServerError::NotWriter>(a_->write(sample_write("ns", {"refused"}))));
}

TEST_F(BucketSealsTest, AnUploadThatHangsKeepsNoOtherNamespaceLatched) {
  a_.options().seal_wait = 50ms;
  create_latched({"first", "second"});
  std::latch released(1);
  // Holds whichever upload comes first. The count can leave 2 only if the other namespace is
  // sealed meanwhile; with one seal after the other the loop below would not end.
  store_->before_next(PUT_BUNDLE, [&] { released.wait(); });
  const JobHandle sweep = must(start_seal_sweep(*a_, 1ms));
  while (latched_count() == 2) std::this_thread::sleep_for(1ms);
  released.count_down();
}

// Only its journal may have them, and in either mode a former writer waits for the seal.
TEST_F(BucketSealsTest, TheSweepSealsAtOnceWhatAnEarlierTenureHasLeft) {
  for (const CommitMode mode : {CommitMode::Memory, CommitMode::S3}) {
    a_.create("ns", mode);
    a_.write("ns", {"a1"});
    a_.restart();
    a_.write("ns", {"a2"});
    SealSweep sweep(*a_, 2s);
    sweep.pass({});
    EXPECT_EQ(in_bucket(), (DocIds{"a1", "a2"}));
    EXPECT_TRUE(a_.view("ns")->tail.empty());
    // Written in the present tenure, a3 gets no such haste: the next pass is the first to see it
    // and leaves it.
    a_.write("ns", {"a3"});
    clock_.advance(2s);
    sweep.pass({});
    EXPECT_EQ(a_.view("ns")->tail.size(), 1);
    must(a_->delete_namespace("ns", true));
  }
}

TEST_F(BucketSealsTest, DamagedTablesStopNoSeal) {
  a_.create("ns", CommitMode::Memory);
  for (const std::string& id : numbered_ids("d", 8)) write_segment(a_, {id});
  DocIds written = numbered_ids("d", 8);
  for (const std::string lane : {"d_doc", "t_post", "t_imp"}) {
    SCOPED_TRACE(lane);
    a_.write("ns", {lane});
    written.push_back(lane);
    // What this leaves behind has no bundle, and nothing lists it.
    store_->fail_next(PUT_BUNDLE);
    EXPECT_FALSE(a_->seal("ns"));
    // Moves what the failed seal has stored out of memory into tables, so that the lane has one to
    // damage.
    ASSERT_TRUE(a_->storage().flush_and_compact_data());
    storage::flip_a_byte_of(storage::table_of_lane(a_.directory(), lane));
    must(a_->seal("ns"));
    a_->hydrator_pass();
    EXPECT_EQ(a_.exported_ids("ns"), written);
  }
  EXPECT_EQ(in_bucket(), written);
}

// Every acknowledged document is there exactly once at every moment, in the tail or sealed.
TEST(SealsAtOnce, WritersExportsSealsAndDeletionsOfManyNamespaces) {
  constexpr size_t WRITES = 30;
  TestEngine node({.seal_threshold = 8, .seal_wait = 10min, .dedup_history = 5});
  must(node->start_sealer(2, 1));
  const DocIds names = numbered_ids("ns", 4);
  {
    const JobHandle sweep = must(start_seal_sweep(*node, 1ms));
    std::vector<std::future<void>> clients;
    for (const std::string& name : names) {
      clients.push_back(std::async(std::launch::async, [&] {
        node.create(name);
        for (size_t i = 0; i < WRITES; ++i) {
          node.write(name, numbered_ids("d", 3, 3 * i), std::to_string(i));
          // For i = 2 the write adds d6 to d8 and the export must show d0 to d8, even while a seal
          // moves some of them.
          ASSERT_EQ(node.exported_ids(name), numbered_ids("d", 3 * i + 3));
        }
      }));
    }
    for (size_t round = 0; round < 10; ++round) {
      node.create("brief");
      // Nine documents pass the threshold of 8, so the deletion can meet a running seal. The ids
      // move on by one each round: if r0 outlived round 0, the export of round 1, r1 to r9, would
      // show it.
      node.write("brief", numbered_ids("r", 9, round));
      ASSERT_EQ(node.exported_ids("brief"), numbered_ids("r", 9, round));
      must(node->delete_namespace("brief", true));
    }
    for (std::future<void>& client : clients) client.get();
  }
  node.restart();
  EXPECT_EQ(must(node->list_namespaces()).size(), names.size());
  for (const std::string& name : names)
    EXPECT_EQ(node.exported_ids(name), numbered_ids("d", 3 * WRITES));
}

}  // namespace
}  // namespace korvel::server
