/*
 * Enters the services' methods in the table that maps call paths to handlers, each with a request
 * size limit and the pool it runs on. The health service is bound in any case, the others only if
 * `services` has them, so a call to a lacking one finds no entry. Each ServiceMethods lives just
 * for its block, but the entries keep references to the services, pools and `reports`, which must
 * outlive the calls.
 */
#include "proto/server/call_methods.h"

#include <algorithm>
#include <cstddef>

namespace korvel::proto {

namespace {

// Larger request messages are refused.
constexpr size_t REQUEST_BYTES_MAX = size_t{32} << 20;
// For the health and admin services; the others take up to 32 MiB.
constexpr size_t SMALL_REQUEST_BYTES_MAX = size_t{4} << 20;

// How long a report on the cluster waits for silent nodes, unless the next one is due before.
constexpr std::chrono::milliseconds PATIENCE_MAX{2000};

}  // namespace

void bind_methods(MethodTable& table, const Services& services, HealthService& health,
                  StandingCalls& reports, const CallPools& pools) {
  {
    ServiceMethods methods(table, "grpc.health.v1.Health", health, SMALL_REQUEST_BYTES_MAX,
                           *pools.local);
    // The path becomes "/grpc.health.v1.Health/Check", so a changed name here cuts off the clients
    // that use the old one.
    methods.unary("Check", &HealthService::check);
    methods.report_call<HealthWatchCall>("Watch");
  }
  if (services.data != nullptr) {
    ServiceMethods methods(table, "korvel.v1.DataService", *services.data, REQUEST_BYTES_MAX,
                           *pools.calls);
    methods.unary("Write", &DataService::write);
    methods.client_stream("WriteStream", &DataService::write_stream);
    methods.unary("Query", &DataService::query);
    // A client that reads slowly holds a thread of `streams`, and those for unary calls stay free.
    methods.server_stream(*pools.streams, "QueryStream", 4, &DataService::query_stream);
    methods.unary("MultiQuery", &DataService::multi_query);
    methods.unary("BatchQuery", &DataService::batch_query);
    methods.unary("GetDocuments", &DataService::get_documents);
    methods.server_stream(*pools.streams, "Export", 2, &DataService::export_documents);
    methods.unary("SetSchema", &DataService::set_schema);
    methods.unary("GetSchema", &DataService::get_schema);
    methods.unary("Health", &DataService::health);
  }
  if (services.query_exec != nullptr) {
    // If these shared `calls`, two nodes whose threads there all wait for each other would never
    // answer.
    ServiceMethods methods(table, "korvel.internal.v1.QueryExecService", *services.query_exec,
                           REQUEST_BYTES_MAX, *pools.peers);
    methods.unary("ExecuteWork", &QueryExecService::execute_work);
    methods.unary("ResolveStats", &QueryExecService::resolve_stats);
    // On `local`, so that methods running on `peers` may wait for a bundle from another node.
    methods.server_stream(*pools.local, "FetchBundle", 2, &QueryExecService::fetch_bundle);
    methods.unary("MaterializeDocs", &QueryExecService::materialize_docs);
  }
  if (services.admin != nullptr) {
    ServiceMethods methods(table, "korvel.admin.v1.AdminService", *services.admin,
                           SMALL_REQUEST_BYTES_MAX, *pools.local);
    methods.reports<admin::v1::ServerStatsRequest>(
        *pools.local, "ServerStats", reports,
        [](AdminService& admin, auto) { return admin.server_stats(); });
    // Unlike the server's own report, this one waits for other nodes, so it doesn't belong on
    // `local`.
    methods.reports<admin::v1::ClusterStatsRequest>(
        *pools.calls, "ClusterStats", reports,
        [](AdminService& admin, std::chrono::milliseconds interval) {
          // An interval of 500 ms is passed on as it is, one of 10 s becomes 2 s.
          return admin.cluster_stats(std::min(interval, PATIENCE_MAX));
        });
  }
  if (services.model != nullptr) {
    ServiceMethods methods(table, "korvel.model.v1.ModelService", *services.model,
                           REQUEST_BYTES_MAX, *pools.peers);
    methods.unary("Embed", &ModelService::embed);
    methods.unary("EmbedTokens", &ModelService::embed_tokens);
    methods.unary("ExpandSparse", &ModelService::expand_sparse);
    methods.unary("Rerank", &ModelService::rerank);
    methods.unary("GetModelInfo", &ModelService::get_model_info);
    methods.unary("Health", &ModelService::health);
  }
  if (services.namespaces != nullptr) {
    ServiceMethods methods(table, "korvel.v1.NamespaceService", *services.namespaces,
                           REQUEST_BYTES_MAX, *pools.calls);
    methods.unary("CreateNamespace", &NamespaceService::create_namespace);
    methods.unary("DeleteNamespace", &NamespaceService::delete_namespace);
    methods.unary("ListNamespaces", &NamespaceService::list_namespaces);
    methods.unary("BranchNamespace", &NamespaceService::branch_namespace);
    methods.unary("SetRetention", &NamespaceService::set_retention);
    methods.unary("GetNamespaceStats", &NamespaceService::get_namespace_stats);
  }
}

}  // namespace korvel::proto
