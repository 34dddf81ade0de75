// What one node asks of another to answer queries and to copy segments. Threads and lifetimes: see
// rpc_client.h.
#pragma once

#include "korvel/internal/v1/query_exec_service.pb.h"
#include "proto/client/rpc_client.h"

namespace korvel::proto {

using FetchBundleStream = ResponseReader<internal::v1::FetchBundleResponse>;

// Work, statistics and documents come back as one response each, while a bundle arrives as a
// stream. The methods only name the path and the types; connection and call handling come from the
// base, whose constructors are taken over as they are.
class QueryExecServiceClient : public RpcClient<QueryExecServiceClient> {
 public:
  using RpcClient::RpcClient;

  auto execute_work(const internal::v1::ExecuteWorkRequest& request) const {
    return call<PendingResponse<internal::v1::ExecuteWorkResponse>>(
        "/korvel.internal.v1.QueryExecService/ExecuteWork", request);
  }
  auto resolve_stats(const internal::v1::ResolveStatsRequest& request) const {
    return call<PendingResponse<internal::v1::ResolveStatsResponse>>(
        "/korvel.internal.v1.QueryExecService/ResolveStats", request);
  }
  auto materialize_docs(const internal::v1::MaterializeDocsRequest& request) const {
    return call<PendingResponse<internal::v1::MaterializeDocsResponse>>(
        "/korvel.internal.v1.QueryExecService/MaterializeDocs", request);
  }
  // The caller gets a reader instead of a finished response and takes the bundle from it message
  // by message, so it need not hold all of it at once.
  auto fetch_bundle(const internal::v1::FetchBundleRequest& request) const {
    return call<FetchBundleStream>("/korvel.internal.v1.QueryExecService/FetchBundle", request);
  }
};

}  // namespace korvel::proto
