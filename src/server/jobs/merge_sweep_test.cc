/*
 * Runs merge passes by hand on nodes that share one bucket and one clock, so that leases, claims
 * and backoffs run out only when a test moves the clock. Hooks in the store let a second node act,
 * or make a put fail, in the middle of a merge. The tests then compare the numbers of sealed
 * segments and of merges, and check that no document was lost or doubled.
 */
#include "server/jobs/merge_sweep.h"

#include <gmock/gmock.h>

#include "server/common/server_metrics.h"
#include "server/jobs/seal_sweep.h"
#include "server/testing/bucket_fixture.h"
#include "server/testing/engine_fixture.h"
#include "storage/format/vector_values.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;

// A merge puts its bundle while it holds the claim and before it is published, which makes this
// the moment for a test to step in.
constexpr const char* PUT_BUNDLE = "put c/i/segments/";
constexpr const char* CLAIMS = "c/i/jobs/merge/";

EngineOptions eager_to_merge(EngineOptions options) {
  options.merge_max_segments = 2;
  options.merge_quiet_window = 0ms;
  return options;
}

void write_three_segments(TestEngine& node, const std::string& name) {
  node.create(name);
  // Gives d0 to d3, d4 to d7 and d8 to d11, one segment more than eager_to_merge allows.
  for (size_t segment = 0; segment < 3; ++segment) {
    node.write(name, numbered_ids("d", 4, 4 * segment));
    node.seal_all(name);
  }
}

// With no thread to renew it, a claim lasts just as long as the test's clock lets it.
Status pass(TestEngine& node) { return merge_pass(*node, ClaimRenewal::None); }
uint64_t merges(TestEngine& node) { return node->metrics().merges_total.value(); }

class MergeSweepTest : public BucketTest {
 protected:
  MergeSweepTest() {
    write_three_segments(writer_, "ns");
    other_.view("ns");
  }

  TestEngine start(std::string holder) {
    return TestEngine(eager_to_merge(bucket_node_options(std::move(holder))), {clock_, store_});
  }

  TestEngine writer_ = start("writer");
  TestEngine other_ = start("other");
};

TEST_F(MergeSweepTest, ANamespaceIsMergedByAnotherNodeOnlyWhileNobodyWritesIt) {
  // The writer's lease is still valid, so borrowing it fails. That ends the turn without an error,
  // and must() is content.
  must(pass(other_));
  EXPECT_EQ(merges(other_), 0);

  clock_.advance(PAST_THE_LEASE);
  must(pass(other_));
  EXPECT_THAT(other_.view("ns")->sealed(), SizeIs(1));
  EXPECT_THAT(keys_under(CLAIMS), IsEmpty());
  writer_.write("ns", {"d12"});  // the lease has been given back
  EXPECT_EQ(writer_.exported_ids("ns"), numbered_ids("d", 13));
}

TEST_F(MergeSweepTest, AnIndexerNeitherSealsNorKeepsTheLeaseForATailThatItFound) {
  WriteRequest unsealed = sample_write("ns", {"d12"});
  unsealed.flush = true;
  must(writer_->write(std::move(unsealed)));
  other_.options().roles = Roles{{"indexer"}};
  other_.options().seal_threshold = 1;
  other_.restart();
  clock_.advance(PAST_THE_LEASE);
  // The sweep runs while the lease is borrowed for the merge. At a threshold of 1 the tail with
  // d12 would be due, but written_views() is empty on a node that isn't a writer, so nothing is
  // sealed and the pass returns.
  store_->before_next(PUT_BUNDLE, [&] { SealSweep(*other_, 1s).pass({}); });
  must(pass(other_));
  EXPECT_THAT(other_.view("ns")->sealed(), SizeIs(1));
  // The clock hasn't moved since the merge, so this write succeeds only if the lease was given
  // back.
  writer_.write("ns", {"d13"});
}

TEST_F(MergeSweepTest, OfTwoNodesOneDoesTheMerge) {
  store_->before_next(PUT_BUNDLE, [&] {
    clock_.advance(PAST_THE_LEASE);  // leaves the claim alone to stop the other
    must(pass(other_));
  });
  must(pass(writer_));
  must(pass(other_));
  EXPECT_EQ(merges(writer_), 1);
  EXPECT_EQ(merges(other_), 0);
  EXPECT_THAT(writer_.view("ns")->sealed(), SizeIs(1));
}

TEST_F(MergeSweepTest, AMergeWhoseClaimWasTakenOverChangesNothing) {
  store_->before_next(PUT_BUNDLE, [&] {
    // Long enough for the writer's claim and lease to run out, so the other node does the whole
    // merge inside the hook, before the writer's own bundle is stored.
    clock_.advance(61s);
    must(pass(other_));
  });
  must(pass(writer_));
  EXPECT_EQ(merges(other_), 1);
  EXPECT_THAT(writer_.view("ns")->sealed(), SizeIs(1));
  // A node that has just started takes its data from the bucket, so this checks what was published
  // and not what either node remembers.
  EXPECT_EQ(start("fresh").exported_ids("ns"), numbered_ids("d", 12));
}

TEST_F(MergeSweepTest, AFailedMergeBacksOffAndHoldsUpNoOtherNamespace) {
  write_three_segments(writer_, "second");
  // Hits the first bundle, that of "ns"; the merge of "second" in the same pass must still go
  // through.
  store_->fail_next(PUT_BUNDLE);
  must(pass(writer_));
  EXPECT_THAT(writer_.view("second")->sealed(), SizeIs(1));
  EXPECT_THAT(keys_under(CLAIMS), IsEmpty());

  // A failed put isn't damage, so back_off_for gives 60 seconds: at 59 the plan is still held
  // back, at 60 it runs.
  clock_.advance(59s);
  must(pass(writer_));
  EXPECT_THAT(writer_.view("ns")->sealed(), SizeIs(3));
  clock_.advance(1s);
  must(pass(writer_));
  EXPECT_THAT(writer_.view("ns")->sealed(), SizeIs(1));
}

TEST_F(MergeSweepTest, SegmentsAreMergedOnlyAsFarAsOneHoldsThem) {
  writer_.options().merge_max_segments = 1;
  // Two segments make 24 tokens and fit, three would make 36. The first pass therefore leaves
  // segments of 24 and 12, and the second finds nothing that it may merge.
  writer_.options().segment_capacity.load.tokens = 25;  // each segment has 12
  writer_.restart();
  clock_.advance(PAST_THE_LEASE);
  for (int i = 0; i < 2; ++i) {
    must(pass(writer_));
    EXPECT_THAT(writer_.view("ns")->sealed(), SizeIs(2));
    EXPECT_EQ(merges(writer_), 1);
  }
  EXPECT_EQ(writer_.exported_ids("ns"), numbered_ids("d", 12));
}

TEST_F(MergeSweepTest, EqualVectorsAreMergedOnlyAsFarAsOneLeafHoldsThem) {
  writer_.options().merge_max_segments = 1;
  // Room for 8 equal vectors in a leaf: two segments of 4 fill it, and the third has to stay
  // apart.
  writer_.options().segment_capacity.load.leaf_bytes = 8 * storage::leaf_entry_bytes(2);
  writer_.restart();
  writer_.create("vectors");
  for (const size_t first : {0, 4, 8}) {
    WriteRequest write = sample_write("vectors", numbered_ids("d", 4, first));
    for (NewDocument& document : write.documents) document.vector = {1, 2};
    must(writer_->write(std::move(write)));
    writer_.seal_all("vectors");
  }
  clock_.advance(PAST_THE_LEASE);
  for (int i = 0; i < 2; ++i) {
    must(pass(writer_));
    EXPECT_THAT(writer_.view("vectors")->sealed(), SizeIs(2));
    // The leaf limit doesn't hold back "ns", which merges into one segment under the same options.
    EXPECT_THAT(writer_.view("ns")->sealed(), SizeIs(1));
  }
}

TEST_F(MergeSweepTest, LongDocumentsStreamHoweverFewTheyAre) {
  for (const uint64_t field_bytes : {200, 190}) {  // the three segments have 196
    TestEngine node(eager_to_merge(bucket_node_options("merger")), {clock_, store_});
    node.options().impacts = false;  // only streaming merges write them nevertheless
    node.options().segment_capacity.load_in_memory.field_bytes = field_bytes;
    node.restart();
    const std::string name = "ns" + std::to_string(field_bytes);
    write_three_segments(node, name);
    clock_.advance(PAST_THE_LEASE);
    must(pass(node));
    ASSERT_THAT(node.view(name)->sealed(), SizeIs(1));
    // At 200 the 196 bytes fit in memory, so no impacts are written; at 190 they don't, and the
    // impacts prove that the merge streamed.
    EXPECT_EQ(node.view(name)->sealed()[0].record.impact.has_value(), field_bytes < 196);
  }
}

TEST_F(MergeSweepTest, AClaimThatCannotBeStoredEndsThePassAndTheBorrowedLease) {
  clock_.advance(PAST_THE_LEASE);
  // The claim's error ends the pass, but take_borrowed_turn returns the lease first. The writer
  // can thus write again without any move of the clock.
  store_->fail_next(std::string("put ") + CLAIMS);
  EXPECT_THAT(failure_of(pass(other_)), HasSubstr("job claim: "));
  writer_.write("ns", {"d12"});
}

TEST(MergeSweepWithoutABucket, NeverMerges) {
  TestEngine node(eager_to_merge({}));
  write_three_segments(node, "ns");
  must(pass(node));
  EXPECT_THAT(node.view("ns")->sealed(), SizeIs(3));
}

}  // namespace
}  // namespace korvel::server
