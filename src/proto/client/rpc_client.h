// Calls on a channel, and what the clients of all services share.
//
// A call is under way from the moment it is made, so one thread can have many at a time. Letting go
// of one that has not ended cancels it, at any moment and without waiting. Nothing is sent twice,
// and peers learn of no deadline: whoever makes a call waits for as long as it likes.
//
// Threads: any thread may make calls; each call is used by one thread at a time.
#pragma once

#include <chrono>
#include <cstddef>
#include <expected>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include <google/protobuf/message.h>
#include <grpcpp/support/status.h>

#include "base/result.h"
#include "proto/client/rpc_channel.h"

namespace korvel::proto {

// What came with a peer's answer, in its headers and trailers.
using RpcMetadata = std::multimap<std::string, std::string>;

// How a call ended that did not succeed.
struct RpcError {
  grpc::Status status;  // the peer's own, or the transport's
  RpcMetadata metadata;

  std::string message() const;
};

template <typename Value>
using RpcResult = std::expected<Value, RpcError>;

// The largest encoded messages that a client takes and sends; a larger one is OUT_OF_RANGE.
struct MessageLimits {
  size_t response_max = size_t{4} << 20;
  size_t request_max = std::numeric_limits<size_t>::max();
};

enum class ResponseCount { ONE, ANY };
class RpcCallState;

// What calls of all kinds have in common.
class RpcCall {
 public:
  using Deadline = std::chrono::steady_clock::time_point;

  RpcCall(RpcCall&& other) noexcept = default;
  RpcCall& operator=(RpcCall&& other) noexcept;
  ~RpcCall();

  // Waits for what the call gives next: its result, or the next message of a stream. False if that
  // isn't there by the deadline; the call goes on, and may be waited for again.
  [[nodiscard]] bool wait_until(Deadline deadline);

  // Empty until the call has ended.
  RpcMetadata metadata() const;

 protected:
  // Sends `request` as the only one; without it, send() sends them.
  RpcCall(const RpcChannel& channel, const MessageLimits& limits, const char* method,
          ResponseCount responses, const google::protobuf::Message* request);

  bool send(const google::protobuf::Message& request);
  void end_requests();
  bool wait_for_headers(Deadline deadline);
  RpcResult<void> receive_only(google::protobuf::Message& response);
  // False at the end of the stream.
  RpcResult<bool> receive_next(google::protobuf::Message& response);

 private:
  std::shared_ptr<RpcCallState> state_;
};

// One request, one response.
template <typename Response>
class PendingResponse : public RpcCall {
 public:
  PendingResponse(const RpcChannel& channel, const MessageLimits& limits, const char* method,
                  const google::protobuf::Message& request)
      : RpcCall(channel, limits, method, ResponseCount::ONE, &request) {}

  // Waits for the end of the call. To be asked for once.
  RpcResult<Response> result() {
    Response response;
    KORVEL_TRY_VOID(receive_only(response));
    return response;
  }
};

// One request, any number of responses. The peer is held back while they aren't fetched.
template <typename Response>
class ResponseReader : public RpcCall {
 public:
  ResponseReader(const RpcChannel& channel, const MessageLimits& limits, const char* method,
                 const google::protobuf::Message& request)
      : RpcCall(channel, limits, method, ResponseCount::ANY, &request) {}

  // True once the peer has begun to answer, or the call has ended.
  [[nodiscard]] bool wait_for_headers(Deadline deadline) {
    return RpcCall::wait_for_headers(deadline);
  }

  // Waits for the next response; none at the end of the stream.
  RpcResult<std::optional<Response>> message() {
    std::optional<Response> response(std::in_place);
    KORVEL_TRY(is_message, receive_next(*response));
    if (!is_message) response.reset();
    return response;
  }
};

// Any number of requests, one response.
template <typename Request, typename Response>
class RequestWriter : public RpcCall {
 public:
  RequestWriter(const RpcChannel& channel, const MessageLimits& limits, const char* method)
      : RpcCall(channel, limits, method, ResponseCount::ONE, nullptr) {}

  // Waits while the peer takes requests more slowly than they come. False once the call has ended:
  // result() says how.
  [[nodiscard]] bool send(const Request& request) { return RpcCall::send(request); }

  // Ends the requests and waits for the end of the call. To be asked for once.
  RpcResult<Response> result() {
    end_requests();
    Response response;
    KORVEL_TRY_VOID(receive_only(response));
    return response;
  }
};

// The base of the clients of all services. Copies share the connection.
template <typename Client>
class RpcClient {
 public:
  explicit RpcClient(RpcChannel channel) : channel_(std::move(channel)) {}

  // As RpcChannel::connect().
  static std::expected<Client, std::string> connect(const std::string& url,
                                                    RpcChannel::Bound bound = std::nullopt) {
    KORVEL_TRY(channel, RpcChannel::connect(url, bound));
    return Client(std::move(channel));
  }

  Client& max_decoding_message_size(size_t bytes) {
    limits_.response_max = bytes;
    return static_cast<Client&>(*this);
  }
  Client& max_encoding_message_size(size_t bytes) {
    limits_.request_max = bytes;
    return static_cast<Client&>(*this);
  }

 protected:
  template <typename Call, typename... Request>
  Call call(const char* method, const Request&... request) const {
    return Call(channel_, limits_, method, request...);
  }

 private:
  RpcChannel channel_;
  MessageLimits limits_;
};

}  // namespace korvel::proto
