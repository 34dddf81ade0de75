// Calls over the network interface of one machine: how many a second the server answers, and how
// fast a stream of large messages goes. Clients and server share the process and its processors, so
// the figures tell the cost of both sides; the methods themselves do nothing.
#include <atomic>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include <benchmark/benchmark.h>
#include <grpcpp/channel.h>
#include <grpcpp/generic/generic_stub.h>
#include <malloc.h>

#include "proto/client/rpc_channel.h"
#include "proto/codec/message_codec.h"
#include "proto/server/rpc_server.h"

namespace korvel::proto {
namespace {

// Measures calls against a gRPC server that the benchmark starts in its own process, with this
// service behind it. Clients use a generic stub, which takes a method's path and bytes already
// encoded, so they build each request once and never parse an answer. The unary benchmarks spread
// their calls over a few client threads, each with its own completion queue, while the stream
// benchmark reads in the benchmark's thread. Methods that no benchmark calls just return an OK
// status or a null sink.
class EchoService final : public DataService {
 public:
  grpc::Status write(v1::WriteRequest& request, v1::WriteResponse& response,
                     base::RequestBudget&) override {
    response.set_documents_written(static_cast<uint32_t>(request.documents_size()));
    return grpc::Status::OK;
  }
  grpc::Status query(v1::QueryRequest& request, v1::QueryResponse& response,
                     base::RequestBudget&) override {
    // Ten hits whatever k the request has, with scores falling from 10 to 1, so that each answer
    // costs the same to encode and send.
    for (int i = 0; i < 10; ++i) {
      v1::Hit& hit = *response.add_hits();
      hit.set_doc_id("document-" + std::to_string(i));
      hit.set_score(10 - i);
    }
    response.add_analyzed_terms(request.query());
    return grpc::Status::OK;
  }
  grpc::Status export_documents(v1::ExportRequest&, ResponseStream<v1::ExportResponse>& responses,
                                const base::RequestBudget&) override {
    // Filled once and sent again and again, so making the text is no part of the cost of a page.
    v1::ExportResponse page;
    page.add_documents()->set_text(std::string(1 << 20, 'x'));
    // Has no end of its own: it sends until send returns false, so a reader that has enough must
    // cancel the call.
    while (responses.send(page)) {
    }
    return grpc::Status::OK;
  }
  std::unique_ptr<WriteSink> write_stream() override { return nullptr; }
  grpc::Status query_stream(v1::QueryStreamRequest&, ResponseStream<v1::QueryStreamResponse>&,
                            base::RequestBudget&) override {
    return {};
  }
  grpc::Status multi_query(v1::MultiQueryRequest&, v1::MultiQueryResponse&,
                           base::RequestBudget&) override {
    return {};
  }
  grpc::Status batch_query(v1::BatchQueryRequest&, v1::BatchQueryResponse&,
                           base::RequestBudget&) override {
    return {};
  }
  grpc::Status get_documents(v1::GetDocumentsRequest&, v1::GetDocumentsResponse&,
                             base::RequestBudget&) override {
    return {};
  }
  grpc::Status set_schema(v1::SetSchemaRequest&, v1::SetSchemaResponse&) override { return {}; }
  grpc::Status get_schema(v1::GetSchemaRequest&, v1::GetSchemaResponse&) override { return {}; }
  grpc::Status health(v1::HealthRequest&, v1::HealthResponse&) override { return {}; }
};

std::shared_ptr<grpc::Channel> connect(const RpcServer& server) {
  const auto channel = RpcChannel::connect("http://127.0.0.1:" + std::to_string(server.port()));
  if (!channel) std::abort();
  return channel->transport();
}

// Port 0 lets the system pick a free port, which connect() then asks the server for.
std::unique_ptr<RpcServer> start_server() {
  // As rpc_server.h advises.
  mallopt(M_MMAP_THRESHOLD, 32 << 20);
  // Up to 64 MiB of free memory stay at the top of the heap. With the line above, blocks the size
  // of a page are reused and not mapped and unmapped each time.
  mallopt(M_TRIM_THRESHOLD, 64 << 20);
  auto server = RpcServer::start("127.0.0.1:0", {.data = std::make_shared<EchoService>()});
  if (!server) std::abort();
  return std::move(*server);
}

// One caller: its next call begins when the last one is answered.
struct Caller {
  // Starts one call and returns at once. The caller itself is the tag that comes out of the queue,
  // and gRPC writes into its response and status, so it must not move or go away until then.
  void call(grpc::GenericStub& stub, const std::string& path, const grpc::ByteBuffer& request,
            grpc::CompletionQueue& queue) {
    // A ClientContext serves a single call, so each call gets a new one.
    context = std::make_unique<grpc::ClientContext>();
    reader = stub.PrepareUnaryCall(context.get(), path, request, &queue);
    reader->StartCall();
    reader->Finish(&response, &status, this);
  }

  std::unique_ptr<grpc::ClientContext> context;
  std::unique_ptr<grpc::GenericClientAsyncResponseReader> reader;
  grpc::ByteBuffer response;
  grpc::Status status;
};

constexpr int CLIENT_THREADS_MAX = 4;

// Makes `calls` calls from `callers` callers.
void make_calls(const RpcServer& server, const std::string& path, const grpc::ByteBuffer& request,
                int callers, int calls) {
  // The callers must divide evenly by the threads: 512 make 4 threads of 128, and 1 makes a single
  // thread. With 6, each of the 4 threads would get one caller and two would be lost.
  const int threads = std::min(callers, CLIENT_THREADS_MAX);
  // The first call of each caller is taken off beforehand, since it starts without asking the
  // counter: of 40,000 calls by 512 callers, 39,488 are left to hand out.
  std::atomic<int> calls_left = calls - callers;
  // Declared after the counter, so the threads are joined on return while all that they hold by
  // reference still exists.
  std::vector<std::jthread> clients;
  for (int thread = 0; thread < threads; ++thread) {
    clients.emplace_back([&] {
      grpc::GenericStub stub(connect(server));
      grpc::CompletionQueue queue;
      // Sized once and never grown, because the addresses of its elements are the tags.
      std::vector<Caller> waiting(static_cast<size_t>(callers / threads));
      for (Caller& caller : waiting) caller.call(stub, path, request, queue);
      void* tag = nullptr;
      bool ok = false;
      for (size_t under_way = waiting.size(); under_way > 0;) {
        // Whether the call succeeded is in the caller's status, which is filled in before its tag
        // arrives.
        queue.Next(&tag, &ok);
        Caller& caller = *static_cast<Caller*>(tag);
        if (!caller.status.ok()) std::abort();
        // Takes a call only if the value before the subtraction was positive. The counter then
        // falls below zero, once for each caller that stops. Relaxed order will do, as the threads
        // share nothing but the number.
        if (calls_left.fetch_sub(1, std::memory_order_relaxed) > 0)
          caller.call(stub, path, request, queue);
        else
          --under_way;
      }
    });
  }
}

void unary_calls(benchmark::State& state, const std::string& path,
                 const google::protobuf::Message& message) {
  const auto server = start_server();
  const grpc::ByteBuffer request = encode(message);
  const auto callers = static_cast<int>(state.range(0));
  // One iteration is a whole batch, which includes starting the threads and connecting them. A
  // lone caller has one call under way at a time, so its batch is smaller.
  const int calls = callers == 1 ? 5'000 : 40'000;
  for (auto _ : state) make_calls(*server, path, request, callers, calls);
  state.SetItemsProcessed(state.iterations() * calls);
}

void write_calls(benchmark::State& state) {
  v1::WriteRequest request;
  request.set_namespace_("notes");
  v1::Document& document = *request.add_documents();
  document.set_doc_id("document-1");
  document.set_text("a short text of a few words");
  (*document.mutable_fields())["title"] = "Title";
  // The path alone selects the method, so it must fit the type of the message; the compiler can't
  // check that.
  unary_calls(state, "/korvel.v1.DataService/Write", request);
}

void query_calls(benchmark::State& state) {
  v1::QueryRequest request;
  request.set_namespace_("notes");
  request.set_query("short AND text");
  request.set_k(10);
  unary_calls(state, "/korvel.v1.DataService/Query", request);
}

// Pages of a megabyte to one reader.
void stream_pages(benchmark::State& state) {
  const auto server = start_server();
  grpc::GenericStub stub(connect(*server));
  grpc::CompletionQueue queue;
  grpc::ClientContext context;
  void* tag = nullptr;
  bool ok = false;
  const auto stream = stub.PrepareCall(&context, "/korvel.v1.DataService/Export", &queue);
  // Waits for the one operation under way. There is never a second, so null tags are enough.
  const auto ended = [&] { return queue.Next(&tag, &ok) && ok; };
  stream->StartCall(nullptr);
  ended();
  // Sends the only request and closes the client's side of the stream.
  stream->WriteLast(encode(v1::ExportRequest()), {}, nullptr);
  ended();
  grpc::ByteBuffer page;
  int64_t bytes = 0;
  for (auto _ : state) {
    stream->Read(&page, nullptr);
    if (!ended()) std::abort();
    bytes += static_cast<int64_t>(page.Length());
  }
  state.SetBytesProcessed(bytes);
  // The service would go on sending pages otherwise.
  context.TryCancel();
}

// The time of a call is its share of the whole run, the CPU time that of all threads.
BENCHMARK(write_calls)->Arg(1)->Arg(16)->Arg(128)->Arg(512)->UseRealTime()->MeasureProcessCPUTime();
BENCHMARK(query_calls)->Arg(1)->Arg(16)->Arg(128)->Arg(512)->UseRealTime()->MeasureProcessCPUTime();
BENCHMARK(stream_pages)->UseRealTime()->MeasureProcessCPUTime();

}  // namespace
}  // namespace korvel::proto
