// What the calls of unary and server-streaming methods have in common: their one request.
//
// The client may send more messages than one. They must decode, but only the first counts, and the
// method starts only when the client has sent everything.
#pragma once

#include <grpcpp/support/byte_buffer.h>

#include "proto/codec/message_codec.h"
#include "proto/server/server_call.h"

namespace korvel::proto {

class SingleRequestCall : public CallHandler {
 public:
  SingleRequestCall(ServerCall& call, const CallSettings& settings)
      : call_(call), settings_(settings) {}

 protected:
  // On the pool, once the request is complete, and each time that the call runs on the pool again.
  virtual void answer(grpc::ByteBuffer& request) = 0;
  // A new message of the request's type.
  virtual std::unique_ptr<google::protobuf::Message> empty_request() const = 0;

  ServerCall& call() const { return call_; }
  CallPool& pool() const { return settings_.pool; }

 private:
  void on_read(grpc::ByteBuffer* message) final;
  void on_pool() final;

  ServerCall& call_;
  const CallSettings settings_;
  grpc::ByteBuffer request_;
  grpc::ByteBuffer surplus_;  // the message behind the first that is being checked
};

}  // namespace korvel::proto
