/*
 * Brings up the node's gRPC server with its five services and a periodic job that publishes
 * readiness. The start goes in a fixed order: first the node with its bundle server, then the
 * services that refer to it, and last the health job, which needs the running RPC server. If a
 * step fails, the half-built node is destroyed on return.
 */
#include "server/service/node_server.h"

#include <chrono>

#include "base/result.h"
#include "proto/server/rpc_server.h"
#include "server/service/admin_service.h"
#include "server/service/bundle_server.h"
#include "server/service/data_service.h"
#include "server/service/model_service.h"
#include "server/service/namespace_service.h"
#include "server/service/query_exec_service.h"
#include "server/state/engine.h"

namespace korvel::server {
namespace {

constexpr std::chrono::seconds HEALTH_INTERVAL{2};

// A check that throws counts as not ready.
bool is_ready(Engine& engine) {
  bool ready = false;
  base::run_reported("readiness check", [&] { ready = engine.serving_ready(); });
  return ready;
}

}  // namespace

Result<std::unique_ptr<NodeServer>> NodeServer::start(const std::string& address, Engine& engine,
                                                      const ModelHost& models) {
  // Plain new, because the constructor is private and std::make_unique could not reach it.
  std::unique_ptr<NodeServer> node(new NodeServer(engine));
  auto rpc = proto::RpcServer::start(
      address, {.data = make_data_service(engine, models),
                .query_exec = make_query_exec_service(engine, *node->bundles_),
                .admin = make_admin_service(engine),
                .model = make_model_service(models),
                .namespaces = make_namespace_service(engine)});
  if (!rpc) return internal_failure("gRPC server: " + rpc.error());

  node->rpc_ = std::move(*rpc);
  // The job refers to the server object itself, which stays in place when the unique_ptr to the
  // node is moved. health_ is declared after rpc_ and so is destroyed before it.
  const auto report_health = [&engine, &rpc = *node->rpc_](const StopFlag&) {
    rpc.set_serving(is_ready(engine));
  };
  KORVEL_TRY_ASSIGN(node->health_, JobHandle::start("korvel-health", HEALTH_INTERVAL,
                                                    JobHandle::FirstPass::AtOnce, report_health));
  return node;
}

NodeServer::NodeServer(Engine& engine) : bundles_(std::make_unique<BundleServer>(engine)) {}

// The bundles are stopped ahead of the members' own destruction, which runs health_, rpc_,
// bundles_. The query service holds a reference to *bundles_, so bundles_ must stay declared
// before rpc_.
NodeServer::~NodeServer() { bundles_->stop(); }

}  // namespace korvel::server
