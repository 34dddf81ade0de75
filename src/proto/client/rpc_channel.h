// One HTTP/2 connection to one node. Any number of calls (rpc_client.h) run on it at a time; when
// it breaks, the next call connects again.
//
// Threads: any thread may use a channel, and a copy of it, which shares the connection.
// Lifetime: the connection closes with the last copy and the last call.
#pragma once

#include <chrono>
#include <expected>
#include <memory>
#include <optional>
#include <string>

namespace grpc {
class Channel;
}

namespace korvel::proto {

// Where a node is reached that advertises `address`, which may be a URL already.
std::string peer_url(const std::string& address);

class RpcChannel {
 public:
  // Without a connection: every call fails.
  RpcChannel() = default;

  // How long an attempt to connect may take.
  using Bound = std::optional<std::chrono::milliseconds>;

  // Returns once the connection is up. The error is the transport's text, or "timeout" when `bound`
  // passes first. `url` is "http://host:port": without a port it is 80, and a path is ignored.
  static std::expected<RpcChannel, std::string> connect(const std::string& url,
                                                        Bound bound = std::nullopt);

  // Leaves connecting to the first call, which fails where connect() would. The error is about the
  // URL.
  static std::expected<RpcChannel, std::string> open(const std::string& url,
                                                     Bound bound = std::nullopt);

  // For calls: what the next one runs on, nullptr without a connection, and what they report that
  // found it broken.
  std::shared_ptr<grpc::Channel> transport() const;
  void give_up(const std::shared_ptr<grpc::Channel>& broken) const;

 private:
  class Endpoint;
  std::shared_ptr<Endpoint> endpoint_;
};

}  // namespace korvel::proto
