/*
 * Serves the calls that one node makes to another, by handing them to the exec_service functions
 * and the bundle server. The three calls with a single answer add to their counters and then go
 * through answer(), which runs the work as a named task under the caller's budget and turns the
 * result into a gRPC status. Bundles are streamed, and go straight to the BundleServer without a
 * budget.
 */
#include "server/service/query_exec_service.h"

#include <string_view>
#include <utility>

#include "server/common/engine_call.h"
#include "server/common/server_metrics.h"
#include "server/fanout/peer_work.h"
#include "server/fanout/wire_plan.h"
#include "server/service/bundle_server.h"
#include "server/state/engine.h"

namespace korvel::server {
namespace {

// Runs the work and moves its result into the response. On an error the response stays as the
// caller passed it, and only the status tells what happened.
template <typename Response, typename Work>
grpc::Status answer(std::string_view task, base::RequestBudget& budget, Response& response,
                    Work work) {
  // Set before the work starts, since the work gets this same budget by reference and has to run
  // under the limit.
  budget.limit_answer(wire::PEER_ANSWER_BYTES_MAX);
  CallResult<Response> result = within(budget, run_task(task, work));
  if (!result) return result.error();
  response = *std::move(result);
  return grpc::Status::OK;
}

class NodeQueryExecService final : public proto::QueryExecService {
 public:
  NodeQueryExecService(Engine& engine, BundleServer& bundles)
      : engine_(engine), bundles_(bundles), metrics_(engine.metrics()) {}

  grpc::Status execute_work(wire::ExecuteWorkRequest& request, wire::ExecuteWorkResponse& response,
                            base::RequestBudget& budget) override {
    metrics_.exec_work_total.add();
    const grpc::Status status = answer("worker task", budget, response, [&] {
      return exec_service::execute_work(engine_, schemas_, request, budget);
    });
    // Reached after a failure too; the size is then that of a response which answer() has not
    // touched.
    metrics_.exec_work_response_bytes_total.add(response.ByteSizeLong());
    return status;
  }

  grpc::Status resolve_stats(wire::ResolveStatsRequest& request,
                             wire::ResolveStatsResponse& response,
                             base::RequestBudget& budget) override {
    metrics_.exec_stats_total.add();
    return answer("stats task", budget, response,
                  [&] { return exec_service::resolve_stats(engine_, request, budget); });
  }

  grpc::Status materialize_docs(wire::MaterializeDocsRequest& request,
                                wire::MaterializeDocsResponse& response,
                                base::RequestBudget& budget) override {
    metrics_.materialize_docs_total.add();
    metrics_.materialize_docs_documents_total.add(request.docs_size());
    return answer("materialize task", budget, response,
                  [&] { return exec_service::materialize_docs(engine_, request, budget); });
  }

  grpc::Status fetch_bundle(internal::v1::FetchBundleRequest& request,
                            proto::BundleStream& responses) override {
    return bundles_.fetch_bundle(request, responses);
  }

 private:
  Engine& engine_;
  BundleServer& bundles_;
  ServerMetrics& metrics_;
  // Kept across calls and handed to execute_work alone; the other methods do without it.
  wire::SchemaCache schemas_;
};

}  // namespace

std::shared_ptr<proto::QueryExecService> make_query_exec_service(Engine& engine,
                                                                 BundleServer& bundles) {
  return std::make_shared<NodeQueryExecService>(engine, bundles);
}

}  // namespace korvel::server
