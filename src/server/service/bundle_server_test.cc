// Bundles between two nodes of one process, over gRPC. The holder can be made to misbehave.
#include "server/service/bundle_server.h"

#include <future>
#include <mutex>

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "coordinator/placement.h"
#include "proto/server/rpc_server.h"
#include "server/bucket/node_record.h"
#include "server/common/server_metrics.h"
#include "server/residency/bundle_fetcher.h"
#include "server/testing/bucket_fixture.h"
#include "server/testing/engine_fixture.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;
using internal::v1::FetchBundleRequest;
using internal::v1::FetchBundleResponse;
using proto::BundleStream;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::internal::CaptureStderr;
using ::testing::internal::GetCapturedStderr;

using Script = std::function<grpc::Status(FetchBundleRequest&, BundleStream&)>;

// The peer from which the nodes under test fetch. Its fetch_bundle runs the current script, or
// ends at once with OK and no message if there is none. The mocked calls only fill out the
// interface.
class Holder : public proto::QueryExecService {
 public:
  // Not mocked: a mock's actions can't be changed once the server's threads have called it.
  grpc::Status fetch_bundle(FetchBundleRequest& request, BundleStream& responses) override {
    // The script is copied under the lock and run outside it, so parallel fetches don't wait for
    // each other and a test can set the next script while a call is still running.
    std::unique_lock lock(mutex_);
    const Script answer = answer_;
    lock.unlock();
    return answer ? answer(request, responses) : grpc::Status::OK;
  }
  void script(Script answer) {
    const std::lock_guard lock(mutex_);
    answer_ = std::move(answer);
  }

  MOCK_METHOD(grpc::Status, execute_work,
              (internal::v1::ExecuteWorkRequest&, internal::v1::ExecuteWorkResponse&,
               base::RequestBudget&),
              (override));
  MOCK_METHOD(grpc::Status, resolve_stats,
              (internal::v1::ResolveStatsRequest&, internal::v1::ResolveStatsResponse&,
               base::RequestBudget&),
              (override));
  MOCK_METHOD(grpc::Status, materialize_docs,
              (internal::v1::MaterializeDocsRequest&, internal::v1::MaterializeDocsResponse&,
               base::RequestBudget&),
              (override));

 private:
  std::mutex mutex_;
  Script answer_;
};

// Keeps the last message. `meanwhile` runs while that is being sent.
struct LastMessage final : BundleStream {
  void open() override {}
  bool send(const FetchBundleResponse& response) override {
    message = response;
    if (meanwhile) meanwhile();
    return true;
  }

  FetchBundleResponse message;
  std::function<void()> meanwhile;
};

// A script that sends one fixed message and ends with OK. With `last` false the stream ends
// without a final chunk.
Script answering(std::string data, bool last, std::string refusal = "") {
  FetchBundleResponse response;
  response.set_data(std::move(data));
  response.set_last(last);
  response.set_refusal(std::move(refusal));
  return [response](FetchBundleRequest&, BundleStream& responses) {
    std::ignore = responses.send(response);
    return grpc::Status::OK;
  };
}

// A source node fills the bucket, and a node record in the bucket leads other nodes to the holder,
// whose answers each test scripts. An empty node then gets its segments from the holder or from
// the bucket, and its counters tell which.
class PeerBundlesTest : public BucketTest {
 protected:
  static constexpr size_t SEGMENTS = 8;

  PeerBundlesTest() {
    source_.create("ns");
    // Sealing after each document gives one segment per document, so counters can be compared with
    // SEGMENTS.
    for (size_t i = 0; i < SEGMENTS; ++i) {
      source_.write("ns", numbered_ids("d", 1, i));
      source_.seal_all("ns");
    }
    // The wall time is the largest there is, so the record lies ahead of the clock however far a
    // test moves it.
    put("c/i/nodes/holder",
        NodeRecord{.node = "holder", .addr = address_, .wall_ms = UINT64_MAX}.encode());
  }

  // Shares the clock and the bucket with the source but has no segments of its own yet.
  TestEngine start_empty_node() {
    EngineOptions options = bucket_node_options("empty");
    options.bucket->parallel_requests = 8;
    options.p2p_hydration = true;
    return TestEngine(std::move(options), {clock_, store_});
  }
  void script(Script answer) { holder_->script(std::move(answer)); }

  // What a peer would send to get the source's first segment. The digests go as raw bytes, not as
  // hex.
  FetchBundleRequest first_segment() {
    const SealedSegment segment = source_.view("ns")->sealed().front();
    FetchBundleRequest request;
    request.set_namespace_("ns");
    request.set_bundle_digest(std::string(segment.bundle->view()));
    request.set_segment_digest(std::string(segment.record.base_digest.view()));
    return request;
  }
  // For calls that end well with a final message. That message has either data or a refusal, never
  // both or neither, so an empty return value means that the bundle was served.
  static std::string refusal_of(BundleServer& server, const FetchBundleRequest& request) {
    LastMessage stream;
    EXPECT_TRUE(server.fetch_bundle(request, stream).ok());
    EXPECT_TRUE(stream.message.last());
    EXPECT_NE(stream.message.data().empty(), stream.message.refusal().empty());
    return stream.message.refusal();
  }

  TestEngine source_{bucket_node_options("source"), {clock_, store_}};
  // Started before there was a namespace.
  TestEngine bystander_{bucket_node_options("bystander"), {clock_, store_}};
  // The order of these members matters: the server needs the holder, and the address needs the
  // port that the server was given in place of 0. They are destroyed in reverse, the server before
  // the holder and the nodes.
  const std::shared_ptr<Holder> holder_ = std::make_shared<::testing::NiceMock<Holder>>();
  std::unique_ptr<proto::RpcServer> rpc_ =
      proto::RpcServer::start("127.0.0.1:0", {.query_exec = holder_}).value();
  const std::string address_ = fmt::format("127.0.0.1:{}", rpc_->port());
};

TEST_F(PeerBundlesTest, ParallelHydrationsDoNotCrowdEachOtherOutOfASingleSlot) {
  source_.options().p2p_serve_concurrency = 1;
  source_.restart();
  BundleServer server(*source_);
  script([&](auto& request, auto& responses) { return server.fetch_bundle(request, responses); });
  TestEngine node = start_empty_node();
  EXPECT_EQ(node.exported_ids("ns"), numbered_ids("d", SEGMENTS));
  // Ends the server before the counters of the source are compared and before the local `server`,
  // which the script refers to, goes out of scope.
  rpc_.reset();

  EXPECT_EQ(node->metrics().hydrations_peer_total.value(), SEGMENTS);
  EXPECT_EQ(node->metrics().hydration_s3_bytes_total.value(), 0);
  EXPECT_EQ(source_->metrics().bundle_serves_total.value(), SEGMENTS);
  EXPECT_EQ(source_->metrics().bundle_serve_bytes_total.value(),
            node->metrics().hydration_peer_bytes_total.value());
}

TEST_F(PeerBundlesTest, WhateverAPeerDoesWrongEndsInTheBucketsCopy) {
  // A genuine bundle, but of one segment only. As the answer to all eight requests it is right
  // once and wrong seven times, hence the 1 and SEGMENTS - 1 in the last case.
  const std::string other_bundle =
      must(store_->get("c/i/segments/v2/" + source_.view("ns")->sealed()[0].bundle->to_hex()));
  // `line` must appear on stderr, and an empty one means that nothing about peers is printed.
  // `rejected` counts bundles that arrived whole but with the wrong content, not streams that
  // failed.
  const struct {
    Script script;
    std::string line;
    uint64_t from_peer = 0;
    uint64_t rejected = 0;
  } cases[] = {
      {answering("", true, "BUSY"), ""},
      {answering("", true, "NOT_HELD"), ""},
      {answering("", true, "GO\nAWAY"), R"(: unknown refusal "GO\nAWAY")"},
      {answering("half", false), ": stream ended after 4 bytes without a final chunk"},
      {[](auto&, auto&) { return grpc::Status(grpc::StatusCode::INTERNAL, "on fire"); }, "on fire"},
      {answering("lies", true), "p2p: REJECTED bundle for ns segment", 0, SEGMENTS},
      {answering(other_bundle, true), "p2p: REJECTED bundle for ns segment", 1, SEGMENTS - 1},
  };
  for (const auto& [answer, line, from_peer, rejected] : cases) {
    SCOPED_TRACE(line);
    script(answer);
    CaptureStderr();
    TestEngine node = start_empty_node();
    EXPECT_EQ(node.exported_ids("ns"), numbered_ids("d", SEGMENTS));
    const std::string printed = GetCapturedStderr();
    EXPECT_THAT(printed, HasSubstr(line));
    // BUSY and NOT_HELD are regular answers and leave no trace in the log.
    EXPECT_EQ(printed.contains("p2p:"), !line.empty());
    const ServerMetrics& metrics = node->metrics();
    EXPECT_EQ(metrics.hydrations_peer_total.value(), from_peer);
    EXPECT_EQ(metrics.hydrations_peer_rejected_total.value(), rejected);
    // What the peer did not deliver comes from the bucket: in the last case 8 - 1 = 7 segments.
    EXPECT_EQ(metrics.hydrations_s3_total.value(), SEGMENTS - from_peer);
    // Bytes count once a bundle has arrived whole, even if it is then rejected. The 4 bytes of
    // "half" don't count.
    EXPECT_EQ(metrics.hydration_peer_bytes_total.value() != 0, rejected != 0);
  }
}

TEST_F(PeerBundlesTest, InTheBackgroundOnlyTheBestRankedNodeGoesToTheBucketAtOnce) {
  for (const std::string refusal : {"NOT_HELD", "BUSY"}) {
    script(answering("", true, refusal));
    TestEngine node = start_empty_node();
    const std::string ids[] = {node->node_id(), "holder"};
    // Counts the segments for which this node, at index 0 of `ids`, ranks before the holder.
    const auto ranked_first =
        std::ranges::count_if(node.view("ns")->sealed(), [&](const SealedSegment& segment) {
          return coordinator::placement::rank(segment.record.base_digest, ids)[0] == 0;
        });
    // One second before the wait is over. After NOT_HELD the node has fetched just the segments
    // for which it ranks first; after BUSY it has fetched none.
    clock_.advance(29s);
    node->hydrator_pass();
    const Counter& from_bucket = node->metrics().hydrations_s3_total;
    EXPECT_EQ(from_bucket.value(), refusal == "BUSY" ? 0 : ranked_first);
    // At 30 seconds the rest is fetched too, whatever the refusal and the rank.
    clock_.advance(1s);
    node->hydrator_pass();
    EXPECT_EQ(from_bucket.value(), SEGMENTS);
  }
}

TEST_F(PeerBundlesTest, AFetchIsBoundedInSizeAndTime) {
  BundleBudget budget(1, 1);
  // Any outcome other than Failed reads as "no failure". The request can stay empty, since the
  // scripts here don't look at it.
  const auto failure = [&](FetchLimits limits) {
    const auto outcome = BundleFetcher(budget, limits).fetch_bundle("http://" + address_, {});
    const auto* failed = std::get_if<BundleFetcher::Failed>(&outcome);
    return failed != nullptr ? failed->message : "no failure";
  };
  script(answering("12345", true));
  // The limit is inclusive: 5 bytes pass a limit of 5 and fail one of 4.
  EXPECT_EQ(failure({.bundle_bytes_max = 5}), "no failure");
  EXPECT_EQ(failure({.bundle_bytes_max = 4}),
            "http://" + address_ + ": bundle exceeds the 4-byte decode ceiling");

  std::promise<void> given_up;
  // The stream is opened and then stays silent until the client has given up. share() makes the
  // future copyable, which std::function demands of the lambda that holds it.
  script([silence = given_up.get_future().share()](auto&, auto& responses) {
    responses.open();
    silence.wait();
    return grpc::Status::OK;
  });
  // On a busy machine it may be one of the earlier waits that runs out.
  EXPECT_THAT(failure({.patience = 500ms}),
              ::testing::ContainsRegex("idle for 500ms after 0 bytes|idle before|timeout"));
  given_up.set_value();
}

TEST_F(PeerBundlesTest, OnlyAWholeCopyInAKnownViewIsServed) {
  TestEngine& node = bystander_;
  // Empties the log of requests, so that the check below sees only what the fetch itself causes.
  store_->take_requests();
  {
    // Refers to the engine, so its scope has to end before the restart below.
    BundleServer server(*node);
    // The bystander has not looked at the namespace yet. It must say so without asking the bucket.
    EXPECT_EQ(refusal_of(server, first_segment()), "NOT_HELD");
    EXPECT_THAT(store_->take_requests(), ::testing::IsEmpty());
    // Makes the namespace known to the node, after which the same request is served.
    node.view("ns");
    EXPECT_EQ(refusal_of(server, first_segment()), "");

    FetchBundleRequest request = first_segment();
    // Of the right length but the wrong value: the segment is found by its own digest, and then
    // its encoding doesn't match. With 16 bytes the request fails before the stream is opened.
    request.set_bundle_digest(std::string(32, 'x'));
    CaptureStderr();
    EXPECT_EQ(refusal_of(server, request), "NOT_HELD");
    EXPECT_THAT(GetCapturedStderr(), HasSubstr("p2p: REFUSING to serve ns segment"));
    request.set_bundle_digest(std::string(16, 'x'));
    LastMessage stream;
    EXPECT_EQ(server.fetch_bundle(request, stream).error_code(),
              grpc::StatusCode::INVALID_ARGUMENT);
  }
  // Now the texts stay in the bucket. The missing "p2p:" line shows that the refusal comes before
  // encode_as, which prints a line whenever it refuses.
  node.options().text_locality_bucket = true;
  node.restart_wiped();
  BundleServer server(*node);
  CaptureStderr();
  EXPECT_EQ(refusal_of(server, first_segment()), "NOT_HELD");
  EXPECT_THAT(GetCapturedStderr(), Not(HasSubstr("p2p:")));
}

TEST_F(PeerBundlesTest, ARequestBeyondTheSlotsIsShedAndAStoppedServerSendsNothing) {
  source_.options().p2p_serve_concurrency = 0;  // counts as 1
  source_.restart();
  BundleServer server(*source_);
  LastMessage slow;
  // Runs while the first bundle is being sent, when the only slot is still taken.
  slow.meanwhile = [&] { EXPECT_EQ(refusal_of(server, first_segment()), "BUSY"); };
  EXPECT_TRUE(server.fetch_bundle(first_segment(), slow).ok());
  EXPECT_EQ(refusal_of(server, first_segment()), "");
  EXPECT_EQ(source_->metrics().bundle_serves_shed_total.value(), 1);
  // The slow request and the one after it. The shed request is not a serve.
  EXPECT_EQ(source_->metrics().bundle_serves_total.value(), 2);

  server.stop();
  LastMessage late;
  EXPECT_TRUE(server.fetch_bundle(first_segment(), late).ok());
  // The status is OK even so; only the missing final chunk shows that the bundle did not arrive.
  EXPECT_FALSE(late.message.last());
}

TEST(TokenBucket, DelaysByItsDebtAndSavesOneSecondAtMost) {
  base::ManualClock clock;
  // A rate of 0 means no limit.
  EXPECT_EQ(TokenBucket(0, clock).take(1 << 30), 0s);
  TokenBucket meter(8, clock);
  // 8 megabits are 1,000,000 bytes a second, and the bucket starts with one second saved. Of
  // 2,097,152 bytes 1,097,152 remain as debt, at one microsecond each.
  EXPECT_EQ(meter.take(2 << 20), 1'097'152us);
  clock.advance(1s);
  // The second has paid off 1,000,000 bytes. The 97,152 left and the new 1,000 make 98,152.
  EXPECT_EQ(meter.take(1000), 98'152us);
  clock.advance(1h);
  // An hour saves no more than a second's worth, so this empties the bucket and the next byte has
  // to wait.
  EXPECT_EQ(meter.take(1'000'000), 0s);
  EXPECT_EQ(meter.take(1), 1us);
}

}  // namespace
}  // namespace korvel::server
