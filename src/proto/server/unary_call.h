// A call of a method that answers one request with one response. `Budget` is base::RequestBudget
// for a method that asks for the call's, else nothing.
#pragma once

#include <functional>
#include <memory>

#include "proto/server/single_request_call.h"

namespace korvel::proto {

template <typename Service, typename Request, typename Response, typename... Budget>
class UnaryCall final : public SingleRequestCall {
 public:
  using Method = grpc::Status (Service::*)(Request&, Response&, Budget&...);

  UnaryCall(ServerCall& call, const CallSettings& settings, Service& service, Method method)
      : SingleRequestCall(call, settings), service_(service), method_(method) {}

 private:
  void answer(grpc::ByteBuffer& bytes) override {
    grpc::ByteBuffer answer;
    const grpc::Status status = run_service([&] {
      Request request;
      if (grpc::Status decoded = decode(bytes, request, call().budget()); !decoded.ok())
        return decoded;
      bytes.Clear();
      Response response;
      grpc::Status done = std::invoke(method_, service_, request, response,
                                      static_cast<Budget&>(call().budget())...);
      if (done.ok()) answer = encode(response);
      return done;
    });
    if (status.ok())
      call().finish(answer);
    else
      call().finish(status);
  }

  std::unique_ptr<google::protobuf::Message> empty_request() const override {
    return std::make_unique<Request>();
  }

  Service& service_;
  const Method method_;
};

}  // namespace korvel::proto
