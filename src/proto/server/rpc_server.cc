#include "proto/server/rpc_server.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <semaphore>
#include <utility>
#include <vector>

#include <absl/synchronization/mutex.h>
#include <grpc/grpc.h>
#include <grpc/support/log.h>
#include <grpcpp/resource_quota.h>
#include <grpcpp/server_builder.h>

#include "base/log.h"
#include "base/process_limits.h"
#include "base/result.h"
#include "proto/server/call_methods.h"
#include "proto/server/connection_listener.h"

namespace korvel::proto {

namespace {

// Methods that need no other node gain nothing from more threads.
constexpr size_t LOCAL_THREADS_MAX = 256;

// Calls that can come in at once before the library has to queue them.
constexpr size_t ACCEPTING_CALLS = 64;

// What received bytes may take before they are decoded: 32 of the largest messages. The library
// collects a message whole before its size can be checked, whatever it announces. Once this is used
// up it ends calls at random, which their clients see as RESOURCE_EXHAUSTED, until the rest fits;
// the peak measured is a tenth above.
constexpr size_t RECEIVED_BYTES_MAX = size_t{1} << 30;

// What requests may hold of the process's memory. The rest is for caches, received bytes, the first
// steps of budgets, which are free, and what nobody counts.
constexpr uint64_t REQUESTS_SHARE = 4;

// The library would write to the standard error by itself. Clients can make it complain at every
// call, so only one line a minute is kept, and the number of those since the last.
void log_for_library(gpr_log_func_args* event) {
  const auto level = event->severity == GPR_LOG_SEVERITY_ERROR  ? base::LogLevel::Warn
                     : event->severity == GPR_LOG_SEVERITY_INFO ? base::LogLevel::Info
                                                                : base::LogLevel::Debug;
  if (!base::log_enabled(level, "grpc")) return;
  using std::chrono::steady_clock;
  static std::atomic<steady_clock::time_point> silent_until{steady_clock::time_point::min()};
  static std::atomic<uint64_t> left_out{0};
  const auto now = steady_clock::now();
  auto until = silent_until.load();
  if (now < until || !silent_until.compare_exchange_strong(until, now + std::chrono::minutes(1))) {
    ++left_out;
    return;
  }
  base::log_event(level, "grpc", event->message, {{"left_out", left_out.exchange(0)}});
}

}  // namespace

struct RpcServer::State final : CallRouter {
  explicit State(Services given)
      : CallRouter(base::usable_memory() / REQUESTS_SHARE), services(std::move(given)) {}

  std::expected<void, std::string> start(const std::string& address, size_t threads_max);
  std::expected<void, std::string> start_pools(size_t threads_max);
  std::expected<void, std::string> start_server();
  std::expected<void, std::string> start_threads();
  // Ends the process on exceptions: without this thread calls would wait for ever.
  void serve(grpc::ServerCompletionQueue& queue) noexcept;

  std::unique_ptr<CallHandler> route(std::string_view path, ServerCall& call) override {
    return methods.begin(path, call);
  }

  // In the order in which they need each other.
  const Services services;
  HealthService health;
  StandingCalls reports;
  CallPools pools;
  MethodTable methods;
  std::vector<std::unique_ptr<grpc::ServerCompletionQueue>> queues;
  std::unique_ptr<grpc::experimental::ExternalConnectionAcceptor> connections;
  std::unique_ptr<grpc::Server> server;
  std::binary_semaphore is_accepting{0};  // the thread started last
  std::vector<base::Thread> threads;      // one a queue
  ConnectionListener listener;
};

std::expected<void, std::string> RpcServer::State::start(const std::string& address,
                                                         size_t threads_max) {
  KORVEL_TRY_VOID(listener.listen(address));
  KORVEL_TRY_VOID(start_pools(threads_max));
  bind_methods(methods, services, health, reports, pools);
  KORVEL_TRY_VOID(start_server());
  return start_threads();
}

std::expected<void, std::string> RpcServer::State::start_pools(size_t threads_max) {
  KORVEL_TRY(calls, CallPool::start("rpc-call", threads_max));
  KORVEL_TRY(streams, CallPool::start("rpc-stream", threads_max));
  KORVEL_TRY(peers, CallPool::start("rpc-peer", threads_max));
  KORVEL_TRY(local, CallPool::start("rpc-local", std::min(threads_max, LOCAL_THREADS_MAX)));
  pools = {std::move(calls), std::move(streams), std::move(peers), std::move(local)};
  return {};
}

std::expected<void, std::string> RpcServer::State::start_server() {
  grpc::ServerBuilder builder;
  using Builder = grpc::ServerBuilder::experimental_type;
  connections = builder.experimental().AddExternalConnectionAcceptor(
      Builder::ExternalConnectionType::FROM_FD, grpc::InsecureServerCredentials());
  // The limits are those of the methods, which answer with another code than the library.
  builder.SetMaxReceiveMessageSize(-1);
  builder.SetCompressionAlgorithmSupportStatus(GRPC_COMPRESS_DEFLATE, false);
  builder.SetCompressionAlgorithmSupportStatus(GRPC_COMPRESS_GZIP, false);
  builder.SetResourceQuota(grpc::ResourceQuota().Resize(RECEIVED_BYTES_MAX));
  // Clients may ask every few seconds whether the node is still there, also during a long call. The
  // library would throw them out at the third time.
  builder.AddChannelArgument(GRPC_ARG_HTTP2_MIN_RECV_PING_INTERVAL_WITHOUT_DATA_MS, 5000);
  builder.AddChannelArgument(GRPC_ARG_KEEPALIVE_PERMIT_WITHOUT_CALLS, 1);
  builder.RegisterAsyncGenericService(&service_);
  // The work is done on the pools: one thread moves the bytes of 50,000 calls a second, and with
  // more of them each call costs more, because they wake each other.
  const size_t queue_count = std::clamp<size_t>(base::available_cpus() / 8, 1, 8);
  while (queues.size() < queue_count) queues.push_back(builder.AddCompletionQueue());
  server = builder.BuildAndStart();
  if (server == nullptr) return std::unexpected("the gRPC library starts no server");
  return {};
}

void RpcServer::State::serve(grpc::ServerCompletionQueue& queue) noexcept {
  for (size_t i = 0; i < ACCEPTING_CALLS; ++i) ServerCall::accept(*this, queue);
  is_accepting.release();
  void* operation = nullptr;
  bool ok = false;
  while (queue.Next(&operation, &ok)) static_cast<CallOperation*>(operation)->end(ok);
}

std::expected<void, std::string> RpcServer::State::start_threads() {
  for (const auto& queue : queues) {
    KORVEL_TRY(thread, base::Thread::start("rpc-queue", [this, &queue = *queue] { serve(queue); }));
    threads.push_back(std::move(thread));
    is_accepting.acquire();  // nothing may begin on a queue that is shut down again
  }
  return listener.start([this](int socket) {
    grpc::experimental::ExternalConnectionAcceptor::NewConnectionParameters connection;
    connection.fd = socket;
    connections->HandleNewConnection(&connection);
  });
}

std::expected<std::unique_ptr<RpcServer>, std::string> RpcServer::start(const std::string& address,
                                                                        Services services,
                                                                        size_t threads_max) {
  std::unique_ptr<RpcServer> server(new RpcServer(std::make_unique<State>(std::move(services))));
  gpr_set_log_function(log_for_library);
  // The system's library checks the order of all its locks unless told otherwise.
  absl::SetMutexDeadlockDetectionMode(absl::OnDeadlockCycle::kIgnore);
  if (const auto started = server->state_->start(address, threads_max); !started)
    return std::unexpected("cannot listen on " + address + ": " + started.error());
  return server;
}

RpcServer::RpcServer(std::unique_ptr<State> state) : state_(std::move(state)) {}

RpcServer::~RpcServer() { shutdown(std::chrono::milliseconds(0)); }

uint16_t RpcServer::port() const { return state_->listener.port(); }

void RpcServer::set_serving(bool serving) { state_->health.set_serving(serving); }

void RpcServer::shutdown(std::chrono::milliseconds grace) {
  const auto server = std::exchange(state_->server, nullptr);
  if (server == nullptr) return;
  state_->listener.stop();
  state_->health.stop();
  state_->reports.stop();
  server->Shutdown(std::chrono::system_clock::now() + grace);
  state_->await_calls();
  for (const auto& queue : state_->queues) queue->Shutdown();
  state_->threads.clear();
}

}  // namespace korvel::proto
