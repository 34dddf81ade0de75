// A call of a method that answers one request with a stream of responses. The method writes into a
// bounded channel and waits there for a client that reads more slowly. So it has prepared nothing
// more than what the channel holds.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <type_traits>

#include "proto/server/services.h"
#include "proto/server/single_request_call.h"

namespace korvel::proto {

class StreamingCall : public SingleRequestCall {
 public:
  // What may be on its way to the client when the method goes on.
  static constexpr uint64_t UNSENT_BYTES_MAX = uint64_t{8} << 20;

  // `messages_max` may wait then behind the one that is being sent. They are charged to `budget`.
  StreamingCall(ServerCall& call, const CallSettings& settings, size_t messages_max,
                base::RequestBudget& budget)
      : SingleRequestCall(call, settings), messages_max_(messages_max), budget_(budget) {}

 protected:
  // For the thread that runs the method.
  void open_stream();
  bool send_message(grpc::ByteBuffer& message);
  void await_all_sent();
  // The status is sent behind the messages.
  void end_stream(grpc::Status status);

 private:
  void on_written(bool sent) override;
  void on_cancel() override;
  // Sends what is to be sent next, if nothing is on its way.
  void send_next(std::unique_lock<std::mutex> lock);

  const size_t messages_max_;
  base::RequestBudget& budget_;
  std::mutex mutex_;  // held by the method's thread and the queue's, never over an operation
  std::condition_variable changed_;
  std::deque<grpc::ByteBuffer> messages_;
  uint64_t unsent_bytes_ = 0;   // of the messages that wait and the one that is being sent
  uint64_t sending_bytes_ = 0;  // of that one
  bool is_open_ = false;
  bool is_sending_ = false;
  bool takes_messages_ = true;           // the client is there, and no message was too large for it
  std::optional<grpc::Status> failure_;  // counts more than the method's own status
  std::optional<grpc::Status> end_;
};

// `Budget` as in unary_call.h.
template <typename Service, typename Request, typename Response, typename... Budget>
class ServerStreamCall final : public StreamingCall, public ResponseStream<Response> {
 public:
  using Method = grpc::Status (Service::*)(Request&, ResponseStream<Response>&, Budget&...);

  ServerStreamCall(ServerCall& call, const CallSettings& settings, Service& service, Method method,
                   size_t messages_max)
      : StreamingCall(call, settings, messages_max, budget_of(call)),
        service_(service),
        method_(method) {}

 private:
  // A method that can't charge its budget bounds its memory by other means.
  static base::RequestBudget& budget_of(ServerCall& call) {
    return (std::is_const_v<Budget> && ...) ? base::RequestBudget::unlimited() : call.budget();
  }

  void answer(grpc::ByteBuffer& bytes) override {
    end_stream(run_service([&] {
      Request request;
      if (grpc::Status decoded = decode(bytes, request, call().budget()); !decoded.ok())
        return decoded;
      bytes.Clear();
      return std::invoke(method_, service_, request, *this,
                         static_cast<Budget&>(call().budget())...);
    }));
  }

  std::unique_ptr<google::protobuf::Message> empty_request() const override {
    return std::make_unique<Request>();
  }

  void open() override { open_stream(); }
  bool send(const Response& response) override {
    grpc::ByteBuffer message = encode(response);
    return send_message(message);
  }
  void await_sent() override { await_all_sent(); }

  Service& service_;
  const Method method_;
};

}  // namespace korvel::proto
