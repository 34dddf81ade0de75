// Every method that a node offers its clients, as blocking calls. A request is given as a message
// or in protobuf's text form:
//
//   auto answer = client.query("namespace: 'docs' terms: 'pump'");
//   ASSERT_TRUE(answer) << answer.error().message();
//
// Threads: any number may call at once. After a restart of the node the next call connects again.
#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <stdexcept>
#include <string>
#include <vector>

#include <google/protobuf/text_format.h>

#include "grpc/health/v1/health_service.pb.h"
#include "korvel/admin/v1/admin_service.pb.h"
#include "korvel/v1/data_service.pb.h"
#include "korvel/v1/namespace_service.pb.h"
#include "proto/client/rpc_client.h"

namespace korvel::tests {

// A message, or its text.
template <typename Message>
struct Given {
  Given(Message given) : message(std::move(given)) {}    // NOLINT: implicit on purpose
  Given(const char* text) : Given(std::string(text)) {}  // NOLINT
  Given(const std::string& text) {                       // NOLINT
    if (!google::protobuf::TextFormat::ParseFromString(text, &message))
      throw std::runtime_error("not a " + message.GetTypeName() + ": " + text);
  }

  Message message;
};

template <typename Value>
using Answer = proto::RpcResult<Value>;

// The value of a call that must succeed; a refusal is thrown, and so fails the test with its text.
template <typename Value>
Value must(Answer<Value> answer) {
  if (!answer) throw std::runtime_error(answer.error().message());
  return std::move(*answer);
}

// All that a stream sent, and how it ended.
template <typename Response>
struct Streamed {
  std::vector<Response> messages;
  grpc::Status status;
};

struct ExportedDocument {
  v1::Document document;
  v1::DocVersionId version;
};

class NodeClient : public proto::RpcClient<NodeClient> {
 public:
  // A call that has no answer after `patience` is cancelled, and fails with DEADLINE_EXCEEDED.
  explicit NodeClient(const std::string& url,
                      std::chrono::milliseconds patience = std::chrono::minutes(5));

  Answer<v1::WriteResponse> write(const Given<v1::WriteRequest>& request) const;
  Answer<v1::WriteStreamResponse> write_stream(
      const std::vector<Given<v1::WriteStreamRequest>>& messages) const;
  Answer<v1::QueryResponse> query(const Given<v1::QueryRequest>& request) const;
  Streamed<v1::QueryStreamResponse> query_stream(
      const Given<v1::QueryStreamRequest>& request) const;
  Answer<v1::MultiQueryResponse> multi_query(const Given<v1::MultiQueryRequest>& request) const;
  Answer<v1::BatchQueryResponse> batch_query(const Given<v1::BatchQueryRequest>& request) const;
  Answer<v1::GetDocumentsResponse> get_documents(
      const Given<v1::GetDocumentsRequest>& request) const;
  Streamed<v1::ExportResponse> export_pages(const Given<v1::ExportRequest>& request) const;
  // The whole namespace, with texts and fields.
  Answer<std::vector<ExportedDocument>> export_documents(const std::string& name) const;
  Answer<v1::SetSchemaResponse> set_schema(const Given<v1::SetSchemaRequest>& request) const;
  Answer<v1::GetSchemaResponse> get_schema(const Given<v1::GetSchemaRequest>& request) const;
  Answer<v1::HealthResponse> health() const;

  Answer<v1::CreateNamespaceResponse> create_namespace(
      const Given<v1::CreateNamespaceRequest>& request) const;
  Answer<v1::DeleteNamespaceResponse> delete_namespace(
      const Given<v1::DeleteNamespaceRequest>& request) const;
  Answer<v1::ListNamespacesResponse> list_namespaces(
      const Given<v1::ListNamespacesRequest>& request = "") const;
  Answer<v1::BranchNamespaceResponse> branch_namespace(
      const Given<v1::BranchNamespaceRequest>& request) const;
  Answer<v1::SetRetentionResponse> set_retention(
      const Given<v1::SetRetentionRequest>& request) const;
  Answer<v1::GetNamespaceStatsResponse> namespace_stats(const std::string& name) const;

  // The first report of either stream.
  Answer<admin::v1::ServerStatsResponse> server_stats() const;
  Answer<admin::v1::ClusterStatsResponse> cluster_stats() const;
  // What the standard health service says.
  Answer<bool> is_serving() const;

 private:
  template <typename Response>
  Answer<Response> unary(const char* method, const google::protobuf::Message& request) const;
  template <typename Response>
  Streamed<Response> stream(const char* method, const google::protobuf::Message& request,
                            size_t messages_max = SIZE_MAX) const;
  template <typename Report>
  Answer<Report> first_report(const char* method, const google::protobuf::Message& request) const;
  Answer<void> await(proto::RpcCall& call) const;

  std::chrono::milliseconds patience_;
};

}  // namespace korvel::tests
