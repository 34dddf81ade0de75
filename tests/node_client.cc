/*
 * Gives each remote method a blocking form that returns either the response or the error of the
 * call. Most public methods only pair a method path with its message types and hand the request to
 * a shared helper: unary() for a single response, stream() for a series, first_report() for the
 * start of a series. These helpers wait in await(), which applies the client's patience, and an
 * error found there is passed up as a value, not thrown.
 */
#include "node_client.h"

#include <limits>

#include "base/result.h"

namespace korvel::tests {

using google::protobuf::Message;

NodeClient::NodeClient(const std::string& url, std::chrono::milliseconds patience)
    : RpcClient(proto::RpcChannel::open(url).value()), patience_(patience) {
  // About 2 GiB, the most an int32_t can say, so that a large answer or export page is not refused
  // for its size.
  max_decoding_message_size(std::numeric_limits<int32_t>::max());
}

// The time starts anew with each wait. For a unary call that bounds the whole answer, but for a
// stream only the gap before the next message, so a long export may take longer than the patience
// in total.
Answer<void> NodeClient::await(proto::RpcCall& call) const {
  if (call.wait_until(std::chrono::steady_clock::now() + patience_)) return {};
  return std::unexpected(proto::RpcError{{grpc::StatusCode::DEADLINE_EXCEEDED, "no answer"}, {}});
}

template <typename Response>
Answer<Response> NodeClient::unary(const char* method, const Message& request) const {
  auto pending = call<proto::PendingResponse<Response>>(method, request);
  // Returns from here with DEADLINE_EXCEEDED if the time runs out, so result() is reached only
  // once the wait has succeeded.
  KORVEL_TRY_VOID(await(pending));
  return pending.result();
}

template <typename Response>
Streamed<Response> NodeClient::stream(const char* method, const Message& request,
                                      size_t messages_max) const {
  auto reader = call<proto::ResponseReader<Response>>(method, request);
  // Has three outcomes: an error, an empty optional at the regular end of the stream, or a
  // message. The loop below has to tell them apart.
  const auto next = [&]() -> Answer<std::optional<Response>> {
    KORVEL_TRY_VOID(await(reader));
    return reader.message();
  };
  Streamed<Response> streamed;
  // The limit is checked before the next read. With a limit of 1 the loop leaves after the first
  // message and does not wait for the stream to end; the status then keeps its default, OK.
  while (streamed.messages.size() < messages_max) {
    auto message = next();
    if (!message) streamed.status = message.error().status;
    // The first test stops at an error, whose status was just stored, and the second at the
    // regular end. Messages that came before an error stay in the result.
    if (!message || !*message) break;
    streamed.messages.push_back(std::move(**message));
  }
  return streamed;
}

template <typename Report>
Answer<Report> NodeClient::first_report(const char* method, const Message& request) const {
  // One message is enough, so this returns even if the node would go on sending reports.
  auto reports = stream<Report>(method, request, 1);
  if (reports.messages.empty()) return std::unexpected(proto::RpcError{reports.status, {}});
  return std::move(reports.messages.front());
}

Answer<v1::WriteResponse> NodeClient::write(const Given<v1::WriteRequest>& request) const {
  // The path is a plain string and unary() takes any message, so the compiler cannot notice a path
  // that does not fit the types. Keep the three in step when adding a method.
  return unary<v1::WriteResponse>("/korvel.v1.DataService/Write", request.message);
}

Answer<v1::QueryResponse> NodeClient::query(const Given<v1::QueryRequest>& request) const {
  return unary<v1::QueryResponse>("/korvel.v1.DataService/Query", request.message);
}

Answer<v1::MultiQueryResponse> NodeClient::multi_query(
    const Given<v1::MultiQueryRequest>& request) const {
  return unary<v1::MultiQueryResponse>("/korvel.v1.DataService/MultiQuery", request.message);
}

Answer<v1::BatchQueryResponse> NodeClient::batch_query(
    const Given<v1::BatchQueryRequest>& request) const {
  return unary<v1::BatchQueryResponse>("/korvel.v1.DataService/BatchQuery", request.message);
}

Answer<v1::GetDocumentsResponse> NodeClient::get_documents(
    const Given<v1::GetDocumentsRequest>& request) const {
  return unary<v1::GetDocumentsResponse>("/korvel.v1.DataService/GetDocuments", request.message);
}

Answer<v1::SetSchemaResponse> NodeClient::set_schema(
    const Given<v1::SetSchemaRequest>& request) const {
  return unary<v1::SetSchemaResponse>("/korvel.v1.DataService/SetSchema", request.message);
}

Answer<v1::GetSchemaResponse> NodeClient::get_schema(
    const Given<v1::GetSchemaRequest>& request) const {
  return unary<v1::GetSchemaResponse>("/korvel.v1.DataService/GetSchema", request.message);
}

Answer<v1::CreateNamespaceResponse> NodeClient::create_namespace(
    const Given<v1::CreateNamespaceRequest>& request) const {
  // Namespace methods belong to a service of their own, so the path differs from that of the data
  // methods in more than its last part.
  return unary<v1::CreateNamespaceResponse>("/korvel.v1.NamespaceService/CreateNamespace",
                                            request.message);
}

Answer<v1::DeleteNamespaceResponse> NodeClient::delete_namespace(
    const Given<v1::DeleteNamespaceRequest>& request) const {
  return unary<v1::DeleteNamespaceResponse>("/korvel.v1.NamespaceService/DeleteNamespace",
                                            request.message);
}

Answer<v1::ListNamespacesResponse> NodeClient::list_namespaces(
    const Given<v1::ListNamespacesRequest>& request) const {
  return unary<v1::ListNamespacesResponse>("/korvel.v1.NamespaceService/ListNamespaces",
                                           request.message);
}

Answer<v1::BranchNamespaceResponse> NodeClient::branch_namespace(
    const Given<v1::BranchNamespaceRequest>& request) const {
  return unary<v1::BranchNamespaceResponse>("/korvel.v1.NamespaceService/BranchNamespace",
                                            request.message);
}

Answer<v1::SetRetentionResponse> NodeClient::set_retention(
    const Given<v1::SetRetentionRequest>& request) const {
  return unary<v1::SetRetentionResponse>("/korvel.v1.NamespaceService/SetRetention",
                                         request.message);
}

Answer<v1::WriteStreamResponse> NodeClient::write_stream(
    const std::vector<Given<v1::WriteStreamRequest>>& messages) const {
  auto upload = call<proto::RequestWriter<v1::WriteStreamRequest, v1::WriteStreamResponse>>(
      "/korvel.v1.DataService/WriteStream");
  // A failed send means that the stream is already closed, and further messages would be lost. The
  // reason is not known here; result() fetches it, so a refusal in the middle of an upload still
  // reaches the caller as an error.
  for (const auto& given : messages)
    if (!upload.send(given.message)) break;
  return upload.result();
}

Streamed<v1::QueryStreamResponse> NodeClient::query_stream(
    const Given<v1::QueryStreamRequest>& request) const {
  // A stream that breaks off is not an error value here. The caller has to look at the status next
  // to the messages.
  return stream<v1::QueryStreamResponse>("/korvel.v1.DataService/QueryStream", request.message);
}

Streamed<v1::ExportResponse> NodeClient::export_pages(
    const Given<v1::ExportRequest>& request) const {
  return stream<v1::ExportResponse>("/korvel.v1.DataService/Export", request.message);
}

Answer<std::vector<ExportedDocument>> NodeClient::export_documents(const std::string& name) const {
  v1::ExportRequest request;
  // The accessor ends in an underscore because namespace is a C++ keyword.
  request.set_namespace_(name);
  request.set_include_fields(true);
  request.set_include_text(true);
  auto pages = export_pages(request);
  // A stream that failed halfway gives the error alone, so that nobody takes the pages received
  // until then for the whole namespace.
  if (!pages.status.ok()) return std::unexpected(proto::RpcError{pages.status, {}});
  std::vector<ExportedDocument> documents;
  for (v1::ExportResponse& page : pages.messages) {
    // Documents and versions are parallel lists within a page: version i belongs to document i,
    // and the count starts at 0 again on each page. The document is moved out, which is fine
    // because the pages are local and not read again.
    for (int i = 0; i < page.documents_size(); ++i)
      documents.push_back({std::move(*page.mutable_documents(i)), page.versions().at(i)});
  }
  return documents;
}

Answer<v1::HealthResponse> NodeClient::health() const {
  return unary<v1::HealthResponse>("/korvel.v1.DataService/Health", v1::HealthRequest());
}

Answer<v1::GetNamespaceStatsResponse> NodeClient::namespace_stats(const std::string& name) const {
  v1::GetNamespaceStatsRequest request;
  // Set through the accessor and not through the text form, so a quote in the name needs no
  // escaping.
  request.set_namespace_(name);
  return unary<v1::GetNamespaceStatsResponse>("/korvel.v1.NamespaceService/GetNamespaceStats",
                                              request);
}

Answer<admin::v1::ServerStatsResponse> NodeClient::server_stats() const {
  // Each call opens a new stream, so the figures are fresh every time, and two calls may see
  // different states of the node.
  return first_report<admin::v1::ServerStatsResponse>("/korvel.admin.v1.AdminService/ServerStats",
                                                      admin::v1::ServerStatsRequest());
}

Answer<admin::v1::ClusterStatsResponse> NodeClient::cluster_stats() const {
  return first_report<admin::v1::ClusterStatsResponse>("/korvel.admin.v1.AdminService/ClusterStats",
                                                       admin::v1::ClusterStatsRequest());
}

Answer<bool> NodeClient::is_serving() const {
  using grpc::health::v1::HealthCheckResponse;
  // The request names no service, which in the standard health protocol asks about the server as a
  // whole. Without an answer, the error is returned from here.
  KORVEL_TRY(answer, unary<HealthCheckResponse>("/grpc.health.v1.Health/Check",
                                                grpc::health::v1::HealthCheckRequest()));
  // False means that the node answered but is not ready, and an error that it did not answer
  // properly. Node::start() relies on this difference: it accepts either value and goes on waiting
  // only on an error.
  return answer.status() == HealthCheckResponse::SERVING;
}

}  // namespace korvel::tests
