/*
 * Tests the server from outside: each test gets a real one on a free port of the loopback address
 * and calls it through gRPC clients. The services behind it compare a request with the sample of
 * its type and answer with a sample, which checks a method in both directions. A test that needs
 * other behaviour puts a function into an Override. Raw calls send what a generated stub would
 * not: damaged, missing or oversized messages. Several tests wait without a time limit, so a call
 * that never ends shows as a test that hangs.
 */
#include "proto/server/rpc_server.h"

#include <algorithm>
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
#include <netinet/in.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/log.h"
#include "grpc/health/v1/health_service.grpc.pb.h"
#include "korvel/admin/v1/admin_service.grpc.pb.h"
#include "korvel/internal/v1/query_exec_service.grpc.pb.h"
#include "korvel/model/v1/model_service.grpc.pb.h"
#include "korvel/v1/data_service.grpc.pb.h"
#include "korvel/v1/namespace_service.grpc.pb.h"
#include "proto/codec/message_codec.h"
#include "proto/codec/status_details.h"

#ifdef KORVEL_THREAD_SANITIZER
constexpr bool SLOW_NETWORK = true;  // it looks at whole buffers for every few bytes received
#else
constexpr bool SLOW_NETWORK = false;
#endif

namespace korvel::proto {
namespace {

using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using grpc::Status;
using grpc::StatusCode;
using std::chrono::milliseconds;

// Every field of the message and of the messages in it has a value.
void fill(Message& message, int depth = 0) {
  const google::protobuf::Reflection& fields = *message.GetReflection();
  // The depth ends messages that contain themselves: those at depth 4 are there but empty. In a
  // oneof each field displaces the one set before it, so the last one declared remains.
  for (int i = 0; i < message.GetDescriptor()->field_count() && depth < 4; ++i) {
    const FieldDescriptor* field = message.GetDescriptor()->field(i);
    const auto set = [&](auto add, auto set, auto value) {
      // A repeated field gets a single element. The setters for one value must not be used on
      // repeated fields, nor the adders on others; reflection ends the process on that.
      field->is_repeated() ? (fields.*add)(&message, field, value)
                           : (fields.*set)(&message, field, value);
    };
    using R = google::protobuf::Reflection;
    // The field's number is its value, so two fields of one type that are mixed up on the way
    // don't compare equal.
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
      // One half and, below, one quarter have exact binary forms, so they come back unchanged.
      case FieldDescriptor::CPPTYPE_FLOAT:
        set(&R::AddFloat, &R::SetFloat, 0.5F);
        break;
      case FieldDescriptor::CPPTYPE_DOUBLE:
        set(&R::AddDouble, &R::SetDouble, 0.25);
        break;
      case FieldDescriptor::CPPTYPE_BOOL:
        set(&R::AddBool, &R::SetBool, true);
        break;
      // Not 0, which a proto3 field without presence leaves out of the encoded message, as if it
      // had never been set.
      case FieldDescriptor::CPPTYPE_ENUM:
        set(&R::AddEnumValue, &R::SetEnumValue, 1);
        break;
      // Fields of type bytes come here too. The name of a field is plain ASCII, and so also valid
      // for strings, which must be UTF-8.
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

// Built anew at each use. fill() depends on nothing but the type, so client and server arrive at
// the same message without sharing one.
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
  // The response must come in empty: fill() adds to repeated fields, and a second round would make
  // them longer than those of a sample.
  fill(response);
  return is_sample(request) ? Status::OK : Status(StatusCode::INVALID_ARGUMENT, "another request");
}

template <typename Request, typename Response>
Status answer_thrice(const Request& request, ResponseStream<Response>& responses) {
  Response response;
  // Checked before the stream is opened, so that a wrong request ends with its status and without
  // a message.
  const Status status = answer(request, response);
  if (!status.ok()) return status;
  responses.open();
  for (int i = 0; i < 3; ++i) {
    if (!responses.send(response)) break;
  }
  return status;
}

// What a test puts in place of a method's usual answer, also while calls run.
template <typename... Arguments>
class Override {
 public:
  using Function = std::function<Status(Arguments&...)>;
  // An empty function brings the usual answer back. Calls that have already fetched the function
  // before it go on with their copy.
  void operator=(Function function) {  // NOLINT: nobody needs what it gives back
    const std::lock_guard lock(mutex_);
    function_ = std::move(function);
  }
  // Gives a copy, so that the function runs outside the lock. Some of them block until the test
  // lets them go, and would otherwise hold up other calls and the test that sets a new one.
  Function get() const {
    const std::lock_guard lock(mutex_);
    return function_;
  }

 private:
  mutable std::mutex mutex_;
  Function function_;
};

// One object can stand behind several servers at a time, as in the tests that start a second one,
// and is called from many threads; hence the atomic counters.
struct TestData final : DataService {
  struct Sink final : WriteSink {
    // The sink refers to its service, which must live longer than the stream.
    explicit Sink(TestData& data) : data(data) {}
    Status message(v1::WriteStreamRequest& request, base::RequestBudget&) override {
      // Counted before the comparison, so a message that is refused counts too, but one that can't
      // be decoded never gets here.
      ++data.messages_taken;
      // answer() wants a response to fill. For a single message of the stream only the status
      // matters; the real response comes from end().
      v1::WriteStreamResponse ignored;
      return answer(request, ignored);
    }
    Status end(v1::WriteStreamResponse& response) override {
      fill(response);
      return Status::OK;
    }
    TestData& data;
  };

  Status write(v1::WriteRequest& q, v1::WriteResponse& r, base::RequestBudget&) override {
    // Counted before the override runs, so a test can tell that a call has reached its method
    // while it is still blocked there.
    ++writes;
    const auto other = on_write.get();
    return other ? other(q, r) : answer(q, r);
  }
  std::unique_ptr<WriteSink> write_stream() override { return std::make_unique<Sink>(*this); }
  Status query(v1::QueryRequest& q, v1::QueryResponse& r, base::RequestBudget& budget) override {
    // The override sees the budget but not the request, so a test that sets one may send an empty
    // query.
    const auto other = on_query.get();
    return other ? other(budget) : answer(q, r);
  }
  Status query_stream(v1::QueryStreamRequest& q, ResponseStream<v1::QueryStreamResponse>& r,
                      base::RequestBudget&) override {
    return answer_thrice(q, r);
  }
  Status multi_query(v1::MultiQueryRequest& q, v1::MultiQueryResponse& r,
                     base::RequestBudget&) override {
    return answer(q, r);
  }
  Status batch_query(v1::BatchQueryRequest& q, v1::BatchQueryResponse& r,
                     base::RequestBudget&) override {
    return answer(q, r);
  }
  Status get_documents(v1::GetDocumentsRequest& q, v1::GetDocumentsResponse& r,
                       base::RequestBudget&) override {
    return answer(q, r);
  }
  Status export_documents(v1::ExportRequest& q, ResponseStream<v1::ExportResponse>& r,
                          const base::RequestBudget&) override {
    const auto other = on_export.get();
    return other ? other(r) : answer_thrice(q, r);
  }
  Status set_schema(v1::SetSchemaRequest& q, v1::SetSchemaResponse& r) override {
    return answer(q, r);
  }
  Status get_schema(v1::GetSchemaRequest& q, v1::GetSchemaResponse& r) override {
    return answer(q, r);
  }
  Status health(v1::HealthRequest& q, v1::HealthResponse& r) override { return answer(q, r); }

  Override<v1::WriteRequest, v1::WriteResponse> on_write;
  Override<base::RequestBudget> on_query;
  Override<ResponseStream<v1::ExportResponse>> on_export;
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
  Status execute_work(internal::v1::ExecuteWorkRequest& q, internal::v1::ExecuteWorkResponse& r,
                      base::RequestBudget&) override {
    return answer(q, r);
  }
  Status resolve_stats(internal::v1::ResolveStatsRequest& q, internal::v1::ResolveStatsResponse& r,
                       base::RequestBudget&) override {
    return answer(q, r);
  }
  Status fetch_bundle(internal::v1::FetchBundleRequest& q,
                      ResponseStream<internal::v1::FetchBundleResponse>& r) override {
    return answer_thrice(q, r);
  }
  Status materialize_docs(internal::v1::MaterializeDocsRequest& q,
                          internal::v1::MaterializeDocsResponse& r, base::RequestBudget&) override {
    return answer(q, r);
  }
};

struct TestAdmin final : AdminService {
  admin::v1::ServerStatsResponse server_stats() override {
    // Reports are made on the server's threads while the test reads the times.
    const std::lock_guard lock(mutex);
    reports_at.push_back(std::chrono::steady_clock::now());
    return sample<admin::v1::ServerStatsResponse>();
  }
  admin::v1::ClusterStatsResponse cluster_stats(milliseconds patience) override {
    auto response = sample<admin::v1::ClusterStatsResponse>();
    // Sends the patience back in a field of the response, since the client has no other way to see
    // which value the server derived from its interval.
    response.set_wall_ms(static_cast<uint64_t>(patience.count()));
    return response;
  }

  std::mutex mutex;
  std::vector<std::chrono::steady_clock::time_point> reports_at;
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

std::shared_ptr<grpc::Channel> connect(const std::string& address,
                                       grpc::ChannelArguments arguments = {}) {
  // Channels to the same address would otherwise share one connection within the process. This
  // gives each channel its own.
  arguments.SetInt(GRPC_ARG_USE_LOCAL_SUBCHANNEL_POOL, 1);
  auto channel = grpc::CreateCustomChannel(address, grpc::InsecureChannelCredentials(), arguments);
  // The first attempt in a process can fail (RpcChannel::connect() says why): wait for the next.
  channel->WaitForConnected(std::chrono::system_clock::now() + std::chrono::seconds(10));
  return channel;
}

std::shared_ptr<grpc::Channel> connect(const RpcServer& server,
                                       const grpc::ChannelArguments& arguments = {}) {
  return connect("127.0.0.1:" + std::to_string(server.port()), arguments);
}

std::unique_ptr<RpcServer> started(const std::string& address, Services services,
                                   size_t threads_max = 1000) {
  auto server = RpcServer::start(address, std::move(services), threads_max);
  // Thrown, because ASSERT macros work only in functions that return nothing, and the fixture
  // calls this while its members are being initialized.
  if (!server) throw std::runtime_error(server.error());
  return std::move(*server);
}

// Bytes that need not be a message. `bytes` outlives the buffer.
grpc::ByteBuffer buffer_of(std::initializer_list<std::string_view> bytes) {
  // Static slices point to the bytes instead of copying them, so a message of 32 MiB can be put
  // together from its head and a shared filling at no cost.
  std::vector<grpc::Slice> slices;
  for (const std::string_view part : bytes)
    slices.emplace_back(part.data(), part.size(), grpc::Slice::STATIC_SLICE);
  return {slices.data(), slices.size()};
}

// The order of the members matters. They are destroyed from the last to the first: the channel
// goes before the server, and the server, which waits for its calls, before the test's own hold on
// the services.
class RpcServerTest : public testing::Test {
 protected:
  struct Answer {
    Status status;
    int messages = 0;
  };

  // A call with messages of any bytes.
  Answer call_raw(const std::string& path, const std::vector<std::string>& messages) {
    std::vector<grpc::ByteBuffer> buffers;
    // The buffer points into `message`, which is why the loop takes references: a copy would be
    // gone before the call is made.
    for (const std::string& message : messages) buffers.push_back(buffer_of({message}));
    return call_buffers(path, buffers, 100);
  }
  // Gives up after `answers_max` responses.
  Answer call_buffers(const std::string& path, const std::vector<grpc::ByteBuffer>& messages,
                      int answers_max) {
    grpc::GenericStub stub(channel);
    grpc::CompletionQueue queue;
    grpc::ClientContext context;
    void* tag = nullptr;
    bool ok = false;
    // Waits for the one operation under way and tells whether it succeeded. There is never a
    // second one at the same time, so the tags can all be null.
    const auto done = [&] { return queue.Next(&tag, &ok) && ok; };

    Answer answer;
    const auto call = stub.PrepareCall(&context, path, &queue);
    call->StartCall(nullptr);
    bool open = done();
    for (const grpc::ByteBuffer& message : messages) {
      // The server may end a call before it has read everything. The remaining messages are then
      // dropped, but the status is still fetched below.
      if (!open) break;
      call->Write(message, nullptr);
      open = done();
    }
    call->WritesDone(nullptr);
    done();
    grpc::ByteBuffer response;
    for (call->Read(&response, nullptr); done(); call->Read(&response, nullptr)) {
      // Cancels once. A stream of reports would go on otherwise, and the loop ends when a read
      // fails, be it through this or at the regular end.
      if (++answer.messages == answers_max) context.TryCancel();
    }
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

  const std::shared_ptr<TestData> data = std::make_shared<TestData>();
  const std::shared_ptr<TestAdmin> statistics = std::make_shared<TestAdmin>();
  const std::unique_ptr<RpcServer> server =
      started("127.0.0.1:0", {data, std::make_shared<TestQueryExec>(), statistics,
                              std::make_shared<TestModel>(), std::make_shared<TestNamespaces>()});
  const std::shared_ptr<grpc::Channel> channel = connect(*server);
};

// The types of request and response follow from the method's pointer, so one line in a test covers
// a method. A request that arrives changed shows as a bad status, a changed response in the last
// check.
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

// Three messages are what answer_thrice() sends; fewer or more mean that the server lost or
// doubled some.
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

// The two statistics methods are left to SendsReportsAtTheirIntervals, because their streams don't
// end by themselves.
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
  // True says only that the client's side took the message. That the server got all three is seen
  // from messages_taken.
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(writer->Write(sample<v1::WriteStreamRequest>()));
  writer->WritesDone();
  EXPECT_TRUE(writer->Finish().ok());
  EXPECT_TRUE(is_sample(response));
  EXPECT_EQ(data->messages_taken, 3);

  using Exec = internal::v1::QueryExecService::Stub;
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

TEST_F(RpcServerTest, PassesStatusesOnAndTurnsExceptionsIntoOnes) {
  v1::Overloaded overloaded;
  overloaded.set_resource("engine");
  overloaded.set_retry_after_ms(50);
  // The detail travels with the status, and overloaded_detail() has to find it again in what the
  // client received.
  data->on_write = [&](auto&, auto&) { return overloaded_status("try later", overloaded); };
  Status status = write();
  EXPECT_EQ(status.error_code(), StatusCode::UNAVAILABLE);
  EXPECT_EQ(status.error_message(), "try later");
  const auto detail = overloaded_detail(status);
  ASSERT_TRUE(detail);
  EXPECT_EQ(detail->resource(), "engine");
  EXPECT_EQ(detail->retry_after_ms(), 50U);

  data->on_write = [](auto&, auto&) {
    // A text of 1 MiB is far above what gRPC takes as metadata by default, where the text of a
    // status travels. The code must arrive nevertheless, so nothing is expected of the text.
    return Status(StatusCode::NOT_FOUND, std::string(1 << 20, 'x'));
  };
  EXPECT_EQ(write().error_code(), StatusCode::NOT_FOUND);

  data->on_write = [](auto&, auto&) -> Status { throw std::runtime_error("out of ideas"); };
  status = write();
  EXPECT_EQ(status.error_code(), StatusCode::INTERNAL);
  EXPECT_EQ(status.error_message(), "out of ideas");

  // What a stream sent before its method failed arrives, and its end isn't a good one.
  data->on_export = [](ResponseStream<v1::ExportResponse>& pages) -> Status {
    for (int i = 0; i < 20; ++i) EXPECT_TRUE(pages.send(sample<v1::ExportResponse>()));
    // Not a std::exception, so it has no text. It must become a status all the same and not end
    // the process.
    throw 1;
  };
  // No bytes at all are a valid message whose fields have their defaults, and the override doesn't
  // look at the request.
  const Answer answer = call_raw("/korvel.v1.DataService/Export", {""});
  EXPECT_EQ(answer.messages, 20);
  EXPECT_EQ(answer.status.error_code(), StatusCode::INTERNAL);
}

TEST_F(RpcServerTest, RefusesUnknownPaths) {
  // Near misses: another case, a slash at the end, a name cut short, a method of another service,
  // no method, an unknown service and a doubled slash. Paths are compared whole, not by their
  // beginnings.
  for (const char* path :
       {"/korvel.v1.DataService/write", "/korvel.v1.DataService/Write/",
        "/korvel.v1.DataService/Wri", "/korvel.v1.DataService/CreateNamespace",
        "/korvel.v1.DataService/", "/other.Service/Write", "/korvel.v1.DataService//Write"}) {
    const Answer answer = call_raw(path, {""});
    EXPECT_EQ(answer.status.error_code(), StatusCode::UNIMPLEMENTED) << path;
    EXPECT_EQ(answer.status.error_message(), "") << path;
  }
  const std::string request = sample<v1::WriteRequest>().SerializeAsString();
  // What follows a question mark doesn't belong to the method's name.
  EXPECT_TRUE(call_raw("/korvel.v1.DataService/Write?tenant=1", {request}).status.ok());

  // A server without any service still starts and refuses the calls in the same way as an unknown
  // path.
  const auto empty = started("127.0.0.1:0", {});
  grpc::ClientContext context;
  v1::HealthResponse response;
  const auto stub = v1::DataService::NewStub(connect(*empty));
  EXPECT_EQ(stub->Health(&context, {}, &response).error_code(), StatusCode::UNIMPLEMENTED);
}

// The library complains of each, which must not fill the log.
TEST_F(RpcServerTest, TakesNoCompressedRequests) {
  // log_for_library() passes the library's errors on as warnings, so this is the level at which
  // they appear.
  base::start_logging(base::LogFilter::parse("warn"));
  testing::internal::CaptureStderr();
  for (int i = 0; i < 5; ++i) {
    grpc::ClientContext context;
    context.set_compression_algorithm(GRPC_COMPRESS_GZIP);
    v1::WriteRequest request;
    // Long and uniform, because gRPC sends a message as it is when compression wouldn't make it
    // smaller.
    request.set_namespace_(std::string(1000, 'x'));
    v1::WriteResponse response;
    EXPECT_EQ(data_stub()->Write(&context, request, &response).error_code(),
              StatusCode::UNIMPLEMENTED);
  }
  EXPECT_EQ(data->writes, 0);
  const std::string log = testing::internal::GetCapturedStderr();
  // The first complaint is written and begins a minute of silence, in which the other four are
  // merely counted.
  EXPECT_EQ(std::ranges::count(log, '\n'), 1) << log;
}

TEST_F(RpcServerTest, ReadsRequestsByTheRulesOfTheirKind) {
  const std::string unary = "/korvel.v1.DataService/Write";
  const std::string client_stream = "/korvel.v1.DataService/WriteStream";
  const std::string server_stream = "/korvel.v1.DataService/Export";
  const std::string reports = "/korvel.admin.v1.AdminService/ServerStats";
  // Field 1 with a length of 5, but just two bytes follow. The literal is in two parts because "a"
  // and "b" are hex digits and would be read as part of the escape before them.
  const std::string damaged =
      "\x0a\x05"
      "ab";

  for (const std::string& path : {unary, client_stream, server_stream, reports}) {
    SCOPED_TRACE(path);
    const Answer answer = call_raw(path, {damaged});
    EXPECT_EQ(answer.status.error_code(), StatusCode::INTERNAL);
    EXPECT_TRUE(answer.status.error_message().starts_with("failed to decode Protobuf message: "))
        << answer.status.error_message();
    EXPECT_EQ(answer.messages, 0);
  }
  // These methods need one request. WriteStream isn't among them, as a stream may be empty; the
  // end of this test checks that.
  for (const std::string& path : {unary, server_stream, reports})
    EXPECT_EQ(call_raw(path, {}).status.error_code(), StatusCode::INTERNAL) << path;
  EXPECT_EQ(data->writes, 0);

  // Only the first message counts, but the others must be good too.
  const std::string request = sample<v1::WriteRequest>().SerializeAsString();
  // The empty second message is a valid one, and it doesn't make the method run twice.
  EXPECT_TRUE(call_raw(unary, {request, ""}).status.ok());
  EXPECT_EQ(data->writes, 1);
  // The count stays at 1: the method must not run before the rest of the client's messages has
  // been read, or a damaged one would be found too late.
  EXPECT_EQ(call_raw(unary, {request, damaged}).status.error_code(), StatusCode::INTERNAL);
  EXPECT_EQ(data->writes, 1);

  // A stream's messages are taken one by one; none at all is a stream too.
  const std::string item = sample<v1::WriteStreamRequest>().SerializeAsString();
  // The first item reaches the sink, the second ends the call, and the third isn't looked at.
  EXPECT_EQ(call_raw(client_stream, {item, damaged, item}).status.error_code(),
            StatusCode::INTERNAL);
  EXPECT_EQ(data->messages_taken, 1);
  EXPECT_TRUE(call_raw(client_stream, {}).status.ok());
}

TEST_F(RpcServerTest, LimitsRequestsToTheByte) {
  // The cases send 392 MiB together: six times two messages of 32 MiB, and two of 4 MiB.
  if (SLOW_NETWORK) GTEST_SKIP();
  const struct {
    std::string path;
    size_t limit;
  } cases[] = {
      {"/korvel.v1.DataService/Health", 32 << 20},
      {"/korvel.v1.DataService/WriteStream", 32 << 20},
      {"/korvel.internal.v1.QueryExecService/ResolveStats", 32 << 20},
      {"/korvel.model.v1.ModelService/Health", 32 << 20},
      {"/korvel.v1.NamespaceService/ListNamespaces", 32 << 20},
      {"/korvel.admin.v1.AdminService/ServerStats", 4 << 20},
  };
  const std::string content(32 << 20, 'x');
  for (const auto& [path, limit] : cases) {
    SCOPED_TRACE(path);
    // An unknown field of the length that fills the message.
    const size_t length = limit - 5;
    // The tag of field 15 with a length in front of its content. It takes one byte and the length
    // four, which are the 5 subtracted above.
    std::string field = "\x7a";
    // A varint: seven bits a byte, the lowest first, with the top bit set where more follow. For
    // 32 MiB the length 33,554,427 becomes fb ff ff 0f. The last byte is 1 for the limit of 4 MiB
    // and 15 here, so both lengths take four bytes.
    for (const int shift : {0, 7, 14}) field += static_cast<char>((length >> shift) | 0x80);
    field += static_cast<char>(length >> 21);
    const std::string_view filling = std::string_view(content).substr(0, length);

    const Answer taken = call_buffers(path, {buffer_of({field, filling})}, 1);
    // Either answer shows that the request was decoded and came to its service. Reports don't
    // compare the request; the other services do, and miss the fields of a sample.
    EXPECT_TRUE(taken.messages == 1 || taken.status.error_message() == "another request")
        << taken.status.error_message();
    // One byte above the limit. A single "x" is the tag of a field without its value, so this also
    // shows that the size is checked first: decoding would fail with INTERNAL.
    const Answer refused = call_buffers(path, {buffer_of({field, filling, "x"})}, 1);
    EXPECT_EQ(refused.status.error_code(), StatusCode::OUT_OF_RANGE);
  }
}

// A stream of reports has no end: the client leaves after the first.
TEST_F(RpcServerTest, SendsReportsAtTheirIntervals) {
  admin::v1::AdminService::Stub stub(channel);
  // Pairs of what is asked for and the patience that cluster_stats() then gets. 0 stands for 2000,
  // 1 is raised to the least of 250, and 251 stays. The interval of 10,000 is kept as it is, but
  // the patience ends at 2000.
  for (const auto& [interval_ms, patience_ms] :
       {std::pair(0U, 2000U), {1U, 250U}, {251U, 251U}, {10'000U, 2000U}}) {
    grpc::ClientContext context;
    admin::v1::ClusterStatsRequest request;
    request.set_interval_ms(interval_ms);
    const auto reader = stub.ClusterStats(&context, request);
    admin::v1::ClusterStatsResponse response;
    ASSERT_TRUE(reader->Read(&response));
    EXPECT_EQ(response.wall_ms(), patience_ms);
  }

  grpc::ClientContext context;
  admin::v1::ServerStatsRequest request;
  // Raised to 250 ms, which the gaps below have to show.
  request.set_interval_ms(1);
  const auto reader = stub.ServerStats(&context, request);
  admin::v1::ServerStatsResponse response;
  for (int i = 0; i < 3; ++i) ASSERT_TRUE(reader->Read(&response));
  // The stream is still open, so another report may be under way on a thread of the server.
  const std::lock_guard lock(statistics->mutex);
  ASSERT_GE(statistics->reports_at.size(), 3U);
  // An interval begins when a report has been sent, not when it was begun, so the starts of two
  // reports lie at least that far apart.
  for (int i = 0; i < 2; ++i)
    EXPECT_GE(statistics->reports_at[i + 1] - statistics->reports_at[i], milliseconds(250));
}

// Counts by name: the threads of the pools and of the completion queues are all called "rpc-" and
// something. A thread that ends during the count leaves its file unreadable and the name empty,
// and isn't counted.
size_t server_threads() {
  size_t count = 0;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::ifstream file(thread.path() / "comm");
    std::string name;
    std::getline(file, name);
    count += name.starts_with("rpc-");
  }
  return count;
}

TEST_F(RpcServerTest, HoldsNoThreadForIdleStreamsAndEndsThemWhenItStops) {
  constexpr int STREAMS = SLOW_NETWORK ? 50 : 2000;
  struct Stream {
    grpc::ClientContext context;
    std::unique_ptr<grpc::ClientAsyncReader<admin::v1::ServerStatsResponse>> reader;
    admin::v1::ServerStatsResponse response;
    Status status;
  };
  admin::v1::AdminService::Stub stub(channel);
  admin::v1::ServerStatsRequest request;
  // Nearly 17 minutes, so that after the first report the streams do nothing but wait.
  request.set_interval_ms(1'000'000);
  grpc::CompletionQueue queue;
  // Made at its full size, since a ClientContext can be neither copied nor moved and the calls
  // keep pointers to it.
  std::vector<Stream> streams(STREAMS);
  void* tag = nullptr;
  bool ok = false;
  // Takes one completion for each stream, in whatever order they come. The tags aren't needed,
  // because all streams have the same operation under way.
  const auto all_done = [&] {
    for (int i = 0; i < STREAMS; ++i) {
      ASSERT_TRUE(queue.Next(&tag, &ok));
      ASSERT_TRUE(ok);
    }
  };
  for (Stream& stream : streams)
    stream.reader = stub.AsyncServerStats(&stream.context, request, &queue, nullptr);
  all_done();
  // Once these reads are done, each stream has had its first report.
  for (Stream& stream : streams) stream.reader->Read(&stream.response, nullptr);
  all_done();
  // 2000 streams are open here. If each of them kept a thread, the pools would be full or close to
  // it, and the write below might have to wait for ever.
  EXPECT_LT(server_threads(), 300U);
  EXPECT_TRUE(write().ok());

  // Asked for before the server stops: it completes when the server ends the stream.
  for (Stream& stream : streams) stream.reader->Finish(&stream.status, nullptr);
  // The long grace is the point: streams of reports must be ended by shutdown() itself, or it
  // would wait the whole hour for them.
  server->shutdown(std::chrono::hours(1));
  all_done();
  for (Stream& stream : streams) ASSERT_EQ(stream.status.error_code(), StatusCode::UNAVAILABLE);
}

// Sends pages until its client goes, and tells when it has noticed.
struct EndlessExport {
  explicit EndlessExport(TestData& data) {
    // The function points to this object, which therefore has to outlive the calls that run it.
    data.on_export = [this](ResponseStream<v1::ExportResponse>& pages) {
      v1::ExportResponse page;
      // More than the 65,535 bytes that HTTP/2 lets a stream send at first, so a reader that stops
      // soon holds up the sender.
      page.add_documents()->set_text(std::string(100'000, 'x'));
      while (pages.send(page)) ++sent;
      // Raised before the threads in await_ended() are woken, as they look at the value again.
      ++ended;
      ended.notify_all();
      return Status::OK;
    };
  }
  void await_ended(int count) const {
    // wait() returns when the value is no longer `now`. That may be one end of several, hence the
    // loop.
    for (int now = ended; now < count; now = ended) ended.wait(now);
  }
  std::atomic<int> sent = 0;
  std::atomic<int> ended = 0;
};

TEST_F(RpcServerTest, SlowReadersStopTheirProducersOnly) {
  constexpr int READERS = SLOW_NETWORK ? 2 : 50;
  EndlessExport exports(*data);
  // A client that doesn't take megabytes ahead of its readers.
  grpc::ChannelArguments arguments;
  arguments.SetInt(GRPC_ARG_HTTP2_BDP_PROBE, 0);
  const auto stub = v1::DataService::NewStub(connect(*server, arguments));
  std::vector<grpc::ClientContext> contexts(READERS);
  std::vector<std::unique_ptr<grpc::ClientReader<v1::ExportResponse>>> readers;
  v1::ExportResponse page;
  for (grpc::ClientContext& context : contexts) {
    readers.push_back(stub->Export(&context, {}));
    // The first page shows that the export is running. From here on nobody reads.
    ASSERT_TRUE(readers.back()->Read(&page));
  }
  // Other calls must go on while the exports are blocked in send(), each on a thread of the
  // server.
  for (int i = 0; i < 100; ++i) ASSERT_TRUE(write().ok());
  // What waits on the way to a reader is bounded.
  EXPECT_LT(exports.sent, READERS * 20);
  // The producers are held up, not cut off.
  EXPECT_EQ(exports.ended, 0);

  // A producer blocked in send() must notice that its client has gone. The wait is also needed
  // because `exports` is destroyed before the server of the fixture.
  for (grpc::ClientContext& context : contexts) context.TryCancel();
  exports.await_ended(READERS);
}

TEST_F(RpcServerTest, AMethodLearnsFromItsBudgetThatTheClientHasGone) {
  // Each promise can be fulfilled once, so the method must run a single time.
  std::promise<void> has_begun;
  std::promise<base::RequestBudget::End> end;
  data->on_query = [&](base::RequestBudget& budget) {
    has_begun.set_value();
    while (!budget.is_over()) std::this_thread::sleep_for(milliseconds(1));
    end.set_value(budget.end());
    return Status::OK;
  };
  grpc::ClientContext context;
  // Declared after the context, so that the thread is joined before the context is destroyed.
  std::jthread client([&] {
    v1::QueryResponse response;
    EXPECT_EQ(data_stub()->Query(&context, {}, &response).error_code(), StatusCode::CANCELLED);
  });
  // Cancelled earlier, the call might never reach its method, and nobody would set `end`.
  has_begun.get_future().wait();
  context.TryCancel();
  // The method returns OK, but the client sees its own CANCELLED; the budget is how the method
  // learns of it, and also why.
  EXPECT_EQ(end.get_future().get(), base::RequestBudget::End::Abandoned);
}

// As nodes do that ask each other: each call holds a thread until the next one has been answered.
TEST_F(RpcServerTest, MethodsMayCallTheServerThatRunsThem) {
  // 201 calls are open at the deepest point, from depth 0 to 200, which the fixture's 1000 threads
  // can hold.
  constexpr uint32_t DEPTH = SLOW_NETWORK ? 20 : 200;
  const auto stub = data_stub();
  data->on_write = [&](v1::WriteRequest& request, v1::WriteResponse& response) {
    // The request itself carries the depth: each level adds one document before it passes the
    // request on.
    const auto depth = static_cast<uint32_t>(request.documents_size());
    if (depth == DEPTH) return Status::OK;
    request.add_documents();
    grpc::ClientContext context;
    const Status status = stub->Write(&context, request, &response);
    // Counts the levels on the way back. The innermost call answers 0 and each one above it adds
    // 1, which makes 200 at the top.
    response.set_documents_written(response.documents_written() + 1);
    return status;
  };
  grpc::ClientContext context;
  v1::WriteResponse response;
  EXPECT_TRUE(stub->Write(&context, {}, &response).ok());
  EXPECT_EQ(response.documents_written(), DEPTH);
}

// Or nodes whose clients wait for each other's answers would never get them.
TEST_F(RpcServerTest, AnswersOtherNodesWhileClientsHoldAllThreads) {
  // Five writes and five exports are more than three threads can run, so some of each kind have to
  // wait in line.
  constexpr int THREADS = 3;
  constexpr int CALLS = 10;
  const auto busy =
      started("127.0.0.1:0", {data, std::make_shared<TestQueryExec>(), statistics}, THREADS);
  const auto to_busy = connect(*busy);
  std::latch answered(1);
  data->on_write = [&](auto&, auto&) {
    // Holds the method's thread until the other nodes have been answered.
    answered.wait();
    return Status::OK;
  };
  data->on_export = [&](ResponseStream<v1::ExportResponse>&) {
    answered.wait();
    return Status::OK;
  };
  std::vector<std::future<Status>> calls;
  for (int i = 0; i < CALLS; ++i) {
    // Each call blocks its client, so each needs a thread there as well.
    calls.push_back(std::async(std::launch::async, [&, i] {
      v1::DataService::Stub stub(to_busy);
      grpc::ClientContext context;
      v1::WriteResponse response;
      return i % 2 == 0 ? stub.Write(&context, {}, &response) : stub.Export(&context, {})->Finish();
    }));
  }
  while (data->writes < THREADS) std::this_thread::yield();

  // Clients hold the threads for calls by now. Work for other nodes runs on a pool of its own and
  // must come through.
  internal::v1::QueryExecService::Stub peer(to_busy);
  expect_unary(peer, &internal::v1::QueryExecService::Stub::ExecuteWork);
  expect_stream(peer, &internal::v1::QueryExecService::Stub::FetchBundle);
  // Still three: the remaining writes are waiting, so the threads really were taken all the while.
  EXPECT_EQ(data->writes, THREADS);
  answered.count_down();
  // The calls that had to wait weren't refused and succeed in the end.
  for (auto& call : calls) EXPECT_TRUE(call.get().ok());
}

TEST_F(RpcServerTest, ListensOnItsAddressAlone) {
  const std::string address = "127.0.0.1:" + std::to_string(server->port());
  const auto second = RpcServer::start(address, {});
  ASSERT_FALSE(second);
  EXPECT_EQ(second.error(),
            "cannot listen on " + address + ": Address already in use (os error 98)");
  // Names aren't looked up, the port is required and at most 65535, IPv4 needs its four parts, and
  // IPv6 its brackets.
  for (const char* other : {"localhost:1", "127.0.0.1", "127.1:1", "127.0.0.1:65536", "::1:1", ""})
    EXPECT_FALSE(RpcServer::start(other, {})) << other;

  // Port 0 works for IPv6 too, and the server reports which one it got.
  const auto ipv6 = started("[::1]:0", {.data = data});
  grpc::ClientContext context;
  v1::HealthResponse response;
  const auto stub = v1::DataService::NewStub(connect("[::1]:" + std::to_string(ipv6->port())));
  EXPECT_TRUE(stub->Health(&context, {}, &response).ok());
}

// Without free descriptors no connection can be taken, but once there are some again it goes on.
TEST_F(RpcServerTest, OutlivesTheLackOfFileDescriptors) {
  // Opened first, since the client's side needs a descriptor as well.
  const int client = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  ASSERT_GE(client, 0);
  rlimit limit{};
  getrlimit(RLIMIT_NOFILE, &limit);
  // New descriptors must be below this limit, and 0 to 2 are the standard streams, so nothing can
  // be opened. Those already open keep working. The hard limit stays, or the soft one couldn't be
  // raised again.
  const rlimit none{.rlim_cur = 3, .rlim_max = limit.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  sockaddr_in address{.sin_family = AF_INET,
                      .sin_port = htons(server->port()),
                      .sin_addr = {htonl(INADDR_LOOPBACK)},
                      .sin_zero = {}};
  // Succeeds although the server can't accept: the system completes the connection and keeps it in
  // the listener's queue.
  EXPECT_EQ(::connect(client, reinterpret_cast<const sockaddr*>(&address), sizeof(address)), 0);
  // Time for the listener to try, and fail, to take the connection.
  std::this_thread::sleep_for(milliseconds(100));
  setrlimit(RLIMIT_NOFILE, &limit);
  EXPECT_TRUE(write().ok());
  close(client);
}

TEST_F(RpcServerTest, TellsItsHealth) {
  using Health = grpc::health::v1::Health;
  using Response = grpc::health::v1::HealthCheckResponse;
  const auto stub = Health::NewStub(channel);
  grpc::health::v1::HealthCheckRequest node;
  grpc::health::v1::HealthCheckRequest other;
  other.set_service("korvel.v1.DataService");
  const auto check = [&](const auto& request, Response& response) {
    grpc::ClientContext context;
    return stub->Check(&context, request, &response).error_code();
  };

  Response response;
  grpc::ClientContext context;
  const auto watch = stub->Watch(&context, node);
  // The first status comes at once, without a change.
  ASSERT_TRUE(watch->Read(&response));
  EXPECT_EQ(response.status(), Response::SERVING);
  // The server starts out serving and wakes its watchers on changes alone. False has to come
  // first, or no message would follow and the read below would wait for ever.
  for (const bool serving : {false, true}) {
    server->set_serving(serving);
    const auto expected = serving ? Response::SERVING : Response::NOT_SERVING;
    // The call succeeds also when the node isn't ready; only the status in the response says so.
    EXPECT_EQ(check(node, response), StatusCode::OK);
    EXPECT_EQ(response.status(), expected);
    ASSERT_TRUE(watch->Read(&response));
    EXPECT_EQ(response.status(), expected);
  }
  // The two methods treat an unknown service differently: Check fails, while Watch sends
  // SERVICE_UNKNOWN as an ordinary message.
  EXPECT_EQ(check(other, response), StatusCode::NOT_FOUND);
  grpc::ClientContext other_context;
  const auto other_watch = stub->Watch(&other_context, other);
  ASSERT_TRUE(other_watch->Read(&response));
  EXPECT_EQ(response.status(), Response::SERVICE_UNKNOWN);
}

// Clients that leave at any moment, in all kinds of calls, while the server runs and while it
// stops.
class Crowd {
 public:
  explicit Crowd(const std::shared_ptr<grpc::Channel>& channel, int calls_each) {
    for (unsigned seed = 0; seed < 8; ++seed) {
      threads_.emplace_back([this, channel, calls_each, seed] {
        // Fixed seeds repeat the choices of a run, though not its timing.
        std::mt19937 random(seed);
        const auto data = v1::DataService::NewStub(channel);
        const auto admin = admin::v1::AdminService::NewStub(channel);
        for (int i = 0; i < calls_each && !stopped_; ++i) {
          // A context serves a single call.
          grpc::ClientContext context;
          // Between 0 and 2999 microseconds, so that some calls expire before they are sent and
          // others in the middle.
          context.set_deadline(std::chrono::system_clock::now() +
                               std::chrono::microseconds(random() % 3000));
          call(*data, *admin, context, random);
          ++calls;
        }
      });
    }
  }
  // The threads finish the call they are in; the destructor waits for that. Without stop() it
  // waits until each thread has made its `calls_each` calls.
  void stop() { stopped_ = true; }
  ~Crowd() {
    for (std::thread& thread : threads_) thread.join();
  }
  std::atomic<int> calls = 0;

 private:
  static void call(v1::DataService::Stub& data, admin::v1::AdminService::Stub& admin,
                   grpc::ClientContext& context, std::mt19937& random) {
    // Reads up to nine messages and leaves. Finish() comes last in any case, as gRPC wants for a
    // call that was begun.
    const auto read =
        [&]<typename Response>(const std::unique_ptr<grpc::ClientReader<Response>>& reader) {
          Response response;
          for (auto left = random() % 10; left > 0 && reader->Read(&response); --left) {
          }
          context.TryCancel();
          reader->Finish();
        };
    switch (random() % 4) {
      case 0: {
        v1::WriteResponse response;
        data.Write(&context, sample<v1::WriteRequest>(), &response);
        break;
      }
      case 1: {
        v1::WriteStreamResponse response;
        const auto writer = data.WriteStream(&context, &response);
        // The results are ignored: the deadline may end the call between two messages.
        for (auto left = random() % 10; left > 0; --left)
          writer->Write(sample<v1::WriteStreamRequest>());
        // Half of the writers leave without an end to their stream, the others close it properly.
        if (random() % 2 == 0) context.TryCancel();
        writer->WritesDone();
        writer->Finish();
        break;
      }
      case 2:
        read(data.Export(&context, {}));
        break;
      case 3:
        read(admin.ServerStats(&context, {}));
        break;
    }
  }

  std::atomic<bool> stopped_ = false;
  std::vector<std::thread> threads_;
};

TEST_F(RpcServerTest, SurvivesClientsThatLeave) {
  const EndlessExport exports(*data);
  { const Crowd crowd(channel, SLOW_NETWORK ? 50 : 500); }
  // Back to the usual answer, three messages, which shows below that exports still work after the
  // crowd.
  data->on_export = nullptr;
  EXPECT_TRUE(write().ok());
  EXPECT_EQ(
      call_raw("/korvel.v1.DataService/Export", {sample<v1::ExportRequest>().SerializeAsString()})
          .messages,
      3);
}

TEST_F(RpcServerTest, LeavesNothingBehindWhenItStops) {
  for (const milliseconds grace : {milliseconds(0), milliseconds(20)}) {
    const auto busy = started("127.0.0.1:0", {.data = data, .admin = statistics});
    const EndlessExport exports(*data);
    // Far more calls than can be made in the time, so the crowd is still busy when the server
    // stops.
    Crowd crowd(connect(*busy), 1'000'000);
    while (crowd.calls < (SLOW_NETWORK ? 20 : 200)) std::this_thread::yield();
    // On a thread of its own, so that calls go on arriving during the shutdown.
    const auto stopped = std::async(std::launch::async, [&] { busy->shutdown(grace); });
    // Where everything is slow, the library closes no connection that always has more to write.
    stopped.wait_for(std::chrono::seconds(1));
    crowd.stop();
    // shutdown() returns when no call is left. From then on nothing uses `exports`, which is
    // destroyed before `busy`.
    stopped.wait();
  }
  // The fixture's server shares the services and the process with those that were stopped, and
  // must not have suffered.
  EXPECT_TRUE(write().ok());
  server->shutdown(milliseconds(0));
  // Nobody listens on the port any more, which the client reports in this way.
  EXPECT_EQ(write().error_code(), StatusCode::UNAVAILABLE);
}

}  // namespace
}  // namespace korvel::proto
