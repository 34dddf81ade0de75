// The three calls that a coordinator makes to other nodes. A call is under way once it is made, so
// one thread starts all calls of a round and then waits for each; letting go of one cancels it.
//
// Threads: any number may make calls; a reply belongs to one.
#pragma once

#include <chrono>
#include <expected>
#include <functional>
#include <memory>
#include <string>

#include "base/request_budget.h"
#include "server/fanout/peer_messages.h"

namespace korvel::server::fanout {

// The error says why there is no answer, for the log.
template <typename Response>
using PeerResult = std::expected<Response, std::string>;

// To be called once. Waits for the answer, but neither past the deadline that the call began with
// nor for long once the budget of the request is over. The answer is charged to that.
template <typename Response>
using Reply = std::move_only_function<PeerResult<Response>(base::RequestBudget& budget)>;

// `address` is the one that the node advertises, which may be empty.
class Peers {
 public:
  virtual ~Peers() = default;

  virtual Reply<wire::ExecuteWorkResponse> execute_work(
      const std::string& address, const wire::ExecuteWorkRequest& request) = 0;
  virtual Reply<wire::ResolveStatsResponse> resolve_stats(
      const std::string& address, const wire::ResolveStatsRequest& request) = 0;
  virtual Reply<wire::MaterializeDocsResponse> materialize_docs(
      const std::string& address, const wire::MaterializeDocsRequest& request) = 0;
};

// Over gRPC, on one kept connection a node. Replies must not outlive it.
std::unique_ptr<Peers> make_network_peers();

// How long the answer may take over a connection that is up.
std::chrono::milliseconds time_allowed(const wire::ExecuteWorkRequest& request);
std::chrono::milliseconds time_allowed(const wire::ResolveStatsRequest& request);
std::chrono::milliseconds time_allowed(const wire::MaterializeDocsRequest& request);

}  // namespace korvel::server::fanout
