/*
 * Checks the clients from the outside, through what their calls return. A ScriptedPeer plays
 * prepared HTTP/2 frames, for answers that a proper server would hardly give, while a ServicePeer
 * runs the two services defined here, which take their orders from fields of the request. Tests
 * and services share a process, so latches and counters in the service objects tell a test how far
 * the server has come. The cases go from single outcomes over limits, errors and flow control to
 * calls that are dropped at random moments from several threads.
 */
#include "proto/client/rpc_client.h"

#include <atomic>
#include <latch>
#include <random>
#include <set>
#include <thread>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "korvel/internal/v1/query_exec_service.grpc.pb.h"
#include "korvel/v1/data_service.grpc.pb.h"
#include "proto/client/admin_client.h"
#include "proto/client/data_client.h"
#include "proto/client/model_client.h"
#include "proto/client/query_exec_client.h"
#include "proto/codec/status_details.h"
#include "proto/testing/rpc_client_peers.h"

namespace korvel::proto {
namespace {

#ifdef KORVEL_THREAD_SANITIZER
constexpr bool SLOW_NETWORK = true;  // it looks at whole buffers for every few bytes received
#else
constexpr bool SLOW_NETWORK = false;
#endif
// Large enough that a few hundred messages make tens of megabytes, which the tests on streams
// count on; the slow build makes do with a hundredth.
constexpr size_t MESSAGE_BYTES = SLOW_NETWORK ? 2'000 : 200'000;

using namespace std::chrono_literals;
using grpc::StatusCode;
using internal::v1::FetchBundleRequest;
using internal::v1::FetchBundleResponse;
using internal::v1::ResolveStatsRequest;
using internal::v1::ResolveStatsResponse;

// Code and message in one string, so that one comparison covers both: NOT_FOUND with "gone"
// becomes "5 gone".
std::string text(const RpcError& error) {
  return fmt::format("{} {}", static_cast<int>(error.status.error_code()),
                     error.status.error_message());
}

// Runs every script twice, as the answer to a unary call and to a stream, because the two differ
// in what they make of the same frames. A missing message is an error for the unary call and a
// plain end for the stream.
TEST(RpcClientTest, EveryAnswerHasItsOutcome) {
  using frames::headers;
  using frames::message;
  using frames::trailers;
  const std::string answer = headers({{":status", "200"}, {"content-type", "application/grpc"}});
  const std::string gzip = headers(
      {{":status", "200"}, {"content-type", "application/grpc"}, {"grpc-encoding", "gzip"}});
  // A single block of headers that also ends the stream, so the status comes without a message
  // before it.
  const auto only_trailers = [](const std::string& status) {
    return headers({{":status", "200"},
                    {"content-type", "application/grpc"},
                    {"grpc-status", status},
                    {"grpc-message", "gone"}},
                   frames::END);
  };
  // Both read a text from field 1.
  const std::string a(
      "\x0A\x01"
      "a");
  // The literal is in two pieces because a hex escape takes in all hex digits that follow: "\x01b"
  // would be the one byte 0x1B.
  const std::string b(
      "\x0A\x01"
      "b");
  // Announces five bytes of text and has only one, so parsing has to fail.
  const std::string broken(
      "\x0A\x05"
      "a");
  // Outcomes are compared by their beginning, so whatever follows the colon is left open.
  const std::string undecodable = "13 failed to decode Protobuf message: ";

  struct Case {
    const char* name;
    std::string script;
    std::string unary;   // how the outcome begins
    std::string stream;  // the same, behind the messages
    // Handed to the peer, to end the connection behind the script. It also decides whether a
    // stream may lose its last message, see below.
    bool closes = false;
  };
  // Some rows fix a precedence. With two messages the unary call takes the first and ignores the
  // second. A refusal behind a message wins over that message, but a message that can't be decoded
  // wins over the refusal: status 9 is then not reported.
  const Case cases[] = {
      {"a message", answer + message(a) + trailers(0), "a", "a, end"},
      {"more than one", answer + message(a) + message(b) + trailers(0), "a", "a, b, end"},
      {"none", answer + trailers(0), "13 Missing response message.", "end"},
      {"none, only trailers", only_trailers("0"), "13 Missing response message.", "end"},
      {"refused at once", only_trailers("5"), "5 gone", "5 gone"},
      {"refused after a message", answer + message(a) + trailers(9, "late"), "9 late", "a, 9 late"},
      {"compressed", gzip + message(a, true) + trailers(0), "12 ", "12 "},
      {"damaged", answer + message(broken) + trailers(0), undecodable, undecodable},
      {"damaged and refused", answer + message(broken) + trailers(9), undecodable, undecodable},
      {"reset", answer + frames::frame(frames::RESET, 0, {"\0\0\0\2", 4}), "13 ", "13 "},
      {"an error page", headers({{":status", "503"}}, frames::END), "14 ", "14 ", true},
      {"lost before the answer", "", "14 ", "14 ", true},
      {"lost after the headers", answer, "14 ", "14 ", true},
      {"lost after a message", answer + message(a), "14 ", "a, 14 ", true},
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    ScriptedPeer peer(one.script, one.closes);
    const auto channel = RpcChannel::connect(peer.url());
    ASSERT_TRUE(channel) << channel.error();
    auto only = ModelServiceClient(*channel).get_model_info({});
    const auto result = only.result();
    const std::string unary = result ? result->name() : text(result.error());
    EXPECT_TRUE(unary.starts_with(one.unary)) << unary;

    auto stream = AdminServiceClient(*channel).server_stats({});
    std::string outcome;
    auto next = stream.message();
    // There are two ways to stop: an error leaves `next` without a value, the end of the stream
    // gives a value that holds no message. The line behind the loop tells them apart.
    for (; next && *next; next = stream.message()) outcome += (*next)->node_id() + ", ";
    outcome += next ? "end" : text(next.error());
    // The library can drop a message when the connection is lost right behind it.
    const bool is_lost = one.closes && outcome.starts_with("14 ");
    EXPECT_TRUE(outcome.starts_with(one.stream) || is_lost) << outcome;
    // It stays at its end.
    const auto after = stream.message();
    // Asking again has to repeat the end or the same error, not wait or start anew.
    EXPECT_EQ(after ? "end" : text(after.error()), next ? "end" : text(next.error()));
  }
}

TEST(RpcClientTest, CallsNeedAConnection) {
  auto call = ModelServiceClient(RpcChannel()).get_model_info({});
  // The time given is the clock's epoch, long past, so only an outcome that is there already can
  // make this true.
  EXPECT_TRUE(call.wait_until({}));
  EXPECT_EQ(text(call.result().error()), "2 Service was not ready: the client is not connected");
  auto writes = DataServiceClient(RpcChannel()).write_stream();
  EXPECT_FALSE(writes.send({}));
  EXPECT_EQ(writes.result().error().status.error_code(), StatusCode::UNKNOWN);
}

// Pads `text`, a field somewhere inside `message`, until the whole message takes exactly `bytes`
// when serialized. `bytes` must be at least 16, or the subtraction wraps around.
template <typename Message>
void grow_to(Message& message, std::string& text, size_t bytes) {
  // Nearly the full size first, so that the length prefixes already have their final width. For
  // 100 bytes in a field with a one-byte tag: 84 characters serialize to 86 bytes, the next line
  // adds the missing 14, and 98 characters make 100.
  text.assign(bytes - 16, 'x');
  text.append(bytes - message.ByteSizeLong(), 'x');
  // Fails where the last characters made a length prefix one byte longer after all.
  ASSERT_EQ(message.ByteSizeLong(), bytes);
}

// The namespace of a request says what to do with it. A latch can't be set again, so a test that
// uses one needs a service object of its own.
class QueryExecPeer : public internal::v1::QueryExecService::Service {
 public:
  // Answers with as many bytes as the namespace says, or as the word there asks for.
  grpc::Status ResolveStats(grpc::ServerContext* context, const ResolveStatsRequest* request,
                            ResolveStatsResponse* response) override {
    {
      // Handlers of concurrent calls run on different threads of the server.
      const std::lock_guard lock(mutex);
      // The peer's address includes its port, so the size of the set is the number of connections,
      // not of calls.
      callers.insert(context->peer());
    }
    // A call for which no deadline was set must not be given one by the client.
    EXPECT_EQ(context->raw_deadline().tv_sec, gpr_inf_future(GPR_CLOCK_REALTIME).tv_sec);
    if (request->namespace_() == "busy") {
      // Goes out beside the status, and the quotes in the message below test how errors are
      // escaped when printed.
      context->AddTrailingMetadata("node", "n1");
      v1::Overloaded detail;
      detail.set_retry_after_ms(50);
      return overloaded_status("try \"later\"", detail);
    }
    // Goes on only when three calls are here at the same time. A client that sent its calls one
    // after the other would hang.
    if (request->namespace_() == "together") together.arrive_and_wait();
    if (request->namespace_() == "until cancelled") {
      // Reported before the loop, so the test knows that the call has reached the server when it
      // drops it.
      waiting.count_down();
      while (!context->IsCancelled()) std::this_thread::sleep_for(1ms);
    }
    // Words and the empty name give 0 here, and the response stays empty.
    if (const size_t size = strtoul(request->namespace_().c_str(), nullptr, 10))
      grow_to(*response, *response->add_segments()->mutable_unit(), size);
    return grpc::Status::OK;
  }

  // Chunks of the size that the namespace says: one for each byte of the digest, or as many as the
  // client takes.
  grpc::Status FetchBundle(grpc::ServerContext*, const FetchBundleRequest* request,
                           grpc::ServerWriter<FetchBundleResponse>* stream) override {
    FetchBundleResponse chunk;
    grow_to(chunk, *chunk.mutable_data(), strtoul(request->namespace_().c_str(), nullptr, 10));
    for (size_t left = request->bundle_digest().size(); left > 0; --left) stream->Write(chunk);
    // With an empty digest the loop above did nothing, and chunks are written until a write fails
    // because the client has let go.
    if (!request->bundle_digest().empty()) return grpc::Status::OK;
    while (stream->Write(chunk)) ++chunks;
    // Only after the last count, so whoever waited for the latch reads the final number of chunks.
    gone.count_down();
    return grpc::Status::OK;
  }

  std::latch together{3};
  std::latch waiting{1};
  std::latch gone{1};
  std::atomic<int> chunks = 0;
  std::mutex mutex;
  std::set<std::string> callers;  // guarded by `mutex`
};

ResolveStatsRequest stats_of(const std::string& name) {
  ResolveStatsRequest request;
  request.set_namespace_(name);
  return request;
}

TEST(RpcClientTest, LimitsAreExact) {
  QueryExecPeer service;
  ServicePeer peer({&service});
  auto client = *QueryExecServiceClient::connect(peer.url());
  // Asks for the same size as a unary answer and as a single chunk, and expects both to be treated
  // alike. The size of the unary answer stands for success, the negated status code for failure.
  const auto outcome = [&](size_t response_bytes) {
    const auto result = client.resolve_stats(stats_of(std::to_string(response_bytes))).result();
    FetchBundleRequest request;
    request.set_namespace_(std::to_string(response_bytes));
    request.set_bundle_digest("1");
    const auto chunk = client.fetch_bundle(request).message();
    EXPECT_EQ(result ? StatusCode::OK : result.error().status.error_code(),
              chunk ? StatusCode::OK : chunk.error().status.error_code());
    // Both branches become size_t, so a negative code wraps around. The comparison below converts
    // its -OUT_OF_RANGE in the same way, and the two still match.
    return result ? result->ByteSizeLong() : -result.error().status.error_code();
  };
  constexpr size_t MIB = 1 << 20;
  for (const size_t limit : {4 * MIB, 8 * MIB, size_t{1000}}) {
    // 4 MiB is tried without being set, which pins the default. The other two show that a limit
    // can be raised and lowered.
    if (limit != 4 * MIB) client.max_decoding_message_size(limit);
    if (SLOW_NETWORK && limit >= MIB) continue;
    EXPECT_EQ(outcome(limit), limit);
    EXPECT_EQ(outcome(limit + 1), -StatusCode::OUT_OF_RANGE);
  }

  client.max_encoding_message_size(100);
  ResolveStatsRequest request;
  grow_to(request, *request.mutable_namespace_(), 100);
  EXPECT_TRUE(client.resolve_stats(request).result());
  // Starts the text afresh, so the request of 100 bytes can be used again. One byte more has to be
  // refused.
  grow_to(request, *request.mutable_namespace_(), 101);
  EXPECT_EQ(text(client.resolve_stats(request).result().error()),
            "11 request of 101 bytes, the limit is 100");
}

TEST(RpcClientTest, ErrorsKeepDetailsAndMetadata) {
  QueryExecPeer service;
  ServicePeer peer({&service});
  const auto result =
      QueryExecServiceClient::connect(peer.url())->resolve_stats(stats_of("busy")).result();
  ASSERT_FALSE(result);
  const RpcError& error = result.error();
  EXPECT_EQ(overloaded_detail(error.status)->retry_after_ms(), 50U);
  // Beginning and end are compared separately, which leaves the remaining bytes of the details
  // open.
  EXPECT_TRUE(error.message().starts_with(
      R"(status: UNAVAILABLE, message: "try \"later\"", details: [8, 14, )"))
      << error.message();
  EXPECT_TRUE(error.message().ends_with(R"(], metadata: {"node": "n1"})")) << error.message();
}

TEST(RpcClientTest, OneThreadRunsManyCallsOnOneConnection) {
  QueryExecPeer service;
  ServicePeer peer({&service});
  const auto client = *QueryExecServiceClient::connect(peer.url() + "/any/path");
  // A copy has to share the connection, which the count of callers proves at the end.
  const auto copy = client;
  // Optional, so that the call can be destroyed at a chosen moment below.
  std::optional dropped = client.resolve_stats(stats_of("until cancelled"));
  auto first = client.resolve_stats(stats_of("together"));
  auto second = copy.resolve_stats(stats_of("together"));
  service.waiting.wait();
  // Can't be done yet: the handler waits for three calls, and the third is made only further down.
  EXPECT_FALSE(first.wait_until(std::chrono::steady_clock::now() + 5ms));
  // Destroying the call has to cancel it on the server, whose handler loops until then. The calls
  // beside it must not notice.
  dropped.reset();
  auto third = client.resolve_stats(stats_of("together"));
  EXPECT_TRUE(first.result());
  EXPECT_TRUE(second.result());
  // The largest time point means no limit, and must not overflow on its way to the system's clock
  // functions.
  EXPECT_TRUE(third.wait_until(std::chrono::steady_clock::time_point::max()));
  EXPECT_TRUE(third.result());
  EXPECT_EQ(service.callers.size(), 1U);
  // Connecting anew opens a second connection, even to the same address.
  EXPECT_TRUE(QueryExecServiceClient::connect(peer.url())->resolve_stats({}).result());
  EXPECT_EQ(service.callers.size(), 2U);
}

TEST(RpcClientTest, UnreadStreamsHoldThePeerBack) {
  QueryExecPeer service;
  ServicePeer peer({&service});
  auto client = *QueryExecServiceClient::connect(peer.url());
  FetchBundleRequest request;
  request.set_namespace_(std::to_string(MESSAGE_BYTES));
  {
    // No digest is set, so the peer writes for as long as the client takes chunks.
    auto stream = client.fetch_bundle(request);
    EXPECT_TRUE(stream.wait_for_headers(std::chrono::steady_clock::time_point::max()));
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(stream.message().value());
    // Gives the peer time to run ahead as far as flow control lets it. A client that buffered
    // without bound would take far more than the limit below.
    std::this_thread::sleep_for(50ms);
  }
  // The stream went with its scope, which is what makes the peer's write fail.
  service.gone.wait();
  // 40 MiB are 41,943,040 bytes, so at 200,000 bytes each up to 209 chunks may have been written.
  EXPECT_LT(service.chunks * MESSAGE_BYTES, size_t{40} << 20);
}

class DataPeer : public v1::DataService::Service {
 public:
  grpc::Status WriteStream(grpc::ServerContext*, grpc::ServerReader<v1::WriteStreamRequest>* stream,
                           v1::WriteStreamResponse* response) override {
    v1::WriteStreamRequest request;
    uint32_t received = 0;
    while (stream->Read(&request)) {
      // Counts from 0, so a lost, doubled or swapped request no longer matches and ends the call
      // with ABORTED.
      if (request.write().mutation_id() != std::to_string(received++))
        return {StatusCode::ABORTED, "out of order"};
      // Here the flag only serves as the sign to end the call while the client is still sending.
      if (request.write().flush()) return {StatusCode::NOT_FOUND, "no such namespace"};
    }
    response->set_messages_received(received);
    return grpc::Status::OK;
  }
};

v1::WriteStreamRequest write_of(int number) {
  v1::WriteStreamRequest request;
  request.mutable_write()->set_mutation_id(std::to_string(number));
  request.mutable_write()->set_namespace_(std::string(MESSAGE_BYTES, 'x'));
  return request;
}

TEST(RpcClientTest, RequestsArriveInOrderUntilThePeerEndsTheCall) {
  DataPeer service;
  ServicePeer peer({&service});
  const auto client = *DataServiceClient::connect(peer.url());
  for (const int count : {0, 1, 200}) {
    auto stream = client.write_stream();
    for (int i = 0; i < count; ++i) ASSERT_TRUE(stream.send(write_of(i)));
    // The peer answers only when its reading ends, so result() has to close the requests first. A
    // count of 0 shows that this works without any request.
    EXPECT_EQ(stream.result()->messages_received(), static_cast<uint32_t>(count));
  }

  auto refused = client.write_stream();
  int sent = 0;
  for (bool goes_on = true; goes_on; ++sent) {
    auto request = write_of(sent);
    request.mutable_write()->set_flush(sent == 3);
    // The refusal needs time to arrive, so requests behind number 3 may still be accepted. Hence
    // only a lower bound: if sending number 3 already fails, `sent` ends at 4.
    goes_on = refused.send(request);
  }
  EXPECT_GE(sent, 4);
  EXPECT_EQ(text(refused.result().error()), "5 no such namespace");

  // This one says so without having read anything: a request that waits for room must end too.
  const std::string script = frames::headers({{":status", "200"},
                                              {"content-type", "application/grpc"},
                                              {"grpc-status", "8"},
                                              {"grpc-message", "full"}},
                                             frames::END);
  ScriptedPeer early(script, false, ScriptedPeer::Answers::AT_ONCE);
  auto blocked = DataServiceClient::connect(early.url())->write_stream();
  // Ends only if send() returns false, also when it was waiting for room as the status came in.
  while (blocked.send(write_of(0))) {
  }
  EXPECT_EQ(text(blocked.result().error()), "8 full");
}

// Calls are let go of at every stage, with and without their connection, while others go on.
TEST(RpcClientTest, CallsCanBeDroppedAtAnyMoment) {
  QueryExecPeer query_service;
  DataPeer data_service;
  ServicePeer peer({&query_service, &data_service});
  const auto shared = *RpcChannel::connect(peer.url());
  std::vector<std::thread> threads;
  for (unsigned seed = 0; seed < 8; ++seed) {
    threads.emplace_back([&, seed] {
      // One generator per thread, seeded by its number: the choices are the same in every run, the
      // timing is not.
      std::mt19937 random(seed);
      for (int round = 0; round < (SLOW_NETWORK ? 4 : 40); ++round) {
        // One round in four has a channel of its own, which goes away together with its calls. The
        // others share one.
        const RpcChannel channel = random() % 4 ? shared : *RpcChannel::open(peer.url());
        // Between 0 and 990 microseconds ahead, so some unary calls finish in time and others are
        // dropped half-way.
        const auto soon = std::chrono::steady_clock::now() + 10us * (random() % 100);
        FetchBundleRequest bundle;
        bundle.set_namespace_(std::to_string(MESSAGE_BYTES));
        bundle.set_bundle_digest("123");
        auto unary =
            QueryExecServiceClient(channel).resolve_stats(stats_of(std::to_string(MESSAGE_BYTES)));
        auto chunks = QueryExecServiceClient(channel).fetch_bundle(bundle);
        auto writes = DataServiceClient(channel).write_stream();
        for (unsigned i = random() % 3; i > 0; --i) {
          // The numbers run downwards from 2 or 1, and the peer expects 0 first, so it aborts the
          // call. A send with i = 2 comes first and must succeed, while one with i = 1 may already
          // meet the refusal.
          EXPECT_TRUE(writes.send(write_of(static_cast<int>(i))) || i < 2);
          // At most two of the three chunks are read, so the stream is let go of before its end.
          EXPECT_TRUE(chunks.message());
        }
        if (unary.wait_until(soon)) {
          EXPECT_TRUE(unary.result());
        }
        // Assigning drops the old stream while the new one is already under way.
        if (random() % 2) chunks = QueryExecServiceClient(channel).fetch_bundle(bundle);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // After all that, the shared connection must still serve a call.
  EXPECT_TRUE(QueryExecServiceClient(shared).resolve_stats({}).result());
}

}  // namespace
}  // namespace korvel::proto
