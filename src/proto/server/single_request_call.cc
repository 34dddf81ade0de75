/*
 * Collects the request on the queue's thread and leaves decoding and the method to the pool. A
 * further message makes a detour: on_read() sends it to the pool, and on_pool() reads on only once
 * it has decoded.
 */
#include "proto/server/single_request_call.h"

namespace korvel::proto {

void SingleRequestCall::on_read(grpc::ByteBuffer* message) {
  if (message == nullptr) {
    if (request_.Valid())
      call_.run_on(settings_.pool);
    else
      call_.finish({grpc::StatusCode::INTERNAL, "the request has no message"});
    return;
  }
  if (const grpc::Status size = settings_.check_size(*message); !size.ok()) {
    call_.finish(size);
  } else if (!request_.Valid()) {
    request_.Swap(message);
    call_.read();
  } else {
    surplus_.Swap(message);
    call_.run_on(settings_.pool);
  }
}

void SingleRequestCall::on_pool() {
  if (call_.cancelled()) return call_.finish(grpc::Status::CANCELLED);
  if (!surplus_.Valid()) return answer(request_);
  const grpc::Status status = run_service([&] {
    base::RequestBudget budget(call_.purse());  // given back at once
    const auto surplus = empty_request();
    return decode(surplus_, *surplus, budget);
  });
  // If it stayed valid, the next run on the pool would check it again instead of answering.
  surplus_.Clear();
  if (status.ok())
    call_.read();
  else
    call_.finish(status);
}

}  // namespace korvel::proto
