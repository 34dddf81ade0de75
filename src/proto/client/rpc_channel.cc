#include "proto/client/rpc_channel.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <mutex>
#include <string_view>
#include <utility>

#include <grpc/support/time.h>
#include <grpcpp/channel.h>
#include <grpcpp/create_channel.h>
#include <grpcpp/generic/generic_stub.h>
#include <grpcpp/resource_quota.h>
#include <grpcpp/security/credentials.h>

#include "base/result.h"
#include "proto/client/rpc_client_queue.h"
#include "proto/client/service_url.h"

namespace korvel::proto {
namespace {

// Of all responses that are on their way over one connection. The library collects a message whole
// before its size can be refused: this bounds what a peer can make a node hold.
constexpr size_t CONNECTION_MEMORY_MAX = size_t{512} << 20;

// Why `channel` has no connection, which only a call that needs one can tell. Empty if there is one
// by now.
std::string connect_failure(const std::shared_ptr<grpc::Channel>& channel) {
  grpc::CompletionQueue queue;
  grpc::ClientContext context;
  // For a peer that has just come up and says nothing.
  context.set_deadline(std::chrono::system_clock::now() + std::chrono::seconds(1));
  grpc::ByteBuffer response;
  grpc::Status status;
  const auto call = grpc::GenericStub(channel).PrepareUnaryCall(&context, "/", {}, &queue);
  call->StartCall();
  call->Finish(&response, &status, nullptr);
  void* tag;
  bool ok;
  queue.Next(&tag, &ok);
  return status.error_code() == grpc::StatusCode::UNAVAILABLE ? status.error_message() : "";
}

// Lets go of a channel once it isn't connecting any more: the library never closes a connection
// that comes up after its channel has gone.
class ConnectingChannel final : ClientOperation {
 public:
  static void drop(std::shared_ptr<grpc::Channel> channel) {
    if (channel->GetState(false) != GRPC_CHANNEL_CONNECTING) return;
    if (const auto queue = client_queue()) {
      auto* const kept = new ConnectingChannel;
      kept->channel_ = channel;
      channel->NotifyOnStateChange(GRPC_CHANNEL_CONNECTING, gpr_inf_future(GPR_CLOCK_MONOTONIC),
                                   *queue, kept->tag());
    }
  }

 private:
  void on_done(bool) override { delete this; }

  std::shared_ptr<grpc::Channel> channel_;
};

// A channel and what its connection may hold.
struct Connection {
  grpc::ResourceQuota quota;
  std::shared_ptr<grpc::Channel> channel;

  ~Connection() {
    quota.Resize(0);  // closes a connection at once whose peer hangs, and all that still come up
    ConnectingChannel::drop(std::move(channel));
  }
};

}  // namespace

class RpcChannel::Endpoint {
 public:
  Endpoint(const ServiceUrl& url, Bound bound);

  std::shared_ptr<grpc::Channel> channel();
  void give_up(const std::shared_ptr<grpc::Channel>& broken);

 private:
  std::shared_ptr<grpc::Channel> new_channel() const;

  std::string target_;
  grpc::ChannelArguments arguments_;
  std::mutex mutex_;
  std::shared_ptr<grpc::Channel> channel_;  // guarded by `mutex_`
};

RpcChannel::Endpoint::Endpoint(const ServiceUrl& url, Bound bound) : target_(url.target) {
  arguments_.SetString(GRPC_ARG_DEFAULT_AUTHORITY, url.authority);
  arguments_.SetInt(GRPC_ARG_ENABLE_HTTP_PROXY, 0);
  arguments_.SetInt(GRPC_ARG_USE_LOCAL_SUBCHANNEL_POOL, 1);
  arguments_.SetInt(GRPC_ARG_SERVICE_CONFIG_DISABLE_RESOLUTION, 1);
  arguments_.SetInt(GRPC_ARG_ENABLE_RETRIES, 0);
  arguments_.SetInt(GRPC_ARG_CLIENT_IDLE_TIMEOUT_MS, std::numeric_limits<int>::max());
  arguments_.SetInt(GRPC_COMPRESSION_CHANNEL_ENABLED_ALGORITHMS_BITSET, 1 << GRPC_COMPRESS_NONE);
  arguments_.SetMaxReceiveMessageSize(-1);  // calls have their own limit
  // The time an attempt has, though never less than a second. Where nobody answers, the library
  // holds the socket for as long, even if nobody waits for it any more.
  const int64_t most = std::numeric_limits<int>::max();
  arguments_.SetInt(GRPC_ARG_MIN_RECONNECT_BACKOFF_MS,
                    static_cast<int>(std::min<int64_t>(bound ? bound->count() : most, most)));
}

std::shared_ptr<grpc::Channel> RpcChannel::Endpoint::new_channel() const {
  const auto connection = std::make_shared<Connection>();
  connection->quota.Resize(CONNECTION_MEMORY_MAX);
  grpc::ChannelArguments arguments = arguments_;
  arguments.SetResourceQuota(connection->quota);
  connection->channel =
      grpc::CreateCustomChannel(target_, grpc::InsecureChannelCredentials(), arguments);
  return {connection, connection->channel.get()};
}

std::shared_ptr<grpc::Channel> RpcChannel::Endpoint::channel() {
  const std::lock_guard lock(mutex_);
  // After a failure the library pauses, longer each time, and fails all calls until then. A new
  // channel tries at once.
  if (!channel_ || channel_->GetState(true) == GRPC_CHANNEL_TRANSIENT_FAILURE) {
    channel_ = new_channel();
    channel_->GetState(true);
  }
  return channel_;
}

void RpcChannel::Endpoint::give_up(const std::shared_ptr<grpc::Channel>& broken) {
  const std::lock_guard lock(mutex_);
  if (channel_ == broken) channel_.reset();
}

std::string peer_url(const std::string& address) {
  return address.find("://") == std::string::npos ? "http://" + address : address;
}

std::expected<RpcChannel, std::string> RpcChannel::open(const std::string& url, Bound bound) {
  KORVEL_TRY(service, ServiceUrl::parse(url));
  if (service.has_tls) return std::unexpected("https is not supported, only http");
  RpcChannel channel;
  channel.endpoint_ = std::make_shared<Endpoint>(service, bound);
  return channel;
}

std::expected<RpcChannel, std::string> RpcChannel::connect(const std::string& url, Bound bound) {
  const gpr_timespec deadline =
      bound ? gpr_time_add(gpr_now(GPR_CLOCK_MONOTONIC),
                           gpr_time_from_millis(bound->count(), GPR_TIMESPAN))
            : gpr_inf_future(GPR_CLOCK_MONOTONIC);
  KORVEL_TRY(channel, open(url, bound));
  auto transport = channel.transport();
  bool is_second_try = false;
  while (true) {
    const grpc_connectivity_state state = transport->GetState(true);
    if (state == GRPC_CHANNEL_READY) return channel;
    if (gpr_time_cmp(gpr_now(GPR_CLOCK_MONOTONIC), deadline) >= 0)
      return std::unexpected("timeout");
    if (state != GRPC_CHANNEL_TRANSIENT_FAILURE) {
      transport->WaitForStateChange(state, deadline);
      continue;
    }
    std::string failure = connect_failure(transport);
    // The library takes a lock before it reads what connect() left in errno. The first time in a
    // process that threads queue for one of its locks, errno becomes this, which connect() never
    // says.
    if (failure.ends_with(": No such file or directory") && !std::exchange(is_second_try, true)) {
      transport = channel.transport();
    } else if (!failure.empty()) {
      return std::unexpected(std::move(failure));
    }
  }
}

std::shared_ptr<grpc::Channel> RpcChannel::transport() const {
  return endpoint_ ? endpoint_->channel() : nullptr;
}

void RpcChannel::give_up(const std::shared_ptr<grpc::Channel>& broken) const {
  endpoint_->give_up(broken);
}

}  // namespace korvel::proto
