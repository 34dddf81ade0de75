// What stands behind each method of the five services. The node implements these classes; the
// server (rpc_server.h) reads requests, limits them, calls the method and sends what it answers.
//
// Threads: every method runs on a thread of the server's pools and may block; any number of calls
// run at once, on one object. A request belongs to its call, which may take it apart. A status
// other than OK is the call's answer, sent as it is; what a method throws becomes INTERNAL. A
// method with a budget charges it for what it holds, up to the answer, and ends early once it is
// over; where it may only look at the budget, it bounds its memory by other means.
#pragma once

#include <chrono>
#include <memory>

#include <grpcpp/support/status.h>

#include "base/request_budget.h"
#include "korvel/admin/v1/admin_service.pb.h"
#include "korvel/internal/v1/query_exec_service.pb.h"
#include "korvel/model/v1/model_service.pb.h"
#include "korvel/v1/data_service.pb.h"
#include "korvel/v1/namespace_service.pb.h"
#include "korvel/v1/query.pb.h"

namespace korvel::proto {

// The answers of one server-streaming call, used by the thread that runs its method.
template <typename Response>
class ResponseStream {
 public:
  virtual ~ResponseStream() = default;

  // Sends the headers now instead of with the first message: to be called once the request is
  // accepted, so that a status before it is the call's only answer.
  virtual void open() = 0;

  // Waits while the client reads more slowly than the method writes. False once the client has
  // gone: the method stops then, whatever it returns is sent to nobody.
  [[nodiscard]] virtual bool send(const Response& response) = 0;

  // Returns when nothing waits for the client any more, because it has taken all or has gone.
  virtual void await_sent() {}
};

// The messages of one client-streaming call, in their order and one at a time; the next one is read
// only when the last is done. A status other than OK ends the call. Each message has a budget of
// its own, which doesn't learn that the client has gone.
template <typename Request, typename Response>
class RequestSink {
 public:
  virtual ~RequestSink() = default;
  virtual grpc::Status message(Request& request, base::RequestBudget& budget) = 0;
  // The client has sent everything, or has gone.
  virtual grpc::Status end(Response& response) = 0;
};

class DataService {
 public:
  using WriteSink = RequestSink<v1::WriteStreamRequest, v1::WriteStreamResponse>;

  virtual ~DataService() = default;
  virtual grpc::Status write(v1::WriteRequest& request, v1::WriteResponse& response,
                             base::RequestBudget& budget) = 0;
  virtual std::unique_ptr<WriteSink> write_stream() = 0;
  virtual grpc::Status query(v1::QueryRequest& request, v1::QueryResponse& response,
                             base::RequestBudget& budget) = 0;
  virtual grpc::Status query_stream(v1::QueryStreamRequest& request,
                                    ResponseStream<v1::QueryStreamResponse>& responses,
                                    base::RequestBudget& budget) = 0;
  virtual grpc::Status multi_query(v1::MultiQueryRequest& request, v1::MultiQueryResponse& response,
                                   base::RequestBudget& budget) = 0;
  virtual grpc::Status batch_query(v1::BatchQueryRequest& request, v1::BatchQueryResponse& response,
                                   base::RequestBudget& budget) = 0;
  virtual grpc::Status get_documents(v1::GetDocumentsRequest& request,
                                     v1::GetDocumentsResponse& response,
                                     base::RequestBudget& budget) = 0;
  virtual grpc::Status export_documents(v1::ExportRequest& request,
                                        ResponseStream<v1::ExportResponse>& responses,
                                        const base::RequestBudget& budget) = 0;
  virtual grpc::Status set_schema(v1::SetSchemaRequest& request,
                                  v1::SetSchemaResponse& response) = 0;
  virtual grpc::Status get_schema(v1::GetSchemaRequest& request,
                                  v1::GetSchemaResponse& response) = 0;
  virtual grpc::Status health(v1::HealthRequest& request, v1::HealthResponse& response) = 0;
};

class NamespaceService {
 public:
  virtual ~NamespaceService() = default;
  virtual grpc::Status create_namespace(v1::CreateNamespaceRequest& request,
                                        v1::CreateNamespaceResponse& response) = 0;
  virtual grpc::Status delete_namespace(v1::DeleteNamespaceRequest& request,
                                        v1::DeleteNamespaceResponse& response) = 0;
  virtual grpc::Status list_namespaces(v1::ListNamespacesRequest& request,
                                       v1::ListNamespacesResponse& response) = 0;
  virtual grpc::Status branch_namespace(v1::BranchNamespaceRequest& request,
                                        v1::BranchNamespaceResponse& response) = 0;
  virtual grpc::Status set_retention(v1::SetRetentionRequest& request,
                                     v1::SetRetentionResponse& response) = 0;
  virtual grpc::Status get_namespace_stats(v1::GetNamespaceStatsRequest& request,
                                           v1::GetNamespaceStatsResponse& response) = 0;
};

class QueryExecService {
 public:
  virtual ~QueryExecService() = default;
  virtual grpc::Status execute_work(internal::v1::ExecuteWorkRequest& request,
                                    internal::v1::ExecuteWorkResponse& response,
                                    base::RequestBudget& budget) = 0;
  virtual grpc::Status resolve_stats(internal::v1::ResolveStatsRequest& request,
                                     internal::v1::ResolveStatsResponse& response,
                                     base::RequestBudget& budget) = 0;
  virtual grpc::Status fetch_bundle(
      internal::v1::FetchBundleRequest& request,
      ResponseStream<internal::v1::FetchBundleResponse>& responses) = 0;
  virtual grpc::Status materialize_docs(internal::v1::MaterializeDocsRequest& request,
                                        internal::v1::MaterializeDocsResponse& response,
                                        base::RequestBudget& budget) = 0;
};

// Gives single reports; the server sends one each interval for as long as the client stays.
class AdminService {
 public:
  virtual ~AdminService() = default;
  virtual admin::v1::ServerStatsResponse server_stats() = 0;
  // Waits for silent nodes no longer than `patience`.
  virtual admin::v1::ClusterStatsResponse cluster_stats(std::chrono::milliseconds patience) = 0;
};

class ModelService {
 public:
  virtual ~ModelService() = default;
  virtual grpc::Status embed(model::v1::EmbedRequest& request,
                             model::v1::EmbedResponse& response) = 0;
  virtual grpc::Status embed_tokens(model::v1::EmbedTokensRequest& request,
                                    model::v1::EmbedTokensResponse& response) = 0;
  virtual grpc::Status expand_sparse(model::v1::ExpandSparseRequest& request,
                                     model::v1::ExpandSparseResponse& response) = 0;
  virtual grpc::Status rerank(model::v1::RerankRequest& request,
                              model::v1::RerankResponse& response) = 0;
  virtual grpc::Status get_model_info(model::v1::GetModelInfoRequest& request,
                                      model::v1::GetModelInfoResponse& response) = 0;
  virtual grpc::Status health(model::v1::HealthRequest& request,
                              model::v1::HealthResponse& response) = 0;
};

}  // namespace korvel::proto
