/*
 * Sends a query's requests to other nodes and hands back replies that are collected later. start
 * finds the channel, sets the deadline by the size and the work of the request, and makes the
 * call. await runs when the reply is invoked: it waits in short steps, charges the answer to the
 * budget and drops a channel that looks broken from the cache. Failures to connect and a missing
 * address also come out of the reply, as text.
 */
#include "server/fanout/peers.h"

#include <algorithm>
#include <utility>

#include <fmt/core.h>

#include "base/saturating.h"
#include "proto/client/channel_cache.h"
#include "proto/client/query_exec_client.h"
#include "server/query/query_params.h"

namespace korvel::server::fanout {
namespace {

using Client = proto::QueryExecServiceClient;
using std::chrono::milliseconds;

constexpr milliseconds PEER_CONNECT_TIMEOUT{2000};
// How soon a waiting thread notices that its request is over.
constexpr milliseconds BUDGET_CHECK_INTERVAL{100};

constexpr uint64_t CALL_MS = 2000;
constexpr uint64_t REQUEST_BYTES_PER_MS = 1000;
constexpr uint64_t MS_PER_HIT_AND_UNIT = 2;
constexpr uint64_t MS_PER_DOCUMENT = 20;
// A year: k is the client's number, and a deadline must not overflow the clock.
constexpr uint64_t WORK_MS_MAX = uint64_t{365} * 24 * 60 * 60 * 1000;

// A request of 50,000 bytes with 80 ms of work gets 2000 + 50 + 80 = 2130 ms.
milliseconds time_for(const google::protobuf::Message& request, uint64_t work_ms) {
  return milliseconds(CALL_MS + request.ByteSizeLong() / REQUEST_BYTES_PER_MS +
                      std::min(work_ms, WORK_MS_MAX));
}

// Other codes, such as INVALID_ARGUMENT, concern the request itself, so the channel is kept for
// the next one.
bool points_at_the_connection(grpc::StatusCode code) {
  return code == grpc::StatusCode::CANCELLED || code == grpc::StatusCode::UNKNOWN ||
         code == grpc::StatusCode::UNAVAILABLE;
}

// Fails only when the reply is invoked, so callers meet it in the same place as a failure on the
// network.
template <typename Response>
Reply<Response> failed_reply(std::string why) {
  return [why = std::move(why)](auto&) -> PeerResult<Response> { return std::unexpected(why); };
}

class NetworkPeers final : public Peers {
 public:
  Reply<wire::ExecuteWorkResponse> execute_work(const std::string& address,
                                                const wire::ExecuteWorkRequest& request) override {
    return start(&Client::execute_work, "owner", address, request);
  }
  Reply<wire::ResolveStatsResponse> resolve_stats(
      const std::string& address, const wire::ResolveStatsRequest& request) override {
    return start(&Client::resolve_stats, "stats candidate", address, request);
  }
  Reply<wire::MaterializeDocsResponse> materialize_docs(
      const std::string& address, const wire::MaterializeDocsRequest& request) override {
    return start(&Client::materialize_docs, "materialization candidate", address, request);
  }

 private:
  // The call is made while the lambda is built, so that several peers can be at work before the
  // first reply is awaited. The lambda holds this, so the object must outlive its replies.
  // time_allowed is picked by the type of the request, so a new kind of request needs an overload
  // of its own.
  template <typename Request, typename Response>
  Reply<Response> start(proto::PendingResponse<Response> (Client::*method)(const Request&) const,
                        std::string_view callee, const std::string& address,
                        const Request& request) {
    if (address.empty())
      return failed_reply<Response>(fmt::format("{} has no advertised address", callee));
    std::string url = proto::peer_url(address);
    auto found = channels_.find_or_open(url);
    if (!found) return failed_reply<Response>(fmt::format("connect {}: {}", url, found.error()));

    const auto deadline =
        std::chrono::steady_clock::now() + found->connect_time + time_allowed(request);
    Client client(std::move(found->channel));
    client.max_decoding_message_size(wire::PEER_ANSWER_BYTES_MAX);
    return [this, url = std::move(url), deadline, call = (client.*method)(request)](
               base::RequestBudget& budget) mutable { return await(call, url, deadline, budget); };
  }

  template <typename Response>
  PeerResult<Response> await(proto::PendingResponse<Response>& call, const std::string& url,
                             proto::RpcCall::Deadline deadline, base::RequestBudget& budget) {
    // With 250 ms left, the waits end after about 100, 200 and 250 ms.
    const auto next_check = [&] {
      return std::min(deadline, std::chrono::steady_clock::now() + BUDGET_CHECK_INTERVAL);
    };
    for (auto until = next_check(); !call.wait_until(until); until = next_check()) {
      // The channel is kept here, since it is this side that gave up; a deadline, below, counts
      // against the connection.
      if (budget.is_over()) return std::unexpected(url + ": the request is over");
      if (until < deadline) continue;
      channels_.forget(url);
      return std::unexpected(url + ": deadline");
    }
    proto::RpcResult<Response> response = call.result();
    // It is there twice while it is taken apart.
    if (response && !budget.charge(2 * response->ByteSizeLong()))
      return std::unexpected(url + ": the request is over");
    if (response) return *std::move(response);
    if (points_at_the_connection(response.error().status.error_code())) channels_.forget(url);
    return std::unexpected(url + ": " + response.error().message());
  }

  proto::ChannelCache channels_{PEER_CONNECT_TIMEOUT};
};

}  // namespace

std::unique_ptr<Peers> make_network_peers() { return std::make_unique<NetworkPeers>(); }

milliseconds time_allowed(const wire::ExecuteWorkRequest& request) {
  // Three segments and the tail with k = 10 give 2 * 4 * 10 = 80 ms. No units or a k of 0 count as
  // 1, and a huge k saturates before time_for cuts the result to a year.
  const uint64_t units = std::max(request.sealed_units_size() + request.include_tail(), 1);
  const uint64_t k = request.has_plan() ? std::max<uint64_t>(request.plan().k(), 1) : DEFAULT_K;
  return time_for(request, base::saturating_multiply(MS_PER_HIT_AND_UNIT * units, k));
}

milliseconds time_allowed(const wire::ResolveStatsRequest& request) { return time_for(request, 0); }

milliseconds time_allowed(const wire::MaterializeDocsRequest& request) {
  // 50 documents add 1000 ms, and an empty request is timed as one document.
  return time_for(request, MS_PER_DOCUMENT * std::max(request.docs_size(), 1));
}

}  // namespace korvel::server::fanout
