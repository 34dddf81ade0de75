#include "proto/rpc_server.h"

#include <algorithm>
#include <cerrno>
#include <semaphore>
#include <utility>
#include <vector>

#include <grpc/grpc.h>
#include <grpc/support/log.h>
#include <grpcpp/resource_quota.h>
#include <grpcpp/server_builder.h>
#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/file.h"
#include "base/log.h"
#include "base/result.h"
#include "proto/call_methods.h"

namespace korvel::proto {

namespace {

// Enough that methods never wait for threads: queries wait for other nodes, which in turn ask this
// one. Services refuse calls long before.
constexpr size_t CALL_THREADS_MAX = 4096;
constexpr size_t STREAM_THREADS_MAX = 4096;
constexpr size_t REPORT_THREADS_MAX = 256;

// Calls that can come in at once before the library has to queue them.
constexpr size_t ACCEPTING_CALLS = 64;

// What received bytes may take before they are decoded: 32 of the largest messages. The library
// collects a message whole before its size can be checked, whatever it announces. Once this is used
// up it ends calls at random, which their clients see as RESOURCE_EXHAUSTED, until the rest fits;
// the peak measured is a tenth above.
constexpr size_t RECEIVED_BYTES_MAX = size_t{1} << 30;

// The library would write to the standard error by itself.
void log_for_library(gpr_log_func_args* event) {
  const auto level = event->severity == GPR_LOG_SEVERITY_ERROR  ? base::LogLevel::Warn
                     : event->severity == GPR_LOG_SEVERITY_INFO ? base::LogLevel::Info
                                                                : base::LogLevel::Debug;
  base::log_event(level, "grpc", event->message);
}

// The library keeps to itself why it can't listen: find out by trying the same.
std::string bind_failure(const std::string& address) {
  const size_t colon = address.rfind(':');
  if (address.starts_with("unix") || colon == std::string::npos) return "the address is refused";
  std::string host = address.substr(0, colon);
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);

  addrinfo hints{};
  hints.ai_flags = AI_PASSIVE;
  hints.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  if (const int code = getaddrinfo(host.c_str(), address.c_str() + colon + 1, &hints, &found);
      code != 0)
    return gai_strerror(code);
  std::string reason = "the address is refused";
  for (const addrinfo* each = found; each != nullptr; each = each->ai_next) {
    const int socket = ::socket(each->ai_family, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (socket < 0 || bind(socket, each->ai_addr, each->ai_addrlen) != 0)
      reason = base::IoError{errno}.message();
    if (socket >= 0) close(socket);
  }
  freeaddrinfo(found);
  return reason;
}

}  // namespace

struct RpcServer::State final : CallRouter {
  explicit State(Services given) : services(std::move(given)) {}

  std::expected<void, std::string> start_pools();
  std::expected<void, std::string> listen(const std::string& address);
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
  std::unique_ptr<grpc::Server> server;
  int port = 0;
  std::binary_semaphore is_accepting{0};  // the thread started last
  std::vector<base::Thread> threads;      // one a queue
};

std::expected<void, std::string> RpcServer::State::start_pools() {
  KORVEL_TRY(calls, CallPool::start("rpc-call", CALL_THREADS_MAX));
  KORVEL_TRY(streams, CallPool::start("rpc-stream", STREAM_THREADS_MAX));
  KORVEL_TRY(report_pool, CallPool::start("rpc-report", REPORT_THREADS_MAX));
  pools = {std::move(calls), std::move(streams), std::move(report_pool)};
  return {};
}

std::expected<void, std::string> RpcServer::State::listen(const std::string& address) {
  grpc::ServerBuilder builder;
  builder.AddListeningPort(address, grpc::InsecureServerCredentials(), &port);
  // Two nodes on one port would share its connections at random.
  builder.AddChannelArgument(GRPC_ARG_ALLOW_REUSEPORT, 0);
  // The limits are those of the methods, which answer with another code than the library.
  builder.SetMaxReceiveMessageSize(-1);
  builder.SetCompressionAlgorithmSupportStatus(GRPC_COMPRESS_DEFLATE, false);
  builder.SetCompressionAlgorithmSupportStatus(GRPC_COMPRESS_GZIP, false);
  builder.SetResourceQuota(grpc::ResourceQuota().Resize(RECEIVED_BYTES_MAX));
  builder.RegisterAsyncGenericService(&service_);
  // The work is done on the pools: one thread moves the bytes of 50,000 calls a second, and with
  // more of them each call costs more, because they wake each other.
  const size_t queue_count = std::clamp<size_t>(base::available_cpus() / 8, 1, 8);
  while (queues.size() < queue_count) queues.push_back(builder.AddCompletionQueue());
  server = builder.BuildAndStart();
  if (server == nullptr)
    return std::unexpected("cannot listen on " + address + ": " + bind_failure(address));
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
  return {};
}

std::expected<std::unique_ptr<RpcServer>, std::string> RpcServer::start(const std::string& address,
                                                                        Services services) {
  std::unique_ptr<RpcServer> server(new RpcServer(std::make_unique<State>(std::move(services))));
  State& state = *server->state_;
  gpr_set_log_function(log_for_library);
  KORVEL_TRY_VOID(state.start_pools());
  bind_methods(state.methods, state.services, state.health, state.reports, state.pools);
  KORVEL_TRY_VOID(state.listen(address));
  KORVEL_TRY_VOID(state.start_threads());
  return server;
}

RpcServer::RpcServer(std::unique_ptr<State> state) : state_(std::move(state)) {}

RpcServer::~RpcServer() { shutdown(std::chrono::milliseconds(0)); }

uint16_t RpcServer::port() const { return static_cast<uint16_t>(state_->port); }

void RpcServer::set_serving(bool serving) { state_->health.set_serving(serving); }

void RpcServer::shutdown(std::chrono::milliseconds grace) {
  const auto server = std::exchange(state_->server, nullptr);
  if (server == nullptr) return;
  state_->health.stop();
  state_->reports.stop();
  server->Shutdown(std::chrono::system_clock::now() + grace);
  state_->await_calls();
  for (const auto& queue : state_->queues) queue->Shutdown();
  state_->threads.clear();
}

}  // namespace korvel::proto
