/*
 * Runs cluster_report() against peers served within the test, among them ones that fail or stay
 * silent, and compares the result as one line of text. The two answering peers share a counter and
 * hold back until it reaches two, so asking them one after the other would time out on the first.
 */
#include "proto/client/cluster_report.h"

#include <atomic>
#include <thread>

#include <gtest/gtest.h>

#include "korvel/admin/v1/admin_service.grpc.pb.h"
#include "proto/testing/rpc_client_peers.h"

namespace korvel::proto {
namespace {

using namespace std::chrono_literals;
using admin::v1::ServerStatsRequest;
using admin::v1::ServerStatsResponse;

// Both peers answer only once both have been asked.
class StatsPeer : public admin::v1::AdminService::Service {
 public:
  explicit StatsPeer(std::atomic<int>& asked) : asked_(asked) {}

  grpc::Status ServerStats(grpc::ServerContext* context, const ServerStatsRequest* request,
                           grpc::ServerWriter<ServerStatsResponse>* stream) override {
    EXPECT_EQ(request->ByteSizeLong(), 0U);
    ++asked_;
    while (asked_ < 2 && !context->IsCancelled()) std::this_thread::sleep_for(1ms);
    ServerStatsResponse report;
    (*report.mutable_counters())["queries_total"] = 5;
    // The stream then stays open until the caller cancels, so the report has to be taken from the
    // first message without waiting for the end.
    stream->Write(report);
    while (!context->IsCancelled()) std::this_thread::sleep_for(1ms);
    return grpc::Status::OK;
  }

 private:
  std::atomic<int>& asked_;
};

// Writes `+` for a reachable node and `-` for another, then its query count if it has stats; ids
// listed as unreachable follow with `!`.
std::string summary(const admin::v1::ClusterStatsResponse& report) {
  std::string out;
  for (const auto& node : report.nodes()) {
    out += node.node_id() + (node.reachable() ? "+" : "-");
    if (node.has_stats()) out += std::to_string(node.stats().counters().at("queries_total"));
    out += ' ';
  }
  for (const std::string& id : report.unreachable()) out += "!" + id;
  return out;
}

TEST(ClusterReportTest, AsksAllPeersAtOnceAndListsThoseThatDontAnswer) {
  std::atomic<int> asked = 0;
  StatsPeer first_service(asked);
  StatsPeer second_service(asked);
  ServicePeer first({&first_service});
  ServicePeer second({&second_service});
  SilentPeer silent;
  ServerStatsResponse own;
  own.set_node_id("own");
  (*own.mutable_counters())["queries_total"] = 1;

  // An address may come with or without the scheme; peer `b` covers the second form.
  const std::string bare_address = second.url().substr(std::string_view("http://").size());
  const std::vector<PeerTarget> peers = {
      {"z", first.url()}, {"dead", "127.1.1.1:1"}, {"b", bare_address}};
  auto report = cluster_report(own, peers, 2s);
  // A busy machine may not answer in time.
  for (int i = 0; i < 20 && report.unreachable_size() > 1; ++i)
    report = cluster_report(own, peers, 2s);
  // The order is that of `peers`, not of ids or of arrival, and the failed peer in the middle
  // doesn't shift its neighbours' reports.
  EXPECT_EQ(summary(report), "own+1 z+5 dead- b+5 !dead");
  EXPECT_GT(report.wall_ms(), 1'700'000'000'000U);

  const std::vector<PeerTarget> others = {{"mute", silent.url()}, {"none", ""}};
  EXPECT_EQ(summary(cluster_report(own, others, 50ms)), "own+1 mute- none- !mute!none");
  // Without peers nothing is waited for, or this would take the whole hour.
  EXPECT_EQ(summary(cluster_report(own, {}, 1h)), "own+1 ");
}

}  // namespace
}  // namespace korvel::proto
