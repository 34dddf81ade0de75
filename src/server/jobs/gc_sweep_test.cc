/*
 * Drives the bucket and local passes by hand on a node whose merges leave garbage on demand. The
 * tests write segments, merge them, collect, and then read the swept counter, the orphans gauge
 * and the exported ids. Replaced segments have to go after their grace, while those with a reader,
 * or stored but not yet published, have to stay.
 */
#include "server/jobs/gc_sweep.h"

#include <gmock/gmock.h>

#include "server/bucket/bucket_gc.h"
#include "server/bucket/node_record.h"
#include "server/common/server_metrics.h"
#include "server/jobs/merge_sweep.h"
#include "server/residency/residency.h"
#include "server/testing/bucket_fixture.h"
#include "server/testing/engine_fixture.h"
#include "server/view/units.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;

constexpr GcOptions AT_ONCE{.grace = 0ms, .apply = true};

class GcSweepTest : public BucketTest {
 protected:
  GcSweepTest() {
    // With a limit of 2 and no quiet window, the three segments that the tests write are due for a
    // merge at once.
    node_.options().merge_max_segments = 2;
    node_.options().merge_quiet_window = 0ms;
    node_.restart();
    node_.create("ns");
  }

  // Seals after every single document, so count is also the number of segments. The ids run on
  // between calls: after write_segments(3) the next one is d3.
  void write_segments(size_t count) {
    for (size_t i = 0; i < count; ++i) {
      node_.write("ns", numbered_ids("d", 1, written_++));
      node_.seal_all("ns");
    }
  }
  void merge() { must(merge_pass(*node_, ClaimRenewal::None)); }
  // Twice: nothing is deleted on first sight.
  void collect_locally(const GcOptions& options = AT_ONCE) {
    for (int pass = 0; pass < 2; ++pass) local_gc_pass(*node_, options);
  }
  uint64_t swept() { return node_->metrics().local_gc_swept_total.value(); }
  uint64_t orphans() { return node_->metrics().local_gc_orphans.value(); }

  TestEngine node_{bucket_node_options("a"), {clock_, store_}};
  size_t written_ = 0;
};

TEST_F(GcSweepTest, TheInputsOfAMergeGoAfterTheirGraceAndOnlyWhenApplied) {
  write_segments(3);
  merge();
  const auto collect = [&](const GcOptions& options) {
    for (int pass = 0; pass < 2; ++pass) bucket_gc_pass(*node_, options);
    collect_locally(options);
  };
  const std::vector<std::string> before = keys_under("c/i/");
  collect({.grace = 0ms, .apply = false});
  EXPECT_EQ(keys_under("c/i/"), before);
  EXPECT_EQ(orphans(), 3);

  // The grace starts to run here, so the three inputs stay, and the scrub still finds garbage in
  // the bucket. Only after the clock has moved by the full hour may the same call delete them.
  collect({.grace = 1h, .apply = true});
  EXPECT_EQ(swept(), 0);
  EXPECT_GT(must(bucket_gc::scrub(bucket_)).unreachable, 0);
  clock_.advance(1h);
  collect({.grace = 1h, .apply = true});
  EXPECT_EQ(swept(), 3);
  EXPECT_EQ(orphans(), 0);
  EXPECT_EQ(must(bucket_gc::scrub(bucket_)).unreachable, 0);
  EXPECT_EQ(node_.exported_ids("ns"), numbered_ids("d", 3));
}

TEST_F(GcSweepTest, ASegmentWithAReaderIsPassedOver) {
  write_segments(3);
  {
    // The reader opens its segments before the merge replaces them, so they are garbage in all but
    // use. The end of the block releases them, and the same collection then sweeps all 3.
    const SharedView view = node_.view("ns");
    const OpenUnits query = must(node_->units().open_units(*view));
    merge();
    collect_locally();
    EXPECT_EQ(swept(), 0);
  }
  collect_locally();
  EXPECT_EQ(swept(), 3);
}

TEST_F(GcSweepTest, WhatASealOrAMergeHasStoredButNotPublishedIsNoGarbage) {
  int looks = 0;
  const auto look_before_the_root = [&] {
    // Runs just before the tree is put, when the new segment is stored but nothing published lists
    // it. The swept count is compared with its earlier value, as previous rounds have added to it.
    store_->before_next("put c/i/ns/ns/tree/", [&] {
      const uint64_t swept_before = swept();
      collect_locally();
      EXPECT_EQ(swept(), swept_before);
      EXPECT_EQ(orphans(), 0);
      ++looks;
    });
  };
  look_before_the_root();
  // The two thresholds lie on either side of these few documents, so that both the streaming and
  // the in-memory merge are looked at.
  for (const uint64_t stream_min_docs : {1, 1000}) {
    node_.options().merge_stream_min_docs = stream_min_docs;
    node_.restart();
    write_segments(3);
    look_before_the_root();
    merge();
    collect_locally();
  }
  // Each call arms one look: one at the first seal, and one at the merge of each of the two
  // rounds.
  EXPECT_EQ(looks, 3);
  EXPECT_EQ(node_.exported_ids("ns"), numbered_ids("d", 6));
  EXPECT_EQ(node_->metrics().hydrations_total.value(), 0);
}

TEST_F(GcSweepTest, ANodeOverCapacityEvictsRestartsAndStillAnswersWhole) {
  node_.options().replication_factor = 1;
  node_.options().cache_capacity_bytes = 1;
  node_.restart();
  // With so many others, some segment is placed elsewhere whatever this node's id is.
  for (const std::string& id : numbered_ids("peer", 30))
    put("c/i/nodes/" + id, NodeRecord{.node = id, .wall_ms = UINT64_MAX}.encode());
  write_segments(8);
  node_->hydrator_pass();
  clock_.advance(node_.options().eviction_grace);
  node_->hydrator_pass();
  const uint64_t evicted = node_->metrics().evictions_total.value();
  // A node that owns 1 of the 8 segments evicts 7. The export after the restart must then hydrate
  // just those 7; more would mean that the collection had taken segments the node still held.
  EXPECT_EQ(evicted, 8 - node_->residency()->counts()->segments_owned);
  ASSERT_GT(evicted, 0);

  collect_locally();
  node_.restart();
  EXPECT_EQ(node_.exported_ids("ns"), numbered_ids("d", 8));
  EXPECT_EQ(node_->metrics().hydrations_total.value(), evicted);
}

}  // namespace
}  // namespace korvel::server
