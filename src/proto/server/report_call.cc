/*
 * Runs calls that send one report after another. answer() makes a report and writes it;
 * on_written() and on_wake() lead to go_on(), which finishes the call, has the next report made or
 * sets the timer. wake() and end() may come at any time: they leave a mark under the call's lock
 * and cancel a timer that is running.
 */
#include "proto/server/report_call.h"

namespace korvel::proto {

namespace {

const grpc::Status SHUTTING_DOWN(grpc::StatusCode::UNAVAILABLE, "the node is shutting down");

}  // namespace

void StandingCalls::add(ReportCall& call) {
  const std::lock_guard lock(mutex_);
  calls_.insert(&call);
  // stop() has already gone through the set, so a late call is ended here.
  if (has_stopped_) call.end(SHUTTING_DOWN);
}

void StandingCalls::remove(ReportCall& call) {
  // Waits for a wake() or stop() under way, which may still use the pointer.
  const std::lock_guard lock(mutex_);
  calls_.erase(&call);
}

void StandingCalls::wake() {
  const std::lock_guard lock(mutex_);
  for (ReportCall* call : calls_) call->wake();
}

void StandingCalls::stop() {
  const std::lock_guard lock(mutex_);
  has_stopped_ = true;
  for (ReportCall* call : calls_) call->end(SHUTTING_DOWN);
}

void ReportCall::wake() {
  const std::lock_guard lock(mutex_);
  is_woken_ = true;
  if (is_waiting_) call().cancel_wake();
}

void ReportCall::end(const grpc::Status& status) {
  const std::lock_guard lock(mutex_);
  // The first reason stays.
  if (!end_) end_ = status;
  if (is_waiting_) call().cancel_wake();
}

grpc::Status ReportCall::start(grpc::ByteBuffer& request) {
  const auto message = empty_request();
  if (grpc::Status decoded = decode(request, *message); !decoded.ok()) return decoded;
  // An empty buffer isn't valid, by which answer() knows that the call has started.
  request.Clear();
  interval_ = interval(*message);
  group_.add(*this);
  return grpc::Status::OK;
}

void ReportCall::answer(grpc::ByteBuffer& request) {
  grpc::ByteBuffer message;
  const grpc::Status status = run_service([&] {
    if (request.Valid()) {
      if (grpc::Status started = start(request); !started.ok()) return started;
    }
    message = report(interval_);
    return message.Valid() ? grpc::Status::OK : too_large_to_send();
  });
  std::unique_lock lock(mutex_);
  if (!status.ok() && !end_) end_ = status;
  if (end_) return go_on(std::move(lock));
  lock.unlock();
  call().write(message);
}

void ReportCall::on_written(bool sent) {
  std::unique_lock lock(mutex_);
  if (!sent && !end_) end_ = grpc::Status::CANCELLED;
  go_on(std::move(lock));
}

void ReportCall::on_wake() {
  std::unique_lock lock(mutex_);
  is_waiting_ = false;
  is_woken_ = true;
  go_on(std::move(lock));
}

void ReportCall::go_on(std::unique_lock<std::mutex> lock) {
  if (end_) {
    // Once set, end_ doesn't change, so it can be read without the lock.
    lock.unlock();
    call().finish(*end_);
  } else if (is_woken_) {
    // Reset before the report is made, so that a wake() during it leads to another.
    is_woken_ = false;
    lock.unlock();
    call().run_on(pool());
  } else {
    // Under the lock, because whoever finds the call waiting may cancel the timer at once.
    is_waiting_ = true;
    call().wake_at(std::chrono::system_clock::now() + interval_);
  }
}

}  // namespace korvel::proto
