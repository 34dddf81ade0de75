/*
 * Serves gRPC calls through a completion queue, with each call a heap object that counts its
 * pending operations and deletes itself when the last one ends. Accepting a call requests the
 * next, picks a handler by path and starts reading. A finished operation comes back through `end`,
 * which runs its step and then drops its count. The router counts living calls so that a stop can
 * wait for them.
 */
#include "proto/server/server_call.h"

#include <exception>

#include <fmt/core.h>

namespace korvel::proto {

void CallRouter::await_calls() const {
  for (size_t calls = calls_; calls != 0; calls = calls_) calls_.wait(calls);
}

void CallOperation::end(bool ok) {
  ServerCall& call = call_;
  // Sees what was done before the operation began. The library promises as much, but in a way that
  // the thread sanitizer can't follow.
  static_cast<void>(call.operations_.load(std::memory_order_acquire));
  (call.*ended_)(ok);
  // Must come last: it may delete the call, and this operation with it.
  call.release();
}

void ServerCall::accept(CallRouter& router, grpc::ServerCompletionQueue& queue) {
  auto* const call = new ServerCall(router, queue);
  router.calls_.fetch_add(1, std::memory_order_relaxed);
  call->context_.AsyncNotifyWhenDone(&call->close_);
  // `begin` runs as an argument, so the operation is counted before it can complete.
  router.service_.RequestCall(&call->context_, &call->stream_, &queue, &queue,
                              call->begin(call->accept_));
}

void* ServerCall::begin(CallOperation& operation) {
  operations_.fetch_add(1, std::memory_order_release);
  return &operation;
}

void ServerCall::release() {
  if (operations_.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
  CallRouter& router = router_;
  delete this;
  if (router.calls_.fetch_sub(1) == 1) router.calls_.notify_all();
}

void ServerCall::on_accepted(bool ok) {
  if (!ok) return;  // the server stops
  // Counted only now, as gRPC never delivers the close tag of a call that did not start; counted
  // earlier, such a call would never reach zero.
  begin(close_);
  accept(router_, queue_);

  // A query string changes nothing.
  const std::string_view path = context_.method();
  // "/a.B/C?x=1" routes as "/a.B/C"; without a '?', `find` gives npos and the whole path is kept.
  handler_ = router_.route(path.substr(0, path.find('?')), *this);
  if (handler_ != nullptr)
    read();
  else
    finish({grpc::StatusCode::UNIMPLEMENTED, ""});
}

void ServerCall::on_closed(bool /*ok*/) {
  if (!context_.IsCancelled()) return;
  cancelled_.store(true, std::memory_order_relaxed);
  budget_.abandon();
  if (handler_ != nullptr) handler_->on_cancel();
}

void ServerCall::read() { stream_.Read(&incoming_, begin(read_)); }

void ServerCall::send_headers() { stream_.SendInitialMetadata(begin(write_)); }

void ServerCall::write(const grpc::ByteBuffer& message) { stream_.Write(message, begin(write_)); }

void ServerCall::run_on(CallPool& pool) {
  // Keeps the call alive until `run` releases it, on either of its ways out.
  operations_.fetch_add(1, std::memory_order_relaxed);
  pool.run(*this);
}

void ServerCall::run() {
  try {
    handler_->on_pool();
  } catch (...) {
    // No memory for an answer: without one the client, and a server that stops, would wait for
    // ever.
    context_.TryCancel();
    release();
    throw;
  }
  release();
}

void ServerCall::wake_at(std::chrono::system_clock::time_point time) {
  if (!alarm_) alarm_.emplace();
  alarm_->Set(&queue_, time, begin(wake_));
}

// Needs an earlier `wake_at`. A cancelled alarm still comes back through the queue, which drops
// its count.
void ServerCall::cancel_wake() { alarm_->Cancel(); }

void ServerCall::finish(const grpc::Status& status) {
  stream_.Finish(status.ok() ? status : sendable(status), begin(finish_));
}

void ServerCall::finish(const grpc::ByteBuffer& message) {
  if (message.Valid())
    stream_.WriteAndFinish(message, {}, grpc::Status::OK, begin(finish_));
  else
    finish(too_large_to_send());
}

grpc::Status run_service(base::FunctionRef<grpc::Status()> part) {
  try {
    return part();
  } catch (const std::exception& error) {
    return {grpc::StatusCode::INTERNAL, error.what()};
  } catch (...) {
    return {grpc::StatusCode::INTERNAL, "an exception of unknown type"};
  }
}

grpc::Status CallSettings::check_size(const grpc::ByteBuffer& message) const {
  // The limit itself passes: with 4096, a message of 4096 bytes is taken and one of 4097 refused.
  if (message.Length() <= receive_limit) return grpc::Status::OK;
  return {grpc::StatusCode::OUT_OF_RANGE,
          fmt::format("a request message of {} bytes; at most {} are taken", message.Length(),
                      receive_limit)};
}

}  // namespace korvel::proto
