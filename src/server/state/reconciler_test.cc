// Two nodes on one bucket, step by step: who takes over from whom, and what must be there then.
#include <atomic>
#include <functional>
#include <latch>
#include <thread>

#include <gmock/gmock.h>

#include "server/common/server_metrics.h"
#include "server/state/merges.h"
#include "server/testing/two_nodes_fixture.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

constexpr std::string_view SCHEMA = "syntax = \"proto3\"; message Doc { int64 year = 1; }";
// The store's hooks match requests by this text. It is the put that publishes the root of ns.
constexpr const char* PUT_ROOT = "put c/i/ns/ns/manifest";

// False if it takes so long that it never will.
bool is_reached(const std::latch& latch) {
  // Polls for up to 3000 times 10 ms, about 30 seconds, because a plain wait() would hang the
  // whole test if the latch were never reached.
  for (int i = 0; i < 3000; ++i) {
    if (latch.try_wait()) return true;
    std::this_thread::sleep_for(10ms);
  }
  return false;
}

using NodesTest = TwoNodesTest;

// One document is sealed and one is only in the log, so that both ways back from the bucket are
// covered, along with schema, analyzer version, mode and retention.
TEST_F(NodesTest, EverythingComesBackToAWipedDirectory) {
  must(a_->create_namespace("ns", CommitMode::S3, 3));
  const base::ContentDigest schema = must(a_->set_schema("ns", SCHEMA));
  must(write_vector(a_, "sealed", {1, 2}));
  a_.seal_all("ns");
  EXPECT_THAT(keys_under("c/i/ns/ns/wal/"), IsEmpty());
  // The retention is so long that neither document can expire during the test.
  must(a_->set_retention("ns", 1ULL << 50, 0));
  store_->take_requests();
  a_.write("ns", {"logged"});
  // An acknowledged write in S3 mode costs a single request.
  EXPECT_EQ(store_->take_requests().size(), 1);

  for (const bool text_in_bucket : {false, true}) {
    a_.options().text_locality_bucket = text_in_bucket;
    a_.restart_wiped();
    EXPECT_EQ(must(a_->text_elided_segment_count()), text_in_bucket);
    const std::vector<FetchedDocument> documents = a_.export_all("ns");
    ASSERT_EQ(documents.size(), 2);
    EXPECT_EQ(documents[0].text, "text of sealed");
    EXPECT_EQ(must(a_->get_schema("ns")), schema);
    const SharedView view = a_.view("ns");
    EXPECT_EQ(std::tuple(view->analyzer_version, view->commit_mode, view->ttl_ms),
              std::tuple(3, CommitMode::S3, 1ULL << 50));
    // The two dimensions were set by the sealed vector, so the restored node must refuse three.
    EXPECT_THAT(failure_of(write_vector(a_, "wide", {1, 2, 3})), HasSubstr("established 2"));
  }
}

// Of two segments only the older has vectors. Both are absent after the restarts, which shows who
// triggers a fetch and of what.
TEST_F(NodesTest, AnAbsentSegmentIsFetchedForWhoeverNeedsIt) {
  a_.create("ns", CommitMode::S3);
  must(write_vector(a_, "with", {1, 2}));
  a_.seal_all("ns");
  write_segment(a_, {"without"});
  // With a capacity and no peers nothing is fetched ahead of demand.
  a_.options().cache_capacity_bytes = 1 << 30;
  a_.restart_wiped();
  a_.restart();
  EXPECT_TRUE(fails_as<ServerError::NamespaceUnserveable>(a_->namespace_stats(*a_.view("ns"))));

  EXPECT_THAT(failure_of(write_vector(a_, "wide", {1, 2, 3})), HasSubstr("established 2"));
  // One fetch is enough: the dimension comes from the segment with vectors, and the one without is
  // left alone until the export below.
  EXPECT_EQ(a_->metrics().hydrations_total.value(), 1);
  EXPECT_EQ(a_.exported_ids("ns"), (DocIds{"with", "without"}));
}

TEST_F(NodesTest, AWriterThatReturnsBuildsOnWhatItsSuccessorWrote) {
  a_.create("ns", CommitMode::S3);
  a_.write("ns", {"a1"});
  EXPECT_EQ(failure_of(b_->write(sample_write("ns", {"refused"}))),
            "not the writer for ns (holder: a)");
  let_leases_lapse();
  // The takeover begins epoch 3, while the second number goes on from a1, which b found in the
  // log.
  EXPECT_EQ(b_.write("ns", {"b1"}).versions[0], (index::DocVersionId{3, 2}));
  EXPECT_TRUE(fails_as<ServerError::NotWriter>(a_->seal("ns")));
  let_leases_lapse();
  write_segment(a_, {"a2"});
  EXPECT_EQ(in_bucket(), (DocIds{"a1", "b1", "a2"}));
}

// The hook runs while a's put is on its way: a's lease lapses and b writes first. The put must
// then fail, and the repeat must be refused, since b holds the lease.
TEST_F(NodesTest, AWriterFrozenInAPutAcknowledgesNothingThatIsLost) {
  a_.create("ns", CommitMode::S3);
  store_->before_next(PUT_WAL, [&] {
    let_leases_lapse();
    b_.write("ns", {"b1"});
  });
  EXPECT_TRUE(fails_as<ServerError::RootRaced>(a_->write(sample_write("ns", {"late"}, "m"))));
  EXPECT_TRUE(fails_as<ServerError::NotWriter>(a_->write(sample_write("ns", {"late"}, "m"))));
  EXPECT_EQ(in_bucket(), DocIds{"b1"});
  // The same mutation id is new to b, because a's attempt never reached the bucket. So b writes
  // the document, and it must appear just once at the end.
  must(write_flushed(b_, {"late"}, "m"));
  let_leases_lapse();
  a_.write("ns", {"a1"});
  EXPECT_EQ(in_bucket(), (DocIds{"b1", "late", "a1"}));
}

// The seal is stopped right before its root is put, and b takes over meanwhile. Had a's root still
// counted, b1 could fall below the floor of a seal that knew nothing of it.
TEST_F(NodesTest, AWriterFrozenInASealCannotRaiseTheFloor) {
  a_.create("ns", CommitMode::Memory);
  a_.write("ns", {"a1", "a2"});
  store_->before_next(PUT_ROOT, [&] {
    let_leases_lapse();
    must(write_flushed(b_, {"b1"}));
  });
  EXPECT_TRUE(fails_as<ServerError::RootRaced>(a_->seal("ns")));
  a_.restart();
  EXPECT_EQ(a_.exported_ids("ns"), (DocIds{"a1", "a2", "b1"}));
  EXPECT_EQ(in_bucket(), (DocIds{"a1", "a2", "b1"}));
}

// The document journaled was never uploaded, so b takes over without it. From then on a must hide
// it, as hides_documents() describes, although its journal still has it.
TEST_F(NodesTest, AFormerWriterShowsWhatTheBucketHas) {
  a_.create("ns", CommitMode::Memory);
  must(write_flushed(a_, {"uploaded"}));
  a_.write("ns", {"journaled"});
  a_.restart();
  EXPECT_EQ(a_.exported_ids("ns"), (DocIds{"uploaded", "journaled"}));
  let_leases_lapse();
  must(write_flushed(b_, {"b1"}));
  // The second round restarts the node, as opening takes another path to the same view.
  for (const bool restarted : {false, true}) {
    if (restarted) a_.restart();
    a_->refresh_roots();
    EXPECT_EQ(a_.exported_ids("ns"), (DocIds{"uploaded", "b1"}));
  }
  let_leases_lapse();
  a_.write("ns", {"a1"});
  // Back as the writer, a counts its journal again. The document stands before b1 because its
  // epoch is lower.
  EXPECT_EQ(a_.exported_ids("ns"), (DocIds{"uploaded", "journaled", "b1", "a1"}));
}

// The put lands but its answer is lost, so a cannot know whether the version was used. It goes on
// in epoch 3 with number 2, and after the restart in epoch 4 with number 3.
TEST_F(NodesTest, ALostAnswerOrARestartBeginsANewEpoch) {
  a_.create("ns", CommitMode::S3);
  store_->lose_next_answer(PUT_WAL);
  EXPECT_FALSE(a_->write(sample_write("ns", {"unanswered"})));
  EXPECT_EQ(a_.write("ns", {"second"}).versions[0], (index::DocVersionId{3, 2}));
  a_.restart();
  EXPECT_EQ(a_.write("ns", {"third"}).versions[0], (index::DocVersionId{4, 3}));
  EXPECT_EQ(in_bucket(), (DocIds{"unanswered", "second", "third"}));
}

// Covers both kinds of doubt: first a root put that fails, then one whose answer is lost. After
// either, each document must be there exactly once.
TEST_F(NodesTest, APublicationInDoubtLosesAndRepeatsNothing) {
  a_.create("ns", CommitMode::Memory);
  a_.write("ns", {"a1"});
  store_->fail_next(PUT_ROOT);
  EXPECT_FALSE(a_->seal("ns"));
  a_.restart();
  a_.write("ns", {"a2"});
  store_->lose_next_answer(PUT_ROOT);
  EXPECT_FALSE(a_->seal("ns"));
  write_segment(a_, {"a3"});
  EXPECT_EQ(a_.exported_ids("ns"), (DocIds{"a1", "a2", "a3"}));
  EXPECT_EQ(in_bucket(), (DocIds{"a1", "a2", "a3"}));
}

// The root put fails, so the schema must not come back from the local database after the restart.
TEST_F(NodesTest, WhatWasNotPublishedIsNotCheckpointed) {
  a_.create("ns");
  store_->fail_next(PUT_ROOT);
  EXPECT_FALSE(a_->set_schema("ns", SCHEMA));
  a_.restart();
  EXPECT_EQ(must(a_->get_schema("ns")), std::nullopt);
}

TEST_F(NodesTest, ARenewalThatFailsWithinASealIsNoFailureThatLatches) {
  a_.create("ns", CommitMode::Memory);
  a_.write("ns", {"a1"});
  // Seven seconds make the lease due for renewal in the middle of the seal, and reading it then
  // fails. That ends this seal only: the next one succeeds.
  store_->before_next(PUT_WAL, [&] {
    clock_.advance(std::chrono::seconds(7));
    store_->fail_next("get c/i/ns/ns/lease");
  });
  EXPECT_TRUE(fails_as<ServerError::NotWriter>(a_->seal("ns")));
  a_.seal_all("ns");
  EXPECT_EQ(in_bucket(), DocIds{"a1"});
}

// In Memory mode the first attempt is kept locally though its upload fails. The repeat is
// recognized by its id, yet must still carry out the upload that it asks for.
TEST_F(NodesTest, ARepeatWithFlushUploadsWhatTheFirstAttemptDidNot) {
  a_.create("ns", CommitMode::Memory);
  store_->fail_next(PUT_WAL);
  EXPECT_FALSE(write_flushed(a_, {"a1"}, "m"));
  EXPECT_THAT(in_bucket(), IsEmpty());
  EXPECT_TRUE(must(write_flushed(a_, {"a1"}, "m")).deduplicated);
  EXPECT_EQ(in_bucket(), DocIds{"a1"});
}

// The documents of a stay in its journal, so b starts numbering at 1 again in epoch 3. The tail
// that a then seals has numbers that fall from 3 back to 1 between the epochs.
TEST_F(NodesTest, ASealLeavesNoDocumentUnderItsFloor) {
  a_.create("ns", CommitMode::Memory);
  a_.write("ns", {"a1", "a2", "a3"});
  must(write_vector(a_, "a4", {1}));
  let_leases_lapse();
  must(write_vector(b_, "b1", {1, 2}));
  must(write_flushed(b_, {"b2"}));
  let_leases_lapse();
  // The journal's (2, 1) to (2, 3) stand before the log's (3, 1) and (3, 2).
  a_.options().seal_threshold = 2;
  a_.restart();
  must(a_->seal("ns"));
  // Missing is a4: its vector has one dimension, while b1 in the bucket has two.
  EXPECT_EQ(in_bucket(), (DocIds{"a1", "a2", "a3", "b1", "b2"}));
  EXPECT_EQ(a_.view("ns")->vector_dim, 2);
}

TEST_F(NodesTest, AReaderFollowsSchemaSealsAndDeletion) {
  EXPECT_FALSE(b_->view("ns"));
  a_.create("ns", CommitMode::S3);
  store_->take_requests();
  // The absence noted by the first look still holds, so b answers without a request. Five seconds
  // later it looks again, finds the namespace and is refused as a writer.
  EXPECT_FALSE(b_->view("ns"));
  EXPECT_THAT(store_->take_requests(), IsEmpty());
  clock_.advance(5s);
  EXPECT_FALSE(b_->write(sample_write("ns", {"refused"})));

  const base::ContentDigest schema = must(a_->set_schema("ns", SCHEMA));
  a_.write("ns", {"a1"});
  EXPECT_EQ(b_->refresh_roots(), 1);
  EXPECT_EQ(must(b_->get_schema("ns")), schema);
  store_->take_requests();
  // With nothing new to find, both nodes together make one request.
  EXPECT_EQ(a_->refresh_roots() + b_->refresh_roots(), 0);
  EXPECT_EQ(store_->take_requests().size(), 1);

  a_.seal_all("ns");
  b_->hydrator_pass();
  EXPECT_EQ(b_.view("ns")->doc_count(), 1);
  must(b_->namespace_stats(*b_.view("ns")));
  must(a_->delete_namespace("ns", true));
  EXPECT_EQ(b_->refresh_roots(), 1);
  EXPECT_THAT(must(b_->list_namespaces()), IsEmpty());
}

TEST_F(NodesTest, TheRenewerKeepsWhatWasWrittenOrRecovered) {
  a_.create("ns", CommitMode::S3);
  a_.create("unwritten");
  a_.write("ns", {"a1"});
  // Nothing is written after the restart, so in the second round the renewer itself has to begin
  // the tenure of epoch 3. Ten passes of 3 seconds each must then keep that epoch.
  for (const uint64_t epoch : {2, 3}) {
    for (int pass = 0; pass < 10; ++pass) {
      a_->renew_leases();
      clock_.advance(3s);
    }
    a_->renew_leases();
    EXPECT_EQ(must(a_->namespace_names()).size(), 1);
    EXPECT_EQ(a_.view("ns")->epoch, epoch);
    EXPECT_FALSE(b_->write(sample_write("ns", {"refused"})));
    a_.restart();
  }
  must(a_->delete_namespace("ns", true));
  a_->renew_leases();
  // This succeeds only if the renewer has let go of the deleted namespace.
  b_.create("ns");
}

TEST_F(NodesTest, LeasesAreRenewedAndViewsRebuiltSideBySide) {
  a_.options().bucket->parallel_requests = 2;
  a_.restart();
  for (const char* name : {"one", "two"}) {
    a_.create(name, CommitMode::S3);
    a_.write(name, {"a1"});
  }
  // Each of the two requests waits for the other.
  const auto meet = [&](const std::function<void()>& work) {
    std::latch under_way(2);
    std::atomic<int> met = 0;
    for (const char* request : {"get c/i/ns/one/lease", "get c/i/ns/two/lease"}) {
      store_->before_next(request, [&] {
        under_way.count_down();
        met += is_reached(under_way);
      });
    }
    work();
    return met == 2;
  };
  clock_.advance(7s);
  EXPECT_TRUE(meet([&] { a_->renew_leases(); })) << "of running tenures";
  let_leases_lapse();
  EXPECT_TRUE(meet([&] { a_->renew_leases(); })) << "of lapsed ones";
  EXPECT_EQ(must(a_->namespace_names()).size(), 2);
  // At opening it is reconcile_at_open() that reads the two namespaces in parallel.
  EXPECT_TRUE(meet([&] { a_.restart(); }));
  EXPECT_EQ(a_.exported_ids("two"), DocIds{"a1"});
}

TEST_F(NodesTest, ATenureThatIsLongInBeginningHoldsUpNoRenewal) {
  // The jobs look twice a second.
  a_.options().bucket->lease_time = 1500ms;
  a_.options().bucket->renew_margin = 300ms;
  a_.restart();
  for (const char* name : {"one", "two"}) {
    a_.create(name, CommitMode::S3);
    a_.write(name, {"a1"});
  }
  let_leases_lapse();
  // Only one gets a new tenure here. That of two is left for the jobs to begin.
  a_.write("one", {"a2"});
  std::latch renewed(1);
  std::latch begun(1);
  store_->before_next("put c/i/ns/two/manifest", [&] {
    // Set from within the held put, so that it catches only a renewal of one that happens while
    // two is still waiting.
    store_->before_next("put c/i/ns/one/lease", [&] { renewed.count_down(); });
    clock_.advance(1s);
    EXPECT_TRUE(is_reached(renewed));
    begun.count_down();
  });
  must(a_->start_jobs());
  EXPECT_TRUE(is_reached(begun));
  // The jobs must end before the latches, which the hooks refer to, go out of scope.
  a_.stop();
}

// Each root that is read in the search takes 7 seconds, 14 in all, so the deletion has to renew
// its lease on the way.
TEST_F(NodesTest, ADeletionKeepsItsLeaseWhileItLooksForBranches) {
  for (const char* name : {"ns", "one", "two"}) a_.create(name);
  for (const char* request : {"get c/i/ns/one/manifest", "get c/i/ns/two/manifest"})
    store_->before_next(request, [&] { clock_.advance(7s); });
  must(a_->delete_namespace("ns", true));
}

TEST_F(NodesTest, ANamespaceCreatedAgainHasNothingOfTheDeletedOne) {
  a_.create("ns", CommitMode::S3);
  must(a_->set_schema("ns", SCHEMA));
  write_segment(a_, {"sealed"});
  a_.write("ns", {"logged"}, "m");
  EXPECT_TRUE(fails_as<ServerError::NotWriter>(b_->delete_namespace("ns", true)));
  EXPECT_EQ(failure_of(b_->create_namespace("ns", {}, 0)), "namespace ns already exists");
  let_leases_lapse();
  must(b_->delete_namespace("ns", true));
  b_.create("ns", CommitMode::S3);
  let_leases_lapse();

  // The first node has slept through both.
  EXPECT_FALSE(a_.write("ns", {"new"}, "m").deduplicated);
  EXPECT_EQ(must(a_->get_schema("ns")), std::nullopt);
  a_.restart();
  EXPECT_EQ(a_.exported_ids("ns"), DocIds{"new"});
  EXPECT_EQ(in_bucket(), DocIds{"new"});

  let_leases_lapse();
  must(b_->delete_namespace("ns", true));
  EXPECT_EQ(failure_of(a_->write(sample_write("ns", {"late"}))), "namespace ns not found");
  // No lease has lapsed since a's refused write, so a must not have kept the name's lease.
  b_.create("ns");
  EXPECT_THAT(in_bucket(), IsEmpty());
}

// The removal of the root fails, so the namespace still exists: it takes another write, keeps both
// documents and can be deleted by a second call.
TEST_F(NodesTest, ADeletionThatFailedKeepsTheDocumentsAndCanBeRepeated) {
  a_.create("ns", CommitMode::S3);
  a_.write("ns", {"a1"});
  store_->fail_next("remove c/i/ns/ns/manifest");
  EXPECT_FALSE(a_->delete_namespace("ns", true));
  a_.write("ns", {"a2"});
  EXPECT_EQ(in_bucket(), (DocIds{"a1", "a2"}));
  must(a_->delete_namespace("ns", true));
  a_.restart();
  EXPECT_FALSE(a_->view("ns"));
}

// The source has five documents and a seal threshold of two when it is branched. Later writes to
// either side must not show in the other.
TEST_F(NodesTest, ABranchHasAllOfItsSourceAndGoesItsOwnWay) {
  must(a_->create_namespace("ns", CommitMode::S3, 3));
  a_.write("ns", numbered_ids("d", 5));
  a_.options().seal_threshold = 2;
  a_.restart();
  must(a_->branch_namespace("ns", "fork"));
  EXPECT_TRUE(fails_as<ServerError::NotWriter>(b_->branch_namespace("ns", "other")));
  for (const char* target : {"ns", "fork"})
    EXPECT_THAT(failure_of(a_->branch_namespace("ns", target)), HasSubstr("already exists"));
  EXPECT_THAT(failure_of(a_->delete_namespace("ns", true)), HasSubstr("has live branches: fork —"));

  a_.write("ns", {"source"});
  write_segment(a_, {"d5"}, "fork");
  EXPECT_EQ(a_.view("fork")->analyzer_version, 3);
  EXPECT_EQ(in_bucket("ns").back(), "source");
  // The deletion refused above goes through now that fork has written a segment of its own. The
  // fork must still have d0 to d4 from its source, and d5.
  must(a_->delete_namespace("ns", true));
  EXPECT_EQ(in_bucket("fork"), numbered_ids("d", 6));
}

TEST_F(NodesTest, AnotherNodeMergesOnABorrowedLease) {
  a_.create("ns", CommitMode::S3);
  // Runs the merge with a low and a high threshold for streaming, so that three small segments
  // fall on either side of it.
  for (const uint64_t stream_min_docs : {1, 1000}) {
    b_.options().merge_stream_min_docs = stream_min_docs;
    b_.options().text_locality_bucket = true;
    for (int segment = 0; segment < 3; ++segment) {
      must(write_vector(a_, "v", {1, static_cast<float>(segment)}));
      a_.seal_all("ns");
    }
    const std::vector<FetchedDocument> before = a_.export_all("ns");
    b_.restart_wiped();
    EXPECT_FALSE(must(b_->merges().plan_merge(*b_.view("ns")))) << "the day is still hot";
    clock_.advance(5min);

    const SharedView view = must(b_->merges().borrow_lease("ns"));
    const storage::MergePlan plan = must(b_->merges().plan_merge(*view)).value();
    // Carrying out the same plan again must succeed without a second merge, as the counter below
    // shows.
    for (int attempt = 0; attempt < 2; ++attempt) must(b_->merges().execute_merge(plan));
    must(b_->merges().return_lease("ns"));
    EXPECT_EQ(b_->metrics().merges_total.value(), 1);
    ASSERT_EQ(b_.view("ns")->sealed().size(), 1);
    EXPECT_EQ(b_.view("ns")->sealed()[0].record.vector->count, before.size());

    // An empty write makes a the writer again, so that its export reads the segment that b merged.
    // Versions, texts and fields must be as before.
    a_.write("ns", {});
    EXPECT_TRUE(std::ranges::equal(a_.export_all("ns"), before, [](const auto& x, const auto& y) {
      return x.version == y.version && x.text == y.text && x.fields == y.fields;
    }));
  }
}

// A write under the borrowed lease makes it the node's own. Returning it after the merge must then
// not take it away, and b2 goes through at once.
TEST_F(NodesTest, AMergeKeepsALeaseThatItsNodeWritesUnder) {
  a_.create("ns", CommitMode::Memory);
  let_leases_lapse();
  must(b_->merges().borrow_lease("ns"));
  b_.write("ns", {"b1"});
  must(b_->merges().return_lease("ns"));
  must(write_flushed(b_, {"b2"}));
  EXPECT_EQ(in_bucket(), (DocIds{"b1", "b2"}));
}

TEST_F(NodesTest, ANamespaceFromBeforeTheBucketIsKeptAndPublished) {
  const std::optional<CasOptions> bucket = std::exchange(a_.options().bucket, std::nullopt);
  a_.restart_wiped();
  a_.create("ns");
  const base::ContentDigest schema = must(a_->set_schema("ns", SCHEMA));
  write_segment(a_, {"sealed"});
  a_.write("ns", {"journaled"});
  a_.options().bucket = bucket;
  a_.restart();
  EXPECT_EQ(a_->refresh_roots(), 0);
  // The bucket has no root for the name, but the local namespace still takes it.
  EXPECT_EQ(failure_of(a_->create_namespace("ns", {}, 0)), "namespace ns already exists");
  // The first change with a bucket publishes the namespace, including what was sealed and
  // journaled before. The other node can then read its schema.
  write_segment(a_, {"new"});
  a_.restart();
  EXPECT_EQ(a_.exported_ids("ns"), (DocIds{"sealed", "journaled", "new"}));
  EXPECT_EQ(must(b_->get_schema("ns")), schema);
}

// Although the lease has lapsed, a node with only the query role does not take it over, and the
// error still names the last holder.
TEST_F(NodesTest, ANodeWithoutTheRoleNamesTheWriter) {
  a_.create("ns");
  b_.options().roles = Roles{{"query"}};
  b_.restart();
  let_leases_lapse();
  EXPECT_EQ(failure_of(b_->write(sample_write("ns", {"x"}))), "not the writer for ns (holder: a)");
}

}  // namespace
}  // namespace korvel::server
