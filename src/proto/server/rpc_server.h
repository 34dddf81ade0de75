// The node's gRPC server: five services and the standard health service on one address. It fixes
// what clients see of every call alike: paths, size limits, refusals and the order of a stream's
// parts; the answers themselves come from the services (services.h).
//
// Threads: any thread may call, but one alone shuts the server down. Methods run on threads of the
// server's own, and must not do so.
//
// Streams of large messages go ten times faster in a process that keeps freed memory instead of
// giving it back after each: mallopt(M_MMAP_THRESHOLD, 32 MiB), mallopt(M_TRIM_THRESHOLD, 64 MiB).
#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <memory>
#include <string>

#include "proto/server/services.h"

namespace korvel::proto {

// A service that is missing answers every method with UNIMPLEMENTED.
struct Services {
  std::shared_ptr<DataService> data = nullptr;
  std::shared_ptr<QueryExecService> query_exec = nullptr;
  std::shared_ptr<AdminService> admin = nullptr;
  std::shared_ptr<ModelService> model = nullptr;
  std::shared_ptr<NamespaceService> namespaces = nullptr;
};

class RpcServer {
 public:
  // Listens on `address`: "127.0.0.1:port" or "[::1]:port", where port 0 takes a free one. The
  // error says why it can't. Of the calls of clients, of their streams and of other nodes,
  // `threads_max` each run at once and the others wait; one that itself waits for a node costs
  // little else.
  static std::expected<std::unique_ptr<RpcServer>, std::string> start(const std::string& address,
                                                                      Services services,
                                                                      size_t threads_max = 4096);
  // As shutdown() with no time to end.
  ~RpcServer();
  RpcServer(const RpcServer&) = delete;
  RpcServer& operator=(const RpcServer&) = delete;

  uint16_t port() const;

  // What the standard health service says of the node; serving at first.
  void set_serving(bool serving);

  // Takes no more calls, lets those under way end for `grace` and cancels the rest. Returns when no
  // call is left.
  void shutdown(std::chrono::milliseconds grace);

 private:
  struct State;
  explicit RpcServer(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

}  // namespace korvel::proto
