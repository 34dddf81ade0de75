// The start of a node on a bucket: what must not end it, and what its jobs must not wait for.
#include <filesystem>

#include <gmock/gmock.h>

#include "objstore/s3_store.h"
#include "objstore/testing/s3_test_server.h"
#include "server/bucket/bucket_url.h"
#include "server/bucket/node_record.h"
#include "server/jobs/seal_sweep.h"
#include "server/testing/bucket_fixture.h"
#include "server/testing/engine_fixture.h"
#include "server/testing/silent_peer.h"
#include "storage/database/storage_db.h"
#include "storage/testing/unreadable_table.h"

namespace korvel::server {
namespace {

using ::testing::HasSubstr;
using Fault = objstore::S3TestServer::Fault;

// Counts the requests of an undisturbed restart, then restarts once for each of them with just
// that request failing. No step of the start can so be left out by mistake.
TEST(EngineOpenTest, NoSingleFailedRequestEndsAStart) {
  objstore::S3TestServer service;
  // Without a pause before the first retry, the many restarts below stay quick.
  const auto bucket = objstore::open_s3_store(service.config(), {.first_pause = {}}).value();
  TestEngine node(bucket_node_options("a"), {.store = bucket});
  node.create("ns", CommitMode::S3);
  node.write("ns", {"sealed"});
  node.seal_all("ns");
  // Left unsealed on purpose: the start then has to bring back one document from a segment and one
  // from the log.
  node.write("ns", {"logged"});

  // Drops the requests of the preparation, so that the next call counts those of the restart
  // alone.
  service.take_requests();
  node.restart();
  const size_t requests = service.take_requests().size();
  // Guards the loop, which would pass without testing anything if no requests were counted.
  EXPECT_GT(requests, 3);
  for (size_t i = 0; i < requests; ++i) {
    // For i = 2 the list is None, None, Unavailable: two requests succeed and the third fails.
    std::vector<Fault> faults(i, Fault::None);
    faults.push_back(Fault::Unavailable);
    service.fail_next(faults);
    const Status started = node.try_restart();
    ASSERT_TRUE(started) << "request " << i << ": " << started.error().message();
    // Starting isn't enough: a failure that was passed over in silence would show here as a
    // missing document.
    ASSERT_EQ(node.exported_ids("ns"), (DocIds{"sealed", "logged"}));
  }
}

TEST(EngineOpenTest, RefusesABucketThatHasLostItsNamespaces) {
  base::TempDir directory;
  const auto bucket_at = [&](std::string_view name) {
    return std::string(FILE_SCHEME) + directory.file(name);
  };
  EngineOptions options = bucket_node_options("a");
  options.bucket->bucket_url = bucket_at("own");
  TestEngine node(options);
  node.create("docs", CommitMode::S3);
  node.write("docs", {"sealed"});
  node.seal_all("docs");
  node.write("docs", {"journaled"});
  node.stop();

  // A directory that isn't mounted yet looks like this.
  node.options().bucket->bucket_url = bucket_at("empty");
  // The mark names the other bucket and a segment was uploaded, but the empty one has neither root
  // nor tombstone. The message must name both the namespace and the bucket.
  const std::string failure = failure_of(node.try_restart());
  EXPECT_THAT(failure, HasSubstr("namespace docs"));
  EXPECT_THAT(failure, HasSubstr(bucket_at("empty")));

  // The refused start must have left the directory as it was, including the document that is only
  // in the journal.
  node.options().bucket->bucket_url = bucket_at("own");
  node.restart();
  EXPECT_EQ(node.exported_ids("docs"), (DocIds{"sealed", "journaled"}));
  EXPECT_EQ(node.view("docs")->commit_mode, CommitMode::S3);

  // Deleted by another node, it is gone from the bucket too, but has left its tombstone.
  node.stop();
  options.bucket->bucket_url = bucket_at("own");
  // A second node with a directory of its own, which knows the namespace only from the bucket. Its
  // deletion removes the root while the first node is down.
  must(TestEngine(options)->delete_namespace("docs", true));
  // Succeeds by the tombstone alone, although the node still has the uploaded segment.
  node.restart();
  EXPECT_EQ(failure_of(node->view("docs")), "namespace docs not found");
}

TEST(EngineOpenTest, WithoutItsBucketANodeOnlyReads) {
  struct Case {
    const char* text;
    DocIds sealed;
    DocIds unsealed;
    // False removes the mark, so that only the bundle mappings of the segments can tell that the
    // node has a bucket.
    bool is_marked = true;
  };
  const Case cases[] = {
      {"it has only seen an empty namespace", {}, {}},
      {"nothing is uploaded yet", {}, {"u1", "u2"}},
      {"it has uploaded a segment", {"s1"}, {"u1"}},
      {"an older version has", {"s1"}, {"u1"}, false},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.text);
    base::TempDir directory;
    EngineOptions options = bucket_node_options("a");
    options.bucket->bucket_url = std::string(FILE_SCHEME) + directory.file("bucket");
    const std::optional<CasOptions> bucket = options.bucket;
    TestEngine node(options);
    node.create("docs", CommitMode::Memory);
    DocIds all = c.sealed;
    if (!c.sealed.empty()) node.write("docs", c.sealed);
    node.seal_all("docs");
    // Adds the id to the expected ones and writes it in one go. The id is also the key of the
    // write, by which the repetition further down is recognized.
    for (const std::string& id : c.unsealed) node.write("docs", {all.emplace_back(id)}, id);
    node.stop();
    if (!c.is_marked) std::filesystem::remove(node.directory() + "/bucket-url");

    node.options().bucket.reset();
    node.restart();
    EXPECT_EQ(node.exported_ids("docs"), all);
    // One call for each kind of change: none may get through while the node lacks its bucket.
    for (const std::string& failure : {failure_of(node->write(sample_write("docs", {"x"}))),
                                       failure_of(node->create_namespace("new", std::nullopt, 0)),
                                       failure_of(node->delete_namespace("docs", true)),
                                       failure_of(node->set_schema("docs", "")),
                                       failure_of(node->set_retention("docs", 0, UINT64_MAX))}) {
      EXPECT_THAT(failure, HasSubstr("without it the node only reads"));
    }
    SealSweep sweep(*node, std::chrono::seconds(0));
    // The sweeps must leave the tail alone as well. Whether they did shows once the bucket is
    // back.
    for (int i = 0; i < 3; ++i) sweep.pass({});

    node.options().bucket = bucket;
    node.restart();
    EXPECT_EQ(node.exported_ids("docs"), all);
    // The keys of the journaled writes have outlived both restarts, so repeating them adds no
    // document.
    for (const std::string& id : c.unsealed) EXPECT_TRUE(node.write("docs", {id}, id).deduplicated);
    node.seal_all("docs");
    // A new node with an empty directory gets everything from the bucket, which proves that the
    // last seal has uploaded the tail.
    EXPECT_EQ(TestEngine(options).exported_ids("docs"), all);
  }
}

TEST(EngineOpenTest, ANodeThatHasLeftItsBucketKeepsItsDataAndNeverReturns) {
  const base::TempDir bucket;
  EngineOptions options = bucket_node_options("a");
  options.bucket->bucket_url = std::string(FILE_SCHEME) + bucket.path();
  TestEngine node(options);
  node.create("docs", CommitMode::Memory);
  node.write("docs", {"sealed"});
  node.seal_all("docs");
  node.write("docs", {"journaled"});
  node.stop();
  // With the line break that a shell would leave.
  ASSERT_TRUE(base::replace_file(node.directory() + "/bucket-url", "none\n"));
  node.options().bucket.reset();
  node.restart();
  // Accepted, unlike in the test above: this directory no longer lacks a bucket, it has given it
  // up.
  node.write("docs", {"new"});
  node.seal_all("docs");
  node.restart();
  EXPECT_EQ(node.exported_ids("docs"), (DocIds{"sealed", "journaled", "new"}));
  node.options().bucket = options.bucket;
  // The bucket has never seen the document "new", so going back to it would lose that.
  EXPECT_THAT(failure_of(node.try_restart()), HasSubstr("has left its bucket"));
}

TEST(EngineOpenTest, ABucketInMemoryIsNewAtEachStart) {
  EngineOptions options = bucket_node_options("a");
  options.bucket->bucket_url = "mem:";
  TestEngine node(std::move(options));
  node.create("docs");
  node.write("docs", {"sealed"});
  node.seal_all("docs");
  // The segment has a mapping into a bucket that is now empty. The start succeeds because the
  // check skips buckets in memory.
  node.restart();
  EXPECT_EQ(node.exported_ids("docs"), (DocIds{"sealed"}));
  // All that it had is here, so the node goes on without it.
  node.options().bucket.reset();
  // The mark is "mem:" by now, so the node doesn't count as lacking its bucket and may write.
  node.restart();
  node.write("docs", {"local"});
  EXPECT_EQ(must(node->list_namespaces()).front()->doc_count(), 2);
}

TEST(EngineOpenTest, DamagedVectorsKeepNoDocumentFromBeingExported) {
  TestEngine node;
  node.create("docs");
  must(node->write({"docs", {sample_document("a", {1, 2})}}));
  node.seal_all("docs");
  // Brings the vectors into a table file, for there has to be one on disk to damage.
  ASSERT_TRUE(node->storage().flush_and_compact_data());
  node.stop();
  storage::flip_a_byte_of(storage::table_of_lane(node.directory(), "v_vec"));
  node.restart();
  EXPECT_EQ(node.exported_ids("docs"), DocIds{"a"});
  node.write("docs", {"b"});
  // Three dimensions where the namespace has two: the write must still be refused after the
  // damage.
  EXPECT_FALSE(node->write({"docs", {sample_document("c", {1, 2, 3})}}));
}

class JobsTest : public BucketTest {};

TEST_F(JobsTest, ASilentPeerHoldsUpNoNewsOfOtherWriters) {
  SilentPeer peer;
  // With the latest possible time in its record, the peer can't come to look out of date while the
  // test runs.
  put("c/i/nodes/peer",
      NodeRecord{.node = "peer", .addr = peer.address(), .wall_ms = UINT64_MAX}.encode());
  TestEngine writer(bucket_node_options("writer"), {.store = store_});
  writer.create("ns", CommitMode::S3);
  EngineOptions options = bucket_node_options("reader");
  options.p2p_hydration = true;
  // Longer than the 18 seconds of patience below. If the refresh had to wait for the hydrator, the
  // news would come too late and the test would fail.
  options.p2p_first_sign_wait = std::chrono::seconds(20);
  TestEngine reader(std::move(options), {.store = store_});

  writer.write("ns", {"fetched"});
  writer.seal_all("ns");
  EXPECT_EQ(reader->refresh_roots(), 1);
  must(reader->start_jobs());
  // From here on the hydrator is known to be waiting for the peer. Only news written after that
  // can show whether it holds up the refresh.
  ASSERT_TRUE(peer.is_asked(60'000)) << "for the segment";
  writer.write("ns", {"news"});
  writer.seal_all("ns");
  // Roots are looked at every 5 seconds.
  const auto patience = std::chrono::steady_clock::now() + std::chrono::seconds(18);
  while (reader.view("ns")->sealed().size() < 2 && std::chrono::steady_clock::now() < patience)
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_EQ(reader.view("ns")->sealed().size(), 2);
  // Ends the hydrator's wait, which the reader's destructor would otherwise have to sit out.
  peer.die();
}

}  // namespace
}  // namespace korvel::server
