// The connections that a node keeps to other nodes, one for each URL. None expires: whoever finds
// one broken, or its node silent, has it forgotten, and the next call connects afresh.
//
// Threads: any. Nothing here waits for the network.
#pragma once

#include <chrono>
#include <expected>
#include <mutex>
#include <string>
#include <unordered_map>

#include "proto/client/rpc_channel.h"

namespace korvel::proto {

class ChannelCache {
 public:
  struct Found {
    RpcChannel channel;
    // To be added to the deadline of the call: the connect bound on a new channel, else zero.
    std::chrono::milliseconds connect_time;
  };

  explicit ChannelCache(std::chrono::milliseconds connect_bound) : connect_bound_(connect_bound) {}

  // The error is about the URL.
  std::expected<Found, std::string> find_or_open(const std::string& url);
  // Calls under way keep their connection.
  void forget(const std::string& url);

 private:
  const std::chrono::milliseconds connect_bound_;
  std::mutex mutex_;
  std::unordered_map<std::string, RpcChannel> channels_;  // guarded by mutex_
};

}  // namespace korvel::proto
