// A call of a method that takes a stream of requests and answers once. A message is read only when
// the service is done with the one before it, so that a client sends no faster than the node works.
#pragma once

#include <functional>
#include <memory>

#include "proto/codec/message_codec.h"
#include "proto/server/server_call.h"
#include "proto/server/services.h"

namespace korvel::proto {

template <typename Service, typename Request, typename Response>
class ClientStreamCall final : public CallHandler {
 public:
  using Sink = RequestSink<Request, Response>;
  using Method = std::unique_ptr<Sink> (Service::*)();

  ClientStreamCall(ServerCall& call, const CallSettings& settings, Service& service, Method method)
      : call_(call), settings_(settings), service_(service), method_(method) {}

 private:
  void on_read(grpc::ByteBuffer* message) override {
    if (message != nullptr) message_.Swap(message);
    call_.run_on(settings_.pool);
  }

  void on_pool() override {
    const bool at_end = !message_.Valid();
    grpc::ByteBuffer answer;
    const grpc::Status status = run_service([&] {
      if (sink_ == nullptr) sink_ = std::invoke(method_, service_);
      return at_end ? end(answer) : take_message();
    });
    if (status.ok() && !at_end) return call_.read();
    // What the service holds for the call is released before the client hears of its end.
    sink_.reset();
    if (status.ok())
      call_.finish(answer);
    else
      call_.finish(status);
  }

  grpc::Status take_message() {
    // One for the whole call would hold what all its messages took.
    base::RequestBudget budget(call_.purse());
    Request request;
    grpc::Status status = settings_.check_size(message_);
    if (status.ok()) status = decode(message_, request, budget);
    message_.Clear();
    return status.ok() ? sink_->message(request, budget) : status;
  }

  grpc::Status end(grpc::ByteBuffer& answer) {
    Response response;
    grpc::Status status = sink_->end(response);
    if (status.ok()) answer = encode(response);
    return status;
  }

  ServerCall& call_;
  const CallSettings settings_;
  Service& service_;
  const Method method_;
  std::unique_ptr<Sink> sink_;
  grpc::ByteBuffer message_;  // none at the end of the stream
};

}  // namespace korvel::proto
