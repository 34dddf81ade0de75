/*
 * Runs a real server on the loopback interface and calls it through generated stubs. fill() gives
 * a message values that depend on its type alone, so both ends build the same sample
 * independently: the service refuses a request that differs from it, and the client compares the
 * response with its own. A call that passes has therefore carried its fields both ways. The
 * fixture starts a server for each test, expect_unary and expect_stream make typed calls, and
 * call_raw sends bytes that needn't be a valid message.
 */
#include "proto/rpc_server.h"

#include <atomic>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <latch>
#include <random>
#include <thread>
#include <vector>

#include <google/protobuf/util/message_differencer.h>
#include <grpcpp/create_channel.h>
#include <grpcpp/generic/generic_stub.h>
#include <gtest/gtest.h>

#include "base/temp_dir.h"
#include "grpc/health/v1/health_service.grpc.pb.h"
#include "korvel/admin/v1/admin_service.grpc.pb.h"
#include "korvel/internal/v1/query_exec_service.grpc.pb.h"
#include "korvel/model/v1/model_service.grpc.pb.h"
#include "korvel/v1/data_service.grpc.pb.h"
#include "korvel/v1/namespace_service.grpc.pb.h"
#include "proto/message_codec.h"
#include "proto/status_details.h"

namespace korvel::proto {
namespace {

using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using grpc::Status;
using grpc::StatusCode;
using std::chrono::milliseconds;

// Every field of the message and of the messages in it has a value.
void fill(Message& message, int depth = 0) {
  // The depth bound ends types that contain themselves: messages at depths 0 to 3 are filled,
  // those at depth 4 are present but empty. The scalar values differ from zero, because proto3 can
  // leave such defaults off the wire and a lost field would go unnoticed. Of a oneof only the
  // member set last remains. Start from an empty message, as a second fill would append to
  // repeated fields.
  const google::protobuf::Reflection& fields = *message.GetReflection();
  for (int i = 0; i < message.GetDescriptor()->field_count() && depth < 4; ++i) {
    const FieldDescriptor* field = message.GetDescriptor()->field(i);
    // Takes a pair of Reflection members, since each C++ type has its own: repeated fields get one
    // element through `add`, others are set. The parameter `set` hides the lambda's own name.
    const auto set = [&](auto add, auto set, auto value) {
      field->is_repeated() ? (fields.*add)(&message, field, value)
                           : (fields.*set)(&message, field, value);
    };
    using R = google::protobuf::Reflection;
    const int number = field->number();
    switch (field->cpp_type()) {
      case FieldDescriptor::CPPTYPE_INT32:
        set(&R::AddInt32, &R::SetInt32, number);
        break;
      case FieldDescriptor::CPPTYPE_UINT32:
        set(&R::AddUInt32, &R::SetUInt32, number);
        break;
      case FieldDescriptor::CPPTYPE_INT64:
        set(&R::AddInt64, &R::SetInt64, number);
        break;
      case FieldDescriptor::CPPTYPE_UINT64:
        set(&R::AddUInt64, &R::SetUInt64, number);
        break;
      // 0.5 here and 0.25 for doubles are exact in binary, so comparing for equality works.
      case FieldDescriptor::CPPTYPE_FLOAT:
        set(&R::AddFloat, &R::SetFloat, 0.5F);
        break;
      case FieldDescriptor::CPPTYPE_DOUBLE:
        set(&R::AddDouble, &R::SetDouble, 0.25);
        break;
      case FieldDescriptor::CPPTYPE_BOOL:
        set(&R::AddBool, &R::SetBool, true);
        break;
      case FieldDescriptor::CPPTYPE_ENUM:
        set(&R::AddEnumValue, &R::SetEnumValue, 1);
        break;
      case FieldDescriptor::CPPTYPE_STRING:
        set(&R::AddString, &R::SetString, field->name());
        break;
      case FieldDescriptor::CPPTYPE_MESSAGE:
        fill(*(field->is_repeated() ? fields.AddMessage(&message, field)
                                    : fields.MutableMessage(&message, field)),
             depth + 1);
    }
  }
}

template <typename M>
M sample() {
  M message;
  fill(message);
  return message;
}

template <typename M>
bool is_sample(const M& message) {
  return google::protobuf::util::MessageDifferencer::Equals(message, sample<M>());
}

// Answers a sample of the request's type with one of the response's, unless a test says otherwise.
template <typename Request, typename Response>
Status answer(const Request& request, Response& response) {
  // Filled before the request is compared, so only the status tells a refusal. `response` must
  // come in empty, or its repeated fields would get a second element and no longer match.
  fill(response);
  return is_sample(request) ? Status::OK : Status(StatusCode::INVALID_ARGUMENT, "another request");
}

// Sends the same response three times, the number expect_stream counts on. A request that isn't
// the sample ends the call before the stream is opened. When send() returns false the loop stops,
// and the status is still OK.
template <typename Request, typename Response>
Status answer_thrice(const Request& request, ResponseStream<Response>& responses) {
  Response response;
  const Status status = answer(request, response);
  if (!status.ok()) return status;
  responses.open();
  for (int i = 0; i < 3; ++i) {
    if (!responses.send(response)) break;
  }
  return status;
}

// Handlers run on the server's threads while the test's thread looks on, so the counters are
// atomic. `on_write` and `on_export` are plain and have to be set before the call that is to use
// them.
struct TestData final : DataService {
  // Made anew for each write stream; it refers to the TestData that made it, which must outlive
  // it.
  struct Sink final : WriteSink {
    explicit Sink(TestData& data) : data(data) {}
    Status message(v1::WriteStreamRequest& request) override {
      // Counted before the comparison, so refused messages count too. The response filled here is
      // thrown away: the stream's one response comes from end().
      ++data.messages_taken;
      v1::WriteStreamResponse ignored;
      return answer(request, ignored);
    }
    Status end(v1::WriteStreamResponse& response) override {
      fill(response);
      return Status::OK;
    }
    TestData& data;
  };

  Status write(v1::WriteRequest& q, v1::WriteResponse& r) override {
    ++writes;
    return on_write ? on_write(q, r) : answer(q, r);
  }
  std::unique_ptr<WriteSink> write_stream() override { return std::make_unique<Sink>(*this); }
  Status query(v1::QueryRequest& q, v1::QueryResponse& r) override { return answer(q, r); }
  Status query_stream(v1::QueryStreamRequest& q,
                      ResponseStream<v1::QueryStreamResponse>& r) override {
    return answer_thrice(q, r);
  }
  Status multi_query(v1::MultiQueryRequest& q, v1::MultiQueryResponse& r) override {
    return answer(q, r);
  }
  Status batch_query(v1::BatchQueryRequest& q, v1::BatchQueryResponse& r) override {
    return answer(q, r);
  }
  Status get_documents(v1::GetDocumentsRequest& q, v1::GetDocumentsResponse& r) override {
    return answer(q, r);
  }
  Status export_documents(v1::ExportRequest& q, ResponseStream<v1::ExportResponse>& r) override {
    return on_export ? on_export(r) : answer_thrice(q, r);
  }
  Status set_schema(v1::SetSchemaRequest& q, v1::SetSchemaResponse& r) override {
    return answer(q, r);
  }
  Status get_schema(v1::GetSchemaRequest& q, v1::GetSchemaResponse& r) override {
    return answer(q, r);
  }
  Status health(v1::HealthRequest& q, v1::HealthResponse& r) override { return answer(q, r); }

  std::function<Status(v1::WriteRequest&, v1::WriteResponse&)> on_write;
  std::function<Status(ResponseStream<v1::ExportResponse>&)> on_export;
  std::atomic<int> writes = 0;
  std::atomic<int> messages_taken = 0;
};

struct TestNamespaces final : NamespaceService {
  Status create_namespace(v1::CreateNamespaceRequest& q, v1::CreateNamespaceResponse& r) override {
    return answer(q, r);
  }
  Status delete_namespace(v1::DeleteNamespaceRequest& q, v1::DeleteNamespaceResponse& r) override {
    return answer(q, r);
  }
  Status list_namespaces(v1::ListNamespacesRequest& q, v1::ListNamespacesResponse& r) override {
    return answer(q, r);
  }
  Status branch_namespace(v1::BranchNamespaceRequest& q, v1::BranchNamespaceResponse& r) override {
    return answer(q, r);
  }
  Status set_retention(v1::SetRetentionRequest& q, v1::SetRetentionResponse& r) override {
    return answer(q, r);
  }
  Status get_namespace_stats(v1::GetNamespaceStatsRequest& q,
                             v1::GetNamespaceStatsResponse& r) override {
    return answer(q, r);
  }
};

struct TestQueryExec final : QueryExecService {
  Status execute_work(internal::v1::ExecuteWorkRequest& q,
                      internal::v1::ExecuteWorkResponse& r) override {
    return answer(q, r);
  }
  Status resolve_stats(internal::v1::ResolveStatsRequest& q,
                       internal::v1::ResolveStatsResponse& r) override {
    return answer(q, r);
  }
  Status fetch_bundle(internal::v1::FetchBundleRequest& q,
                      ResponseStream<internal::v1::FetchBundleResponse>& r) override {
    return answer_thrice(q, r);
  }
  Status materialize_docs(internal::v1::MaterializeDocsRequest& q,
                          internal::v1::MaterializeDocsResponse& r) override {
    return answer(q, r);
  }
};

struct TestAdmin final : AdminService {
  admin::v1::ServerStatsResponse server_stats() override {
    return sample<admin::v1::ServerStatsResponse>();
  }
  // Hands `patience` back in wall_ms, so a client can read how much time the server gave. The
  // response therefore differs from the plain sample, unless the value happens to equal that
  // field's number.
  admin::v1::ClusterStatsResponse cluster_stats(milliseconds patience) override {
    auto response = sample<admin::v1::ClusterStatsResponse>();
    response.set_wall_ms(static_cast<uint64_t>(patience.count()));
    return response;
  }
};

struct TestModel final : ModelService {
  Status embed(model::v1::EmbedRequest& q, model::v1::EmbedResponse& r) override {
    return answer(q, r);
  }
  Status embed_tokens(model::v1::EmbedTokensRequest& q,
                      model::v1::EmbedTokensResponse& r) override {
    return answer(q, r);
  }
  Status expand_sparse(model::v1::ExpandSparseRequest& q,
                       model::v1::ExpandSparseResponse& r) override {
    return answer(q, r);
  }
  Status rerank(model::v1::RerankRequest& q, model::v1::RerankResponse& r) override {
    return answer(q, r);
  }
  Status get_model_info(model::v1::GetModelInfoRequest& q,
                        model::v1::GetModelInfoResponse& r) override {
    return answer(q, r);
  }
  Status health(model::v1::HealthRequest& q, model::v1::HealthResponse& r) override {
    return answer(q, r);
  }
};

// With a local subchannel pool each channel has connections of its own. By default gRPC shares
// them between channels with the same address and arguments, and a test could depend on the state
// another left behind.
std::shared_ptr<grpc::Channel> connect(const std::string& address) {
  grpc::ChannelArguments arguments;
  arguments.SetInt(GRPC_ARG_USE_LOCAL_SUBCHANNEL_POOL, 1);
  return grpc::CreateCustomChannel(address, grpc::InsecureChannelCredentials(), arguments);
}

std::shared_ptr<grpc::Channel> connect(const RpcServer& server) {
  return connect("127.0.0.1:" + std::to_string(server.port()));
}

// Throws because the fixture's member initializer needs the server as a value, while the ASSERT
// macros work only in functions that return void.
std::unique_ptr<RpcServer> started(const std::string& address, Services services) {
  auto server = RpcServer::start(address, std::move(services));
  if (!server) throw std::runtime_error(server.error());
  return std::move(*server);
}

class RpcServerTest : public testing::Test {
 protected:
  struct Answer {
    Status status;
    int messages = 0;
  };

  // A call with messages of any bytes.
  Answer call_raw(const std::string& path, const std::vector<std::string>& messages) {
    // The generic stub takes the path as a string and bodies as byte buffers, so neither has to
    // fit a defined method. The queue serves this call alone and one operation runs at a time, so
    // null tags are enough.
    grpc::GenericStub stub(channel);
    grpc::CompletionQueue queue;
    grpc::ClientContext context;
    void* tag = nullptr;
    bool ok = false;
    // Waits for the operation started last. It has to follow each one, even where the result is
    // ignored, or the next wait would get the earlier result.
    const auto done = [&] { return queue.Next(&tag, &ok) && ok; };

    Answer answer;
    const auto call = stub.PrepareCall(&context, path, &queue);
    call->StartCall(nullptr);
    bool open = done();
    for (const std::string& message : messages) {
      // A failed start or write means that the call is over; the reason comes with Finish below.
      if (!open) break;
      const grpc::Slice slice(message);
      call->Write(grpc::ByteBuffer(&slice, 1), nullptr);
      open = done();
    }
    call->WritesDone(nullptr);
    done();
    grpc::ByteBuffer response;
    // The read that finds no more messages completes with `ok` false, which ends the loop
    // uncounted.
    for (call->Read(&response, nullptr); done(); call->Read(&response, nullptr)) ++answer.messages;
    call->Finish(&answer.status, nullptr);
    done();
    return answer;
  }

  std::unique_ptr<v1::DataService::Stub> data_stub() { return v1::DataService::NewStub(channel); }

  Status write() {
    grpc::ClientContext context;
    v1::WriteResponse response;
    return data_stub()->Write(&context, sample<v1::WriteRequest>(), &response);
  }

  // The order of these members matters: the server is given `data`, and the channel needs the
  // server's port. They are destroyed in reverse, so `data` is still there while the server shuts
  // down.
  const std::shared_ptr<TestData> data = std::make_shared<TestData>();
  // Port 0 lets the system choose a free one, so tests running side by side don't collide.
  const std::unique_ptr<RpcServer> server = started(
      "127.0.0.1:0", {data, std::make_shared<TestQueryExec>(), std::make_shared<TestAdmin>(),
                      std::make_shared<TestModel>(), std::make_shared<TestNamespaces>()});
  const std::shared_ptr<grpc::Channel> channel = connect(*server);
};

// Request and response types are deduced from the method's pointer, so a test names the method
// alone. The trace adds the request's type to failures, which would otherwise all point at the
// same lines here.
template <typename Stub, typename Request, typename Response>
void expect_unary(Stub& stub,
                  Status (Stub::*method)(grpc::ClientContext*, const Request&, Response*)) {
  SCOPED_TRACE(Request::descriptor()->full_name());
  grpc::ClientContext context;
  Response response;
  const Status status = (stub.*method)(&context, sample<Request>(), &response);
  EXPECT_TRUE(status.ok()) << status.error_message();
  EXPECT_TRUE(is_sample(response));
}

// Reads until Read returns false before asking for the status, since Finish belongs after the last
// message. The 3 is what answer_thrice sends.
template <typename Stub, typename Request, typename Response>
void expect_stream(Stub& stub, std::unique_ptr<grpc::ClientReader<Response>> (Stub::*method)(
                                   grpc::ClientContext*, const Request&)) {
  SCOPED_TRACE(Request::descriptor()->full_name());
  grpc::ClientContext context;
  const auto reader = (stub.*method)(&context, sample<Request>());
  Response response;
  int messages = 0;
  for (; reader->Read(&response); ++messages) EXPECT_TRUE(is_sample(response));
  EXPECT_EQ(messages, 3);
  EXPECT_TRUE(reader->Finish().ok());
}

TEST_F(RpcServerTest, AnswersEveryMethod) {
  using Data = v1::DataService::Stub;
  Data data_stub(channel);
  expect_unary(data_stub, &Data::Write);
  expect_unary(data_stub, &Data::Query);
  expect_stream(data_stub, &Data::QueryStream);
  expect_unary(data_stub, &Data::MultiQuery);
  expect_unary(data_stub, &Data::BatchQuery);
  expect_unary(data_stub, &Data::GetDocuments);
  expect_stream(data_stub, &Data::Export);
  expect_unary(data_stub, &Data::SetSchema);
  expect_unary(data_stub, &Data::GetSchema);
  expect_unary(data_stub, &Data::Health);

  grpc::ClientContext context;
  v1::WriteStreamResponse response;
  const auto writer = data_stub.WriteStream(&context, &response);
  // Write returning true doesn't mean that the service accepted the message; a refusal shows in
  // Finish.
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(writer->Write(sample<v1::WriteStreamRequest>()));
  // Tells the server that no more messages follow; without it the stream would stay open and
  // Finish would wait.
  writer->WritesDone();
  EXPECT_TRUE(writer->Finish().ok());
  EXPECT_TRUE(is_sample(response));
  // Looked at after Finish, as the server may still be taking messages until then.
  EXPECT_EQ(data->messages_taken, 3);

  using Exec = internal::v1::QueryExecService::Stub;
  // The stubs share the fixture's channel, so one port has to serve these services together.
  Exec exec_stub(channel);
  expect_unary(exec_stub, &Exec::ExecuteWork);
  expect_unary(exec_stub, &Exec::ResolveStats);
  expect_stream(exec_stub, &Exec::FetchBundle);
  expect_unary(exec_stub, &Exec::MaterializeDocs);

  using Model = model::v1::ModelService::Stub;
  Model model_stub(channel);
  expect_unary(model_stub, &Model::Embed);
  expect_unary(model_stub, &Model::EmbedTokens);
  expect_unary(model_stub, &Model::ExpandSparse);
  expect_unary(model_stub, &Model::Rerank);
  expect_unary(model_stub, &Model::GetModelInfo);
  expect_unary(model_stub, &Model::Health);

  using Namespaces = v1::NamespaceService::Stub;
  Namespaces namespace_stub(channel);
  expect_unary(namespace_stub, &Namespaces::CreateNamespace);
  expect_unary(namespace_stub, &Namespaces::DeleteNamespace);
  expect_unary(namespace_stub, &Namespaces::ListNamespaces);
  expect_unary(namespace_stub, &Namespaces::BranchNamespace);
  expect_unary(namespace_stub, &Namespaces::SetRetention);
  expect_unary(namespace_stub, &Namespaces::GetNamespaceStats);
}

}  // namespace
}  // namespace korvel::proto
