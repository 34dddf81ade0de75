/*
 * Drives CasState through several nodes that share the fixture's bucket and hand-moved clock. Node
 * a creates "docs" under epoch 1. A test then makes a request fail, loses its answer, or runs a
 * rival's steps just before it goes out, which is how a process that froze in mid-call is played.
 * Checked afterwards are the error the former writer gets, the keys left in the bucket, and what a
 * newly started node reads back. Since time passes through clock_.advance(), limits are tested to
 * the millisecond.
 */
#include "server/bucket/cas_state.h"

#include <atomic>
#include <latch>
#include <thread>

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "base/hash.h"
#include "base/result.h"
#include "server/bucket/bucket_gc.h"
#include "server/testing/bucket_fixture.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::StartsWith;

constexpr CommitMode S3 = CommitMode::S3;
constexpr CommitMode MEMORY = CommitMode::Memory;
// The store's hooks match a request by its beginning, so "put " + WAL catches the next put of a
// log object whatever its epoch and number.
const std::string WAL = "c/i/ns/docs/wal/";
const std::string ROOT = "c/i/ns/docs/manifest";

// Both numbers are padded to 20 digits, the length of the largest uint64_t, so the order of keys
// in a listing is the order of epochs and then of numbers.
std::string wal_key(uint64_t epoch, uint64_t seq) {
  return fmt::format("{}{:020}.{:020}", WAL, epoch, seq);
}

// "1.5 1.6 2.7"
std::string identities(const BucketNamespace& found) {
  // An empty tail gives "", which tests compare with as "nothing is visible".
  std::string text;
  for (const TailDoc& doc : found.wal_docs)
    text += fmt::format("{}{}.{}", text.empty() ? "" : " ", epoch_of(doc), seq_of(doc));
  return text;
}

// Node a has created "docs" under epoch 1.
class CasStateTest : public BucketTest {
 protected:
  // The documents are minted under the same epoch that the append claims; a test that needs the
  // two to differ goes through put_wal().
  Status append(CasState& node, uint64_t epoch, CommitMode mode, uint64_t first, uint64_t last) {
    return node.append_wal("docs", epoch, mode, sample_batch(epoch, first, last));
  }
  // Writes straight into the bucket, past lease and buffer, so a test can place objects of epochs
  // that no node has held.
  void put_wal(uint64_t epoch, uint64_t seq, std::vector<std::string> batches) {
    put(wal_key(epoch, seq), encode_wal_object(epoch, seq, batches));
  }
  // Node a publishes one segment with the documents below `next_position`.
  Status seal(uint64_t next_position) {
    // The one segment is the same whatever the position, so seals differ in next_position alone.
    published_.segments = std::span(segments_).first(1);
    published_.next_position = next_position;
    // The new version becomes the one that the next seal replaces. After a failure the old one
    // stays, so a test can call seal() again and repeat the same swap.
    KORVEL_TRY_ASSIGN(published_.replaces, a_->publish_root("docs", published_));
    return {};
  }
  BucketNamespace take_over() {
    // The lease has to lapse first, or b would be refused while a holds it. Reading with the new
    // epoch then makes the root b's own, and from there on a swap by a fails.
    clock_.advance(PAST_THE_LEASE);
    return must(b_->read_namespace("docs", must(b_->ensure_writer("docs", S3, 0))));
  }
  BucketNamespace look(const std::string& name = "docs") {
    // A new node each time, so nothing is answered from memory, and no epoch, so the reading
    // leaves lease and root as they are.
    return must(start_node("bystander")->read_namespace(name, std::nullopt));
  }
  void remove(CasState& node, uint64_t epoch) {
    must(node.publish_tombstone("docs", epoch));
    must(node.finish_deletion("docs", epoch));
  }

  // The order of these members matters: create() below uses a_ while the fixture is being built.
  // The small flush_bytes lets a few dozen documents fill a's buffer.
  const std::unique_ptr<CasState> a_ = start_node("a", {.flush_bytes = 1000});
  const std::unique_ptr<CasState> b_ = start_node("b");
  // Holds the version of the root just created, so a first seal() replaces that root.
  RootPublication published_ = create(*a_, "docs");
  const std::vector<SealedSegment> segments_ = {listed_segment(7, 2), listed_segment(3, 9),
                                                listed_segment(7, 1)};
};

// Tenure

TEST_F(CasStateTest, AFreshLeaseCostsNoRequest) {
  // A lease is fresh for 6000 ms. One millisecond before that, ensure_writer() and a buffered
  // append cost nothing, and an append in s3 mode costs its own put but no request for the lease.
  clock_.advance(5999ms);
  store_->take_requests();
  EXPECT_EQ(must(a_->ensure_writer("docs", S3, 1)), 1u);
  must(append(*a_, 1, MEMORY, 1, 1));
  must(append(*a_, 1, S3, 2, 2));
  EXPECT_THAT(store_->take_requests(), ElementsAre("put " + wal_key(1, 0)));

  // Now 6000 ms old, the lease is renewed by a read and a conditional put. The epoch stays 1,
  // since the tenure goes on.
  clock_.advance(1ms);
  EXPECT_EQ(must(a_->ensure_writer("docs", S3, 1)), 1u);
  EXPECT_THAT(store_->take_requests(),
              ElementsAre("get c/i/ns/docs/lease", "put c/i/ns/docs/lease"));
  EXPECT_EQ(failure_of(b_->ensure_writer("docs", S3, 0)), "not the writer for docs (holder: a)");
  // A refusal leaves nothing behind at b that would count as a lease.
  EXPECT_THAT(b_->leased_namespaces(), IsEmpty());
}

// The renewal takes 7999 ms to reach the bucket, and the lease is good for 8000 ms from the moment
// before it was sent. Counted from the answer instead, a would believe in it for almost 8 s too
// long.
TEST_F(CasStateTest, ALeaseCountsFromBeforeItWasAskedFor) {
  clock_.advance(7s);
  store_->before_next("put c/i/ns/docs/lease", [&] { clock_.advance(7999ms); });
  must(a_->ensure_writer("docs", S3, 1));
  EXPECT_TRUE(a_->holds_lease("docs"));
  clock_.advance(1ms);
  EXPECT_FALSE(a_->holds_lease("docs"));
}

// The put was stored although a saw it fail. On the second call a finds its own lease with the
// epoch it already had, so there is no doubt about who writes.
TEST_F(CasStateTest, ARenewalWhoseAnswerIsLostKeepsTheEpoch) {
  clock_.advance(7s);
  store_->lose_next_answer("put c/i/ns/docs/lease");
  EXPECT_FALSE(a_->ensure_writer("docs", S3, 1));
  EXPECT_EQ(must(a_->ensure_writer("docs", S3, 1)), 1u);
}

// Here the lost put carried a new epoch, 5, which a can't know to have been stored or not. It
// gives up epoch 1, and the next tenure begins at 6, above the trace that the put left, though the
// floor asked for is 1.
TEST_F(CasStateTest, AStepToAHigherEpochWhoseAnswerIsLostEndsTheTenure) {
  store_->lose_next_answer("put c/i/ns/docs/lease");
  EXPECT_FALSE(a_->ensure_writer("docs", S3, 5));
  EXPECT_FALSE(append(*a_, 1, S3, 1, 1));
  EXPECT_EQ(must(a_->ensure_writer("docs", S3, 1)), 6u);
}

// The same node name isn't enough to go on with epoch 1: the earlier process might still be
// running. What it acknowledged remains visible beside the new epoch's documents.
TEST_F(CasStateTest, ARestartedProcessBeginsAnEpochOfItsOwn) {
  must(append(*a_, 1, S3, 1, 2));
  const auto restarted = start_node("a");
  EXPECT_EQ(must(restarted->ensure_writer("docs", S3, 1)), 2u);
  must(append(*restarted, 2, S3, 3, 3));
  EXPECT_EQ(identities(look()), "1.1 1.2 2.3");
}

// With the lease gone, the next epoch is derived from the other traces: a log object of epoch 6
// leads to 7, a tombstone of epoch 20 to 21.
TEST_F(CasStateTest, EpochsGoOnWhenTheLeaseIsLost) {
  must(store_->remove("c/i/ns/docs/lease"));
  put_wal(6, 0, {sample_batch(6, 1, 1)});
  EXPECT_EQ(must(b_->ensure_writer("docs", S3, 0)), 7u);
  must(store_->remove("c/i/ns/docs/lease"));
  must(write_tombstone(bucket_, "docs", {20, 0}));
  EXPECT_EQ(must(start_node("c")->ensure_writer("docs", S3, 0)), 21u);
}

// b takes over without the clock moving. The buffered batch is dropped rather than uploaded, which
// memory mode allows, and releasing a name never held succeeds.
TEST_F(CasStateTest, AReleasedLeaseIsFreeAtOnceAndItsBufferAbandoned) {
  must(append(*a_, 1, MEMORY, 1, 1));
  must(a_->release_writer("docs"));
  must(a_->release_writer("never-touched"));
  EXPECT_FALSE(a_->flush_namespace("docs", 1));
  EXPECT_EQ(must(b_->ensure_writer("docs", S3, 0)), 2u);
  EXPECT_THAT(keys_under(WAL), IsEmpty());
}

// Half a lease is 5000 ms: at 4999 ms the old answer still stands, at 5000 ms the lease is read
// again. forget_holder() forces that reading at once.
TEST_F(CasStateTest, TheHolderIsRememberedForHalfALease) {
  EXPECT_EQ(must(b_->holders().writer_holder("docs")), "a");
  must(a_->release_writer("docs"));
  must(b_->ensure_writer("docs", S3, 0));
  clock_.advance(4999ms);
  EXPECT_EQ(must(b_->holders().writer_holder("docs")), "a");
  clock_.advance(1ms);
  EXPECT_EQ(must(b_->holders().writer_holder("docs")), "b");
  must(store_->remove("c/i/ns/docs/lease"));
  b_->holders().forget_holder("docs");
  EXPECT_EQ(must(b_->holders().writer_holder("docs")), std::nullopt);
}

// The log

TEST_F(CasStateTest, AWriterThatFrozeBeforeItsPutAcknowledgesNothing) {
  // Document 1.1 is in object 0 before the takeover, so it lies below the fence that b's lease
  // sets.
  must(append(*a_, 1, S3, 1, 1));
  // While a's second put is held back, b takes over and sees 1.1 alone. The put then lands as
  // object 1 of epoch 1, beyond the fence, so a must ask for the lease again before it may
  // acknowledge.
  store_->before_next("put " + WAL, [&] { EXPECT_EQ(identities(take_over()), "1.1"); });
  EXPECT_EQ(failure_of(append(*a_, 1, S3, 2, 2)), "not the writer for docs (holder: b)");
  must(append(*b_, 2, S3, 2, 2));
  // The late object does lie in the bucket; it is the fence that keeps its document out of the
  // reading below, where b's own 2.2 appears instead.
  EXPECT_THAT(keys_under(WAL), ElementsAre(wal_key(1, 0), wal_key(1, 1), wal_key(2, 0)));
  EXPECT_EQ(identities(look()), "1.1 2.2");
}

// The same race in memory mode: flush_namespace() promises that batches are stored for good, so it
// too has to confirm the lease after its put.
TEST_F(CasStateTest, AFlushBeyondTheFenceFails) {
  must(append(*a_, 1, MEMORY, 1, 1));
  store_->before_next("put " + WAL, [&] { take_over(); });
  EXPECT_EQ(failure_of(a_->flush_namespace("docs", 1)), "not the writer for docs (holder: b)");
  EXPECT_EQ(identities(look()), "");
}

// The object was stored, but a can't tell, so the write fails and the tenure ends with it. A
// failed write may therefore still turn up: the next tenure reads 1.1 from the log.
TEST_F(CasStateTest, APutInDoubtEndsTheTenure) {
  store_->lose_next_answer("put " + WAL);
  EXPECT_EQ(failure_of(append(*a_, 1, S3, 1, 1)),
            "internal: s3-mode WAL PUT failed (the write fails WITH it — QX-001): object-store "
            "error: injected");
  EXPECT_FALSE(a_->holds_lease("docs"));
  EXPECT_THAT(failure_of(append(*a_, 1, S3, 1, 1)), StartsWith("not the writer"));

  EXPECT_EQ(must(a_->ensure_writer("docs", S3, 1)), 2u);
  // Holding the lease again doesn't revive epoch 1; the caller must first rebuild its view under
  // epoch 2.
  EXPECT_THAT(failure_of(append(*a_, 1, S3, 1, 1)), StartsWith("not the writer"));
  EXPECT_EQ(identities(must(a_->read_namespace("docs", 2))), "1.1");
}

// Document 1.1 was buffered when the lease lapsed, and is given up with its epoch. Uploading it
// under epoch 2 would slip it into a log that the new tenure's view was not built from.
TEST_F(CasStateTest, ABufferIsNeverPutUnderAnotherEpoch) {
  must(append(*a_, 1, MEMORY, 1, 1));
  clock_.advance(PAST_THE_LEASE);
  EXPECT_EQ(must(a_->ensure_writer("docs", MEMORY, 1)), 2u);
  EXPECT_FALSE(a_->flush_namespace("docs", 1));
  must(append(*a_, 2, MEMORY, 2, 2));
  must(a_->flush_namespace("docs", 2));
  EXPECT_THAT(keys_under(WAL), ElementsAre(wal_key(2, 0)));
  EXPECT_EQ(identities(look()), "2.2");
}

// The age of a buffer is that of its oldest batch: at 1000 ms both batches go up, though the
// second is 1 ms old. The flush that follows finds nothing left and puts no second object.
TEST_F(CasStateTest, ABufferIsUploadedWhenOldOrFull) {
  must(append(*a_, 1, MEMORY, 1, 1));
  clock_.advance(999ms);
  must(append(*a_, 1, MEMORY, 2, 2));
  a_->flush_due();
  EXPECT_THAT(keys_under(WAL), IsEmpty());
  clock_.advance(1ms);
  a_->flush_due();
  must(a_->flush_namespace("docs", 1));
  EXPECT_THAT(keys_under(WAL), ElementsAre(wal_key(1, 0)));

  // These 38 documents exceed flush_bytes, so the append itself uploads them and no flush is
  // called for.
  must(append(*a_, 1, MEMORY, 3, 40));
  EXPECT_EQ(look().wal_docs.size(), 40u);
}

// Object 0 may have been stored, and here it was, so its number isn't used again. Object 1 carries
// the failed batch together with the new one, and the reader shows document 1.1 once although two
// objects hold it.
TEST_F(CasStateTest, AFailedFlushIsRepeatedUnderTheNextNumber) {
  must(append(*a_, 1, MEMORY, 1, 1));
  store_->lose_next_answer("put " + WAL);
  EXPECT_EQ(failure_of(a_->flush_namespace("docs", 1)),
            "internal: WAL object PUT failed: object-store error: injected");
  must(append(*a_, 1, MEMORY, 2, 2));
  must(a_->flush_namespace("docs", 1));
  EXPECT_EQ(must(store_->get(wal_key(1, 1))),
            encode_wal_object(1, 1, std::vector{sample_batch(1, 1, 1), sample_batch(1, 2, 2)}));
  EXPECT_EQ(identities(look()), "1.1 1.2");
}

TEST_F(CasStateTest, FlushesAtOnceEachVouchForTheirOwnBatches) {
  std::atomic<uint64_t> next_seq = 1;
  // Puts numbered 0, 3, 6 and so on up to 57 fail, so failed and successful uploads alternate
  // among the three threads.
  for (int i = 0; i < 20; ++i) store_->fail_next("put " + wal_key(1, 3 * i));
  const auto write = [&] {
    for (int i = 0; i < 30; ++i) {
      const uint64_t seq = next_seq++;
      must(append(*a_, 1, MEMORY, seq, seq));
      // A failed flush promises nothing, and its batch stays buffered for a later one. A
      // successful flush must cover the caller's own document even if another thread's upload
      // carried it.
      if (!a_->flush_namespace("docs", 1)) continue;
      EXPECT_THAT(look().wal_docs, Contains(::testing::ResultOf(seq_of, seq)));
    }
  };
  const std::jthread writers[] = {std::jthread(write), std::jthread(write), std::jthread(write)};
}

TEST_F(CasStateTest, AnUploadThatIsNotAnsweredHoldsUpItsOwnNamespaceOnly) {
  create(*a_, "other");
  must(append(*a_, 1, MEMORY, 1, 1));
  must(a_->append_wal("other", 1, MEMORY, sample_batch(1, 1, 1)));
  clock_.advance(1s);
  std::latch uploaded(1);
  std::latch released(1);
  // Holds the upload of "docs" just before its put, and adds a second batch meanwhile, which the
  // upload under way doesn't contain.
  store_->before_next("put " + WAL, [&] {
    must(append(*a_, 1, MEMORY, 2, 2));
    clock_.advance(1s);  // now that is due as well
    released.wait();
  });
  store_->before_next_answer("put c/i/ns/other/wal/", [&] { uploaded.count_down(); });
  // Declared after the latches and therefore destroyed before them, so the job's hooks can't touch
  // a latch that is gone.
  const JobHandle flushes = must(a_->spawn_wal_flush());
  uploaded.wait();
  EXPECT_THAT(keys_under(WAL), IsEmpty());

  // This flush must wait for the upload under way and then see to the second batch as well;
  // returning after the first alone would leave 1.2 out.
  const std::jthread writer([&] {
    must(a_->flush_namespace("docs", 1));
    EXPECT_EQ(identities(look()), "1.1 1.2");
  });
  released.count_down();
}

// 65,537 batches are one more than 2^16. With flush_bytes at its maximum no append uploads
// anything, so a single flush has to spread them over two objects.
TEST_F(CasStateTest, MoreBatchesThanAnObjectHoldsAreSplit) {
  const auto node = start_node("a", {.flush_bytes = UINT64_MAX});
  const uint64_t epoch = must(node->ensure_writer("docs", MEMORY, 0));
  for (uint64_t seq = 1; seq <= 65'537; ++seq) must(append(*node, epoch, MEMORY, seq, seq));
  must(node->flush_namespace("docs", epoch));
  EXPECT_EQ(keys_under(WAL).size(), 2u);
  EXPECT_EQ(look().wal_docs.size(), 65'537u);
}

// The append succeeds although the upload it sets off fails, for the batch is still buffered.
// Refusal begins when this has lasted 10000 ms, not at 9999 ms, and ends once flush_due() has run.
TEST_F(CasStateTest, WritesAreShedWhileAFullBufferKeepsFailing) {
  store_->fail_next("put " + WAL);
  must(append(*a_, 1, MEMORY, 1, 40));
  clock_.advance(9999ms);
  must(a_->flush_tuning("docs"));
  clock_.advance(1ms);
  EXPECT_EQ(failure_of(a_->flush_tuning("docs")),
            "overloaded: wal_flush (retry after 1000ms; flush_interval=1000ms (serve "
            "--wal-flush-ms), flush_bytes=1000, backpressure_after=10000ms)");
  a_->flush_due();
  must(a_->flush_tuning("docs"));
}

TEST_F(CasStateTest, ReplayBeginsAtTheRootAndRefusesRelabelledBatches) {
  must(seal(100));
  // The root covers everything below 100. The first batch is skipped whole, and of the second, 98
  // to 101, documents 100 and 101 remain.
  put_wal(1, 0, {sample_batch(1, 90, 99), sample_batch(1, 98, 101)});
  // One object, two batches: 102 was minted under epoch 4 and is refused with a warning, while 103
  // matches the object's epoch and is kept. A mismatch costs the batch, not the object.
  put_wal(5, 0, {sample_batch(4, 102, 102), sample_batch(5, 103, 103)});
  ::testing::internal::CaptureStderr();
  EXPECT_EQ(identities(look()), "1.100 1.101 5.103");
  EXPECT_THAT(::testing::internal::GetCapturedStderr(),
              ::testing::AllOf(HasSubstr("under epoch 5 but its documents were minted under 4."),
                               HasSubstr("1 relabelled WAL batch(es) refused in docs")));

  // An object that can't be decoded fails the whole reading, since skipping it could hide
  // acknowledged documents.
  put(wal_key(5, 1), "nonsense");
  EXPECT_EQ(failure_of(b_->read_namespace("docs", std::nullopt)),
            "internal: corrupt WAL object: header (" + wal_key(5, 1) + ")");
}

TEST_F(CasStateTest, ClosingALogFencesItAndRemovesWhatCameLate) {
  for (const std::string& key :
       {wal_key(1, 6), wal_key(1, 7), wal_key(2, 0), wal_key(2, 3), WAL + "2.x"})
    put(key, "");
  // The fence {1, 7} shuts out numbers from 7 on in epoch 1, so object 1.7 goes and 1.6 stays. The
  // result is the fence for epoch 2: its highest number is 3, hence 4. The malformed key doesn't
  // count.
  EXPECT_EQ(must(close_wal(bucket_, "docs", {.epoch = 2, .prior_fence = {1, 7}})), 4u);
  // The result above serves as the next prior fence. Objects 2.0 and 2.3 lie below it and stay,
  // and epoch 3 has no objects yet, hence 0.
  EXPECT_EQ(must(close_wal(bucket_, "docs", {.epoch = 3, .prior_fence = {2, 4}})), 0u);
  std::vector<std::string> left;
  for (const WalKey& object : must(list_wal(bucket_, "docs", ""))) left.push_back(object.key);
  EXPECT_EQ(left, (std::vector{wal_key(1, 6), wal_key(2, 0), wal_key(2, 3)}));
}

TEST_F(CasStateTest, ASealDuringAReadHidesNothing) {
  must(append(*a_, 1, S3, 1, 2));
  must(append(*a_, 1, S3, 3, 3));
  // The reader has listed the log when the seal moves documents 1 and 2 into the root and
  // truncation removes their object. Because the root is read after the log, it shows
  // next_position 3 and accounts for them; an earlier root would have left them out of both.
  store_->before_next("get " + WAL, [&] {
    must(seal(3));
    must(a_->truncate_wal("docs", 1, 3));
  });
  const BucketNamespace found = look();
  EXPECT_EQ(found.root->next_position, 3u);
  EXPECT_EQ(identities(found), "1.3");
}

TEST_F(CasStateTest, TruncationFetchesOnlyStrangersAndSparesLaterEpochs) {
  must(append(*a_, 1, S3, 90, 99));
  must(append(*a_, 1, S3, 100, 100));
  // The range 1 to 0 is an empty batch; neither truncation below makes a request for an object of
  // it.
  must(append(*a_, 1, S3, 1, 0));
  put_wal(0, 0, {sample_batch(0, 1, 5)});
  put_wal(2, 0, {sample_batch(2, 1, 5)});
  store_->take_requests();
  must(a_->truncate_wal("docs", 1, 100));
  must(a_->truncate_wal("docs", 1, 101));
  // The writer knows what its own objects hold, so it fetches just 0.0, which it didn't write. The
  // watermark is exclusive: at 100 the object with 90 to 99 goes, and the one with 100 waits for
  // 101. Object 2.0 stays, being of a later epoch.
  EXPECT_THAT(store_->take_requests(),
              ElementsAre("list " + WAL, "get " + wal_key(0, 0), "remove " + wal_key(0, 0),
                          "remove " + wal_key(1, 0), "list " + WAL, "remove " + wal_key(1, 1)));
}

// Roots

TEST_F(CasStateTest, ARootResolvesToWhatWasPublished) {
  EXPECT_EQ(look().root->stats, StatsSnapshot{});
  EXPECT_EQ(look().root->next_position, 0u);
  const std::vector<manifest::PartRecord> parts = {{{"table"}, "blob"}};
  published_.segments = segments_;
  published_.next_position = 31;
  published_.buckets = {{7, parts}, {8, parts}};
  published_.ttl_ms = 500;
  published_.analyzer_version = 0;
  published_.stats = StatsSnapshot::of({30, 90, 0, 0}, 3);
  published_.schema = "descriptor";
  published_.replaces = must(a_->publish_root("docs", published_));

  const ResolvedRoot root = *look().root;
  EXPECT_EQ(root.version, published_.replaces);
  EXPECT_EQ(must(b_->root_token("docs")), root.version.token);
  // Segments come back ordered by bucket and then by their second number, not as they were
  // published.
  EXPECT_THAT(root.segments, ElementsAre(segments_[1], segments_[2], segments_[0]));
  // The buckets follow the segments: 3 has a segment but no parts and appears empty, while 8 has
  // parts but no segment and is dropped.
  EXPECT_EQ(root.buckets, (PartBuckets{{3, {}}, {7, parts}}));
  EXPECT_EQ(std::tuple(root.incarnation, root.writer_epoch, root.next_position, root.ttl_ms),
            std::tuple(1u, 1u, 31u, 500u));
  EXPECT_EQ(root.analyzer_version, 4u);
  EXPECT_EQ(root.commit_mode, S3);
  EXPECT_EQ(root.stats, published_.stats);
  EXPECT_EQ(root.schema, "descriptor");
}

// next_position must outlast the segments, or positions already used would be given out again. The
// fork, whose own tenure began at epoch 2 or later, also keeps the source's writer_epoch of 1.
TEST_F(CasStateTest, ARootThatHasLostItsSegmentsKeepsItsFloor) {
  must(seal(31));
  published_.segments = {};
  published_.replaces = must(a_->publish_root("docs", published_));
  must(a_->branch("docs", "fork", must(a_->ensure_writer("fork", S3, 2))));
  for (int run = 0; run < 2; ++run) must(bucket_gc::collect(bucket_, clock_, 0ms));
  for (const char* name : {"docs", "fork"}) {
    const ResolvedRoot root = *look(name).root;
    EXPECT_THAT(root.segments, IsEmpty());
    EXPECT_THAT(root.buckets, IsEmpty());
    EXPECT_EQ(std::tuple(root.next_position, root.writer_epoch), std::tuple(31u, 1u));
  }
}

// The reader holds a root whose tree is collected before it can fetch it. The missing tree means
// that the root is out of date, so the reading starts again and finds position 2.
TEST_F(CasStateTest, ATreeThatIsReplacedAndCollectedDuringAReadIsReadAnew) {
  must(seal(1));
  const auto replace_and_collect = [&] {
    must(seal(2));
    for (int run = 0; run < 2; ++run) must(bucket_gc::collect(bucket_, clock_, 0ms));
  };
  store_->before_next("get c/i/ns/docs/tree/", replace_and_collect);
  EXPECT_EQ(look().root->next_position, 2u);
}

TEST_F(CasStateTest, SchemaAndStatisticsArePutAgainOnlyIfLost) {
  published_.schema = "descriptor";
  must(seal(1));
  store_->take_requests();
  must(seal(2));
  EXPECT_THAT(store_->take_requests(), Not(Contains(StartsWith("put c/i/s"))));

  // The schema's key is the hash of its content, so the test can find and remove it.
  must(store_->remove("c/i/schema/" + base::blake3("descriptor").to_hex()));
  const ResolvedRoot damaged = *look().root;
  EXPECT_TRUE(damaged.schema_missing);
  // This version comes from the reading that noticed the loss, which is how publish_root() learns
  // that the schema must be put again.
  published_.replaces = damaged.version;
  must(seal(3));
  EXPECT_EQ(look().root->schema, "descriptor");
}

// b's reading has rewritten the root under incarnation 2 by the time a's swap arrives. The swap is
// conditional on the root a knew, so it fails and a's segment doesn't appear.
TEST_F(CasStateTest, AFormerWritersLateSwapFails) {
  store_->before_next("put " + ROOT, [&] { EXPECT_EQ(take_over().root->incarnation, 2u); });
  const Status sealed = seal(50);
  EXPECT_TRUE(!sealed && sealed.error().is<ServerError::RootRaced>());
  EXPECT_THAT(look().root->segments, IsEmpty());
}

// The reverse order: a's swap lands first and b's conditional put fails. b must read the root
// again and build on it, or the new retention time would be lost.
TEST_F(CasStateTest, ASwapThatLandsJustBeforeTheSuccessorsIsTakenIn) {
  manifest::RootPointer late = must(load_root(bucket_, "docs"))->root;
  late.retention_ttl_ms = 9;
  store_->before_next("put " + ROOT, [&] { put(ROOT, late.encode()); });
  const ResolvedRoot root = *take_over().root;
  EXPECT_EQ(root.incarnation, 2u);
  EXPECT_EQ(root.ttl_ms, 9u);
}

TEST_F(CasStateTest, ARootOfAHigherEpochEndsTheTenure) {
  manifest::RootPointer foreign = must(load_root(bucket_, "docs"))->root;
  foreign.incarnation = 40;
  // The foreign root arrives after a has checked the root and before it has read the log, so it is
  // the second look at the root that notices. Further down the foreign root is there from the
  // start. Both times the next epoch lies above it.
  store_->before_next("list " + WAL, [&] { put(ROOT, foreign.encode()); });
  EXPECT_FALSE(a_->read_namespace("docs", 1));
  EXPECT_EQ(must(a_->ensure_writer("docs", S3, 1)), 41u);

  foreign.incarnation = 50;
  put(ROOT, foreign.encode());
  EXPECT_FALSE(a_->read_namespace("docs", 41));
  EXPECT_EQ(must(a_->ensure_writer("docs", S3, 1)), 51u);
}

// A tree put before the swap changes nothing that readers see, so its failure costs nothing. A
// swap without an answer may have happened, and here it has: the next tenure reads position 5.
TEST_F(CasStateTest, ASwapInDoubtEndsTheTenureAndAFailureBeforeItDoesNot) {
  store_->fail_next("put c/i/ns/docs/tree/");
  EXPECT_FALSE(seal(5));
  EXPECT_TRUE(a_->holds_lease("docs"));
  store_->lose_next_answer("put " + ROOT);
  EXPECT_FALSE(seal(5));
  EXPECT_THAT(failure_of(seal(6)), StartsWith("not the writer"));
  const uint64_t epoch = must(a_->ensure_writer("docs", S3, 1));
  EXPECT_EQ(must(a_->read_namespace("docs", epoch)).root->next_position, 5u);
}

// Deletion and branches

TEST_F(CasStateTest, ADeletionLeavesTombstoneAndLease) {
  // One document is in the log and one in the buffer. The deletion must get rid of both, or the
  // later flush_due() would write into a deleted namespace.
  must(append(*a_, 1, S3, 1, 1));
  must(append(*a_, 1, MEMORY, 2, 2));
  remove(*a_, 1);
  clock_.advance(1s);
  a_->flush_due();
  EXPECT_FALSE(append(*a_, 1, S3, 3, 3));
  EXPECT_THAT(keys_under(WAL), IsEmpty());
  EXPECT_TRUE(look().deleted());
  EXPECT_EQ(look().tombstone, (Tombstone{1, clock_.wall_ms() - 1000}));
  // b needn't wait, as the lease was released, and its epoch goes on from the former one instead
  // of starting again at 1.
  EXPECT_EQ(create(*b_, "docs").epoch, 2u);
  EXPECT_FALSE(look().deleted());
}

TEST_F(CasStateTest, ANamespaceCreatedAgainGetsNothingOfTheFormerOne) {
  must(append(*a_, 1, S3, 1, 1));
  must(a_->publish_tombstone("docs", 1));  // and the node dies
  EXPECT_EQ(identities(look()), "");
  clock_.advance(PAST_THE_LEASE);
  // The reader already has the former log when the name is created again. Pairing that log with
  // the new root would bring 1.1 back, so it must notice that the root belongs to another life of
  // the name.
  store_->before_next("get " + ROOT, [&] { create(*b_, "docs"); });
  const BucketNamespace found = look();  // it had fetched the former log by then
  EXPECT_TRUE(found.root);
  EXPECT_EQ(identities(found), "");
  EXPECT_THAT(keys_under(WAL), IsEmpty());
}

TEST_F(CasStateTest, AFailedDeletionLosesNothingAndCanBeRepeated) {
  must(append(*a_, 1, S3, 1, 1));
  // The tombstone is written but the root stays, and as long as a root exists the namespace isn't
  // deleted.
  store_->fail_next("remove " + ROOT);
  EXPECT_FALSE(a_->publish_tombstone("docs", 1));
  EXPECT_EQ(identities(look()), "1.1");

  RootPublication first{.epoch = must(a_->ensure_writer("docs", S3, 1))};
  EXPECT_EQ(first.epoch, 2u);
  // Without a version to replace this asks for a first root. It must fail before it clears the log
  // of earlier epochs, which the tombstone would otherwise call for; 1.1 is still readable
  // afterwards.
  EXPECT_FALSE(a_->publish_root("docs", first)) << "it exists";
  EXPECT_EQ(identities(look()), "1.1");

  remove(*a_, must(a_->ensure_writer("docs", S3, 1)));
  EXPECT_TRUE(look().deleted());
}

TEST_F(CasStateTest, AFrozenDeletionSparesItsSuccessor) {
  // While a is held up, b takes over, deletes under epoch 2 and creates the name again under epoch
  // 3. The tombstone of epoch 2 mustn't be overwritten with a's older one.
  store_->before_next("get c/i/ns/docs/tombstone", [&] {
    take_over();
    remove(*b_, 2);
    create(*b_, "docs");
  });
  EXPECT_THAT(failure_of(a_->publish_tombstone("docs", 1)), StartsWith("not the writer"));
  EXPECT_EQ(look().tombstone->incarnation, 2u);

  // Now the lease changes hands just before the tombstone is put, so b has to ask for it once more
  // before removing the root.
  store_->before_next("put c/i/ns/docs/tombstone", [&] {
    clock_.advance(PAST_THE_LEASE);
    must(a_->ensure_writer("docs", S3, 0));
  });
  EXPECT_EQ(failure_of(b_->publish_tombstone("docs", 3)), "not the writer for docs (holder: a)");
  EXPECT_TRUE(look().root);
}

// The root is gone when a comes to look, but b removed it. Reporting success would tell a that its
// own deletion had gone through.
TEST_F(CasStateTest, ADeletionThatASuccessorHasOvertakenIsNotTheWriter) {
  store_->before_next("put c/i/ns/docs/tombstone", [&] {
    take_over();
    remove(*b_, 2);
  });
  EXPECT_THAT(failure_of(a_->publish_tombstone("docs", 1)), StartsWith("not the writer"));
}

TEST_F(CasStateTest, ARenewalThatIsAnsweredTooLateRemovesNoRoot) {
  // The 7 s make the lease stale enough that a must renew it. The renewal is stored, but by the
  // time its answer arrives the lease has lapsed and b has it, so a stored renewal alone doesn't
  // entitle a to remove the root.
  store_->before_next("put c/i/ns/docs/tombstone", [&] { clock_.advance(7s); });
  store_->before_next_answer("put c/i/ns/docs/lease", [&] { take_over(); });
  EXPECT_EQ(failure_of(a_->publish_tombstone("docs", 1)), "not the writer for docs (holder: b)");
  EXPECT_TRUE(look().root);
}

TEST_F(CasStateTest, ABranchEndsWithTheTenureOfItsSource) {
  must(seal(11));
  // Makes the fork's lease 5 s younger than the source's, which is still fresh. When the clock
  // moves on below, it is the source that is taken by b, and the branch must fail though its
  // target is still a's.
  clock_.advance(5s);
  const uint64_t epoch = must(a_->ensure_writer("fork", S3, 2));
  store_->before_next("put c/i/ns/fork/tree/", [&] {
    clock_.advance(PAST_THE_LEASE - 5s);
    must(b_->ensure_writer("docs", S3, 0));
  });
  EXPECT_EQ(failure_of(a_->branch("docs", "fork", epoch)), "not the writer for docs (holder: b)");
}

// A root must have a higher epoch than the tombstone beside it; the epoch that deleted the
// namespace can't bring it back.
TEST_F(CasStateTest, NoRootIsPublishedOverATombstoneOfItsEpoch) {
  must(a_->publish_tombstone("docs", 1));
  EXPECT_THAT(failure_of(a_->publish_root("docs", {.epoch = 1})),
              StartsWith("namespace docs was deleted (incarnation 1); refusing to" +
                         std::string(18, ' ') + "republish it at incarnation 1."));
}

TEST_F(CasStateTest, ABranchBeginsAsItsSource) {
  published_.analyzer_version = 3;
  published_.schema = "descriptor";
  must(seal(11));
  const auto branch = [&](const std::string& source) {
    return a_->branch(source, "docs-b", must(a_->ensure_writer("docs-b", S3, 2)));
  };
  EXPECT_EQ(failure_of(branch("none")),
            "branch source none has no published root (write + seal first)");
  must(branch("docs"));

  // The failed attempt with "none" ended the target's tenure, so the successful one runs under
  // epoch 3 instead of 2.
  const ResolvedRoot root = *must(a_->read_namespace("docs-b", 3)).root;
  EXPECT_THAT(root.segments, ElementsAre(segments_[0]));
  EXPECT_EQ(std::tuple(root.incarnation, root.next_position, root.analyzer_version),
            std::tuple(3u, 11u, 3u));
  EXPECT_EQ(root.schema, "descriptor");
  // The ancestry object names the source and the digest of the root that was branched from, and is
  // stored under the hash of its own text.
  const std::string ancestry = "docs\n" + must(load_root(bucket_, "docs"))->root.digest().to_hex();
  EXPECT_EQ(must(store_->get("c/i/ns/docs-b/tree/" + base::blake3(ancestry).to_hex())), ancestry);
  EXPECT_THAT(must(b_->list_namespaces()), ElementsAre("docs", "docs-b"));
  EXPECT_EQ(failure_of(branch("docs")), "branch target docs-b already exists");

  // A new tenure's root still names the source; a publication doesn't.
  const uint64_t epoch = must(a_->ensure_writer("docs-b", S3, 0));
  const RootVersion version = must(a_->read_namespace("docs-b", epoch)).root->version;
  EXPECT_EQ(must(b_->read_ancestry("docs-b")), "docs");
  must(a_->publish_root("docs-b", {.epoch = epoch, .replaces = version}));
  EXPECT_EQ(must(b_->read_ancestry("docs-b")), std::nullopt);
}

// Goes through open() with its own store and clock instead of the fixture's.
TEST(CasState, WorksOnAUrlWithRequestsInParallel) {
  const base::ManualClock clock;
  const auto node = must(CasState::open({.bucket_url = "mem:"}, clock));
  const uint64_t epoch = must(node->ensure_writer("docs", S3, 0));
  std::vector<SealedSegment> segments;
  for (uint64_t i = 1; i <= 40; ++i) {
    segments.push_back(listed_segment(i, i));
    must(node->append_wal("docs", epoch, S3, sample_batch(epoch, i, i)));
  }
  // Positions 1 to 30 are covered by the root, so after truncation documents 31 to 40 are left in
  // the log, the ten counted below.
  must(node->publish_root("docs", {.epoch = epoch, .segments = segments, .next_position = 31}));
  must(node->truncate_wal("docs", epoch, 31));
  const BucketNamespace found = must(node->read_namespace("docs", epoch));
  EXPECT_EQ(found.root->segments, segments);
  EXPECT_EQ(found.wal_docs.size(), 10u);
}

}  // namespace
}  // namespace korvel::server
