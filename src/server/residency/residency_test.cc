/*
 * Runs Residency against a bucket that another node has filled, mostly with a clock that the tests
 * move by hand. The fixture seals segments in a throwaway store, so the local one has to fetch
 * them, and tests then read the results, the metrics, the stderr text and the bucket's request
 * log. Residency refers to the fixture's options, so a test changes them between calls to steer
 * the same object. The last two tests cover texts left in the bucket and the budget for bundles in
 * flight.
 */
#include "server/residency/residency.h"

#include <latch>
#include <thread>

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "server/bucket/bucket_text_source.h"
#include "server/bucket/obj_store_storage.h"
#include "server/testing/bucket_fixture.h"
#include "server/testing/silent_peer.h"
#include "storage/bundle/bundle_publish.h"
#include "storage/testing/sample_segment.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::StartsWith;
using ::testing::internal::CaptureStderr;
using ::testing::internal::GetCapturedStderr;

const std::string BUNDLES = "c/i/segments/v2/";

// Another node has sealed the segments; this one, "self", begins with an empty store.
class ResidencyTest : public BucketTest {
 protected:
  void seal_elsewhere(size_t count, size_t docs_each = 5) {
    const base::TempDir directory;
    const auto db = storage::open_storage(directory);
    ObjStoreStorage tier(bucket_);
    // The seed fixes a segment's content, so a test can build the same sample again to install it
    // or compare its texts.
    for (uint32_t seed = 1; seed <= count; ++seed) {
      const storage::SampleSegment sample = storage::sample_segment(docs_each, seed);
      const storage::SegmentRecord record =
          must(storage::materialize_base(*db, "docs", 31, sample.base)).record;
      segments_.push_back({record, must(storage::cas::encode_bundle(tier, *db, record)).digest});
    }
    // Throws away the requests made by sealing, so that a test sees those of its hydrations alone.
    store_->take_requests();
  }

  // One replica of each segment, among this node and a peer. Returns those of the peer.
  std::vector<SealedSegment> share_with_a_peer() {
    // The factor and the peer's record must both be in place before placement_view below, which
    // reads them.
    options_.replication_factor = 1;
    put("c/i/nodes/peer", NodeRecord{.node = "peer", .wall_ms = UINT64_MAX}.encode());
    std::vector<SealedSegment> foreign = segments_;
    // The view is captured once, so that all segments are judged by the same members.
    std::erase_if(foreign, [view = residency_.placement_view()](const SealedSegment& segment) {
      return view.is_placed_here(segment.record.base_digest);
    });
    return foreign;
  }

  NamespaceSegments docs() const { return {"docs", segments_}; }
  uint64_t hydrate_sweep() { return residency_.hydrate_sweep(std::vector{docs()}); }
  uint64_t evict_sweep() { return residency_.evict_sweep(std::vector{docs()}); }
  bool is_resident(const SealedSegment& segment) {
    return residency_.check_resident(segment).has_value();
  }

  const base::TempDir directory_;
  const std::shared_ptr<storage::StorageDb> db_ = storage::open_storage(directory_);
  EngineOptions options_;
  ServerMetrics metrics_;
  Membership membership_{bucket_, clock_, {.node = "self"}, 5s};
  // Declared after the members it refers to, so that they are constructed before it and destroyed
  // after it.
  Residency residency_{options_, *db_, bucket_, membership_, metrics_, clock_};
  std::vector<SealedSegment> segments_;
};

TEST_F(ResidencyTest, ASweepFetchesWhatIsPlacedHereAndDemandTheRest) {
  seal_elsewhere(6);
  const std::vector<SealedSegment> foreign = share_with_a_peer();
  const uint64_t owned = 6 - foreign.size();
  // Two foreign segments are needed, so that one is still missing after the other was fetched on
  // demand, and an owned one, so that the first sweep has work.
  ASSERT_TRUE(foreign.size() >= 2 && owned >= 1);
  segments_.push_back({listed_segment(1, 1).record});  // sealed before there was a bucket

  EXPECT_FALSE(residency_.hydration_ready());
  EXPECT_EQ(hydrate_sweep(), owned);
  // The sweep counted before it fetched, so the last counts still show the owned segments as
  // missing.
  EXPECT_FALSE(residency_.hydration_ready());
  EXPECT_FALSE(is_resident(foreign[0]));

  // The owned segments are here already, so the limit of 1 goes to the first foreign one.
  EXPECT_EQ(residency_.hydrate_for_use(docs(), 1), 1u);
  EXPECT_TRUE(is_resident(foreign[0]));
  EXPECT_EQ(hydrate_sweep(), 0u);
  // In the order owned, resident, foreign resident, unhydratable: with 4 owned it is {4, 5, 1, 0}.
  // The segment without a bundle appears in none of them.
  EXPECT_EQ(residency_.counts(), (ResidencyCounts{owned, owned + 1, 1, 0}));
  EXPECT_TRUE(residency_.hydration_ready());
  EXPECT_EQ(metrics_.hydrations_total.value(), owned + 1);
  EXPECT_EQ(metrics_.hydrations_s3_total.value(), owned + 1);
}

TEST_F(ResidencyTest, AtOpenItStopsAtTheDeadlineAndAloneWithACapacityWaitsForDemand) {
  seal_elsewhere(1);
  const auto hydrate_at_open = [&](std::chrono::seconds budget) {
    return residency_.hydrate_at_open(docs(), residency_.placement_view(),
                                      clock_.monotonic() + budget);
  };
  // A budget of zero puts the deadline at the present moment, and nothing is begun.
  EXPECT_EQ(hydrate_at_open(0s), 0u);

  options_.cache_capacity_bytes = 1 << 30;
  // There are no counts yet. The node is ready because, with a capacity and no other member, it
  // fetches on demand only.
  EXPECT_TRUE(residency_.hydration_ready());
  EXPECT_EQ(hydrate_at_open(1s), 0u);
  EXPECT_EQ(hydrate_sweep(), 0u);
  // The sweep has now counted one owned segment and none resident, and the node is ready all the
  // same.
  EXPECT_TRUE(residency_.hydration_ready());

  options_.cache_capacity_bytes = 0;
  EXPECT_EQ(hydrate_at_open(1s), 1u);
}

TEST_F(ResidencyTest, AtOpenItWaitsForSilentPeersUntilTheDeadlineOnly) {
  seal_elsewhere(1);
  options_.p2p_hydration = true;
  // The ladder then has max(0, 1) + 2 = 3 rungs, room for both peers, so its length is not what
  // leaves one of them unasked.
  options_.replication_factor = 0;  // all is placed here
  const SilentPeer peers[2];
  for (const SilentPeer& peer : peers) {
    put("c/i/nodes/" + peer.address(),
        NodeRecord{.node = peer.address(), .addr = peer.address(), .wall_ms = UINT64_MAX}.encode());
  }
  // Silence takes real time, which the fixture's clock would not show, so this test has a
  // membership and a residency of its own.
  const base::Clock& clock = base::Clock::system();
  Membership membership(bucket_, clock, {.node = "self"}, 5s);
  Residency residency(options_, *db_, bucket_, membership, metrics_, clock);
  EXPECT_EQ(residency.hydrate_at_open(docs(), residency.placement_view(), clock.monotonic() + 1s),
            0u);
  EXPECT_FALSE(peers[0].is_asked() && peers[1].is_asked()) << "the second after the deadline";
}

TEST_F(ResidencyTest, ASegmentWhoseHydrationWasCutShortIsNotResident) {
  seal_elsewhere(1);
  // Stores the tables without the bundle mapping, as a hydration that stopped halfway would. A
  // reader opens, yet the segment must not count as resident.
  storage::install(*db_, storage::sample_segment(5, 1).base);
  ASSERT_TRUE(storage::SegmentReader::open(*db_, segments_[0].record.segment));
  EXPECT_FALSE(is_resident(segments_[0]));
  EXPECT_EQ(residency_.hydrate_placed(docs()), 1u);
  EXPECT_TRUE(is_resident(segments_[0]));
}

TEST_F(ResidencyTest, ADamagedBundleIsNamedAndBackedOff) {
  seal_elsewhere(1);
  const std::string key = BUNDLES + segments_[0].bundle->to_hex();
  const std::string good = must(store_->get(key));
  std::string damaged = good;
  damaged[damaged.size() / 2] ^= 1;
  put(key, damaged);

  int attempt = 0;
  // The wait doubles with each failure; after 480 s it would be 960 s, but is capped at 900 s.
  for (const int back_off_s : {30, 60, 120, 240, 480, 900}) {
    CaptureStderr();
    EXPECT_EQ(hydrate_sweep(), 0u);
    EXPECT_THAT(
        GetCapturedStderr(),
        HasSubstr(fmt::format("hydration of {} in docs failed (attempt {}, next retry in {}s)",
                              debug_text(segments_[0].record.segment), ++attempt, back_off_s)));
    EXPECT_FALSE(residency_.hydration_ready());
    // One millisecond short of the retry even demand is turned away, which makes one skip in each
    // of the six rounds. The last millisecond makes the next sweep's attempt due.
    clock_.advance(back_off_s * 1s - 1ms);
    EXPECT_EQ(residency_.hydrate_for_use(docs()), 0u);
    clock_.advance(1ms);
  }
  EXPECT_EQ(metrics_.hydration_backoff_skips_total.value(), 6u);
  EXPECT_FALSE(is_resident(segments_[0]));
  // The failed attempts have left no tables behind that a reader could open.
  EXPECT_FALSE(storage::SegmentReader::open(*db_, segments_[0].record.segment));

  put(key, good);
  CaptureStderr();
  EXPECT_EQ(hydrate_sweep(), 1u);
  EXPECT_THAT(GetCapturedStderr(), HasSubstr("hydrate: 1 of 1 owned segments have failed"));
  // The sweep counted before its fetch succeeded, so the segment is still shown as failing.
  // Readiness holds because 0 >= 1 - 1.
  EXPECT_EQ(residency_.counts(), (ResidencyCounts{1, 0, 0, 1}));
  EXPECT_TRUE(residency_.hydration_ready());
}

TEST_F(ResidencyTest, ABucketThatWasAwayForLongIsSoonTriedAgain) {
  seal_elsewhere(1);
  for (int attempt = 0; attempt < 8; ++attempt) {
    store_->fail_next("range " + BUNDLES);
    EXPECT_EQ(hydrate_sweep(), 0u);
    clock_.advance(30s);
  }
  // Under a doubling wait, attempts at 0, 30, 90 and 210 s would put the next one at 450 s, and
  // this sweep at 240 s would fetch nothing.
  EXPECT_EQ(hydrate_sweep(), 1u);
}

TEST_F(ResidencyTest, ManyCallersFetchASegmentOnce) {
  seal_elsewhere(3);
  const auto demand = [&] {
    residency_.hydrate_for_use(docs());
    for (const SealedSegment& segment : segments_) EXPECT_TRUE(is_resident(segment));
  };
  {
    // The inner block joins the callers before the requests and metrics are read.
    const std::jthread callers[] = {std::jthread(demand), std::jthread(demand),
                                    std::jthread(demand), std::jthread(demand)};
  }
  // One listing for each of the three segments, though four callers wanted them all.
  EXPECT_THAT(store_->take_requests(), ::testing::Contains(StartsWith("list " + BUNDLES)).Times(3));
  EXPECT_EQ(metrics_.hydrations_total.value(), 3u);
}

TEST_F(ResidencyTest, ACallerWhoseRequestIsOverWaitsForNoOther) {
  seal_elsewhere(1);
  std::latch begun(1);
  std::latch answered(1);
  store_->before_next("range " + BUNDLES, [&] {
    begun.count_down();
    answered.wait();
  });
  std::jthread first([&] { EXPECT_EQ(residency_.hydrate_for_use(docs()), 1u); });
  // From here on the first caller is inside its bucket read, so the second cannot fetch the
  // segment itself.
  begun.wait();
  base::MemoryPurse purse(0);
  base::RequestBudget request(purse);
  std::jthread second(
      [&] { EXPECT_EQ(residency_.hydrate_for_use(docs(), std::nullopt, request), 0u); });
  request.abandon();
  // The join has to end while the first caller is still held in its read. If the second waited for
  // the first, the test would hang here.
  second.join();
  answered.count_down();
}

TEST_F(ResidencyTest, OverCapacityItEvictsForeignSegmentsThatNobodyUses) {
  seal_elsewhere(12);
  const std::vector<SealedSegment> foreign = share_with_a_peer();
  // The first four foreign segments have parts to play below, and a sweep queues and evicts at
  // most eight.
  ASSERT_TRUE(foreign.size() >= 4 && foreign.size() <= 8) << foreign.size();
  const auto slot = [&](size_t i) { return foreign[i].record.segment; };
  residency_.hydrate_for_use(docs());

  // One byte puts the store over capacity. The largest value puts it back under, which must empty
  // the queue, so the grace below starts with the later sweep.
  options_.cache_capacity_bytes = 1;
  evict_sweep();
  EXPECT_EQ(residency_.queued_for_eviction().size(), foreign.size());
  options_.cache_capacity_bytes = UINT64_MAX;
  evict_sweep();
  EXPECT_THAT(residency_.queued_for_eviction(), IsEmpty());

  options_.cache_capacity_bytes = 1;
  evict_sweep();
  clock_.advance(30s - 1ms);
  EXPECT_EQ(evict_sweep(), 0u);
  clock_.advance(1ms);
  {
    const auto pins = residency_.pin_for_merge({slot(0)});
    const auto reader = storage::open_reader(*db_, slot(1));
    residency_.hydrate_for_use({"docs", {&foreign[2], 1}});
    // Three are spared: the pinned one, the one with a reader and the one demanded just now.
    EXPECT_EQ(evict_sweep(), foreign.size() - 3);
    // The segment with a reader stayed queued when its purge failed. The demanded one has been
    // queued again with a new grace, and the pinned one is not queued.
    EXPECT_THAT(residency_.queued_for_eviction(),
                ::testing::UnorderedElementsAre(slot(1), slot(2)));
    EXPECT_FALSE(is_resident(foreign[3]));
  }
  // Only this one has outlived its grace. The pin has ended too, so the same sweep queues the
  // first segment.
  EXPECT_EQ(evict_sweep(), 1u) << "its reader has gone";
  clock_.advance(30s);
  EXPECT_EQ(evict_sweep(), 2u);
  // With 6 foreign segments the three sweeps evicted 3, 1 and 2.
  EXPECT_EQ(metrics_.evictions_total.value(), foreign.size());

  CaptureStderr();
  hydrate_sweep();
  // Still the same episode, so the second sweep adds no warning.
  hydrate_sweep();
  EXPECT_EQ(GetCapturedStderr(),
            "hydrate: store is >25% over storage.cache_capacity_gb; the sweep stops fetching until "
            "eviction drains it\n");
  const uint64_t owned = segments_.size() - foreign.size();
  EXPECT_EQ(residency_.counts(), (ResidencyCounts{owned, owned, 0, 0}));
  // Demand fetches whatever the capacity says.
  EXPECT_EQ(residency_.hydrate_for_use(docs()), foreign.size());
}

TEST_F(ResidencyTest, TextsThatStayInTheBucketAreFetchedByFrames) {
  // Has to be set before the sweep, because the install decides whether texts are left out.
  options_.text_locality_bucket = true;
  seal_elsewhere(1, 130);
  ASSERT_EQ(hydrate_sweep(), 1u);
  const auto reader = storage::open_reader(*db_, segments_[0].record.segment);
  ASSERT_TRUE(reader->text_elided());
  const storage::SampleSegment sample = storage::sample_segment(130, 1);

  BucketTextSource source(bucket_, segments_);
  store_->take_requests();
  for (const uint32_t docno : {0, 63, 129, 1})
    EXPECT_EQ(must(source.text(*reader, docno)), sample.index.docs[docno].text);
  const std::string request = "range " + BUNDLES + segments_[0].bundle->to_hex() + ".text";
  // Four texts take three requests, so one of them came from a frame that had already been
  // fetched.
  EXPECT_THAT(store_->take_requests(), ElementsAre(request, request, request));

  store_->fail_next("range ");
  EXPECT_THAT(failure_of(source.text(*reader, 64)),
              HasSubstr("doc 64: object-store error: injected"));
  // The failure is not remembered: the same text is read again at once.
  EXPECT_EQ(must(source.text(*reader, 64)), sample.index.docs[64].text);
  // The documents are numbered 0 to 129, so 130 is the first that does not exist.
  EXPECT_TRUE(source.text(*reader, 130).error().is<storage::StorageError::TextElided>());
  EXPECT_THAT(failure_of(BucketTextSource(bucket_, {}).text(*reader, 0)),
              HasSubstr("no bundle digest known for docs/31/"));
}

TEST(BundleBudget, AdmitsByNumberAndBytesAndAnOversizeBundleAlone) {
  BundleBudget budget(3, 100);
  std::mutex mutex;
  uint64_t bundles = 0;
  uint64_t bytes = 0;
  const auto hold = [&](uint64_t size) {
    for (int round = 0; round < 200; ++round) {
      const BundleBudget::Share share(budget, size);
      std::unique_lock lock(mutex);
      bytes += size;
      // Four bundles of 1 would break the limit of 3, and two of 60 make 120 bytes, over the 100.
      // The bundle of 500 fits only when it is alone.
      EXPECT_TRUE(++bundles == 1 || (bundles <= 3 && bytes <= 100)) << bundles << " " << bytes;
      lock.unlock();
      std::this_thread::sleep_for(10us);
      lock.lock();
      // Taken back while the share is still held. If the share went first, another holder could be
      // admitted and find this bundle still counted.
      bytes -= size;
      --bundles;
    }
  };
  // Declared last, so the threads are joined before the mutex and the counters they use go away.
  std::vector<std::jthread> holders;
  for (const uint64_t size : {1, 1, 1, 1, 60, 60, 500}) holders.emplace_back(hold, size);
}

}  // namespace
}  // namespace korvel::server
