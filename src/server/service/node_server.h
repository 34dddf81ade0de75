// A node on the network: its services behind one gRPC port, and the job that keeps the standard
// health service in step with the node's readiness.
//
// Lifetime: the engine and the models outlive it. Its end cancels the calls under way and waits for
// their methods to return.
#pragma once

#include <memory>
#include <string>

#include "server/common/job_handle.h"
#include "server/common/server_error.h"

namespace korvel::proto {
class RpcServer;
}

namespace korvel::server {

class BundleServer;
class Engine;
class ModelHost;

class NodeServer {
 public:
  // Takes calls on `address`, an IP address with a port, from now on.
  static Result<std::unique_ptr<NodeServer>> start(const std::string& address, Engine& engine,
                                                   const ModelHost& models);
  ~NodeServer();

 private:
  explicit NodeServer(Engine& engine);

  const std::unique_ptr<BundleServer> bundles_;
  std::unique_ptr<proto::RpcServer> rpc_;
  JobHandle health_;
};

}  // namespace korvel::server
