// One call to the node, whatever its method: how it comes in, is read, answered and released. The
// rules of each kind of method are in a CallHandler (unary_call.h, client_stream_call.h,
// server_stream_call.h, report_call.h), which the path of the call picks.
//
// Threads: each call belongs to one completion queue, and each queue has one thread, which must
// never wait for anything. What blocks runs on a pool.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
#include <string_view>

#include <grpcpp/alarm.h>
#include <grpcpp/generic/async_generic_service.h>

#include "base/function_ref.h"
#include "base/request_budget.h"
#include "proto/codec/status_details.h"
#include "proto/server/call_pool.h"

namespace korvel::proto {

// What the operations of one call lead to. The call and its handler live at least until the
// function returns, and longer if it has started another operation or one is under way.
//
// All but on_pool() run on the thread of the call's queue. While a handler has only one operation
// under way, nothing but on_cancel() can come while another function runs. Reading and writing, a
// timer and a task on a pool may be under way together, but not two of a kind.
class CallHandler {
 public:
  virtual ~CallHandler() = default;

  // After read(): a message, or nullptr when the client has sent its last one or has gone.
  virtual void on_read(grpc::ByteBuffer* message) = 0;
  // After run_on(), on a thread of that pool.
  virtual void on_pool() = 0;
  // After write() and send_headers(); `sent` is false once the client has gone.
  virtual void on_written(bool /*sent*/) {}
  // After wake_at(), at that time or when cancel_wake() was called.
  virtual void on_wake() {}
  // The client has gone, or the server has cancelled the call. It still wants its finish().
  virtual void on_cancel() {}
};

class ServerCall;

// No protobuf message can be longer.
inline constexpr uint64_t MESSAGE_BYTES_MAX = INT32_MAX;

// Takes the calls in and picks their handlers. Outlives them.
class CallRouter {
 public:
  // `memory` is what the requests of all calls may hold together.
  explicit CallRouter(uint64_t memory) : purse_(memory) {}

  // None if there is no such method.
  virtual std::unique_ptr<CallHandler> route(std::string_view path, ServerCall& call) = 0;

  // Waits until no call is left.
  void await_calls() const;

 protected:
  ~CallRouter() = default;

  grpc::AsyncGenericService service_;

 private:
  friend class ServerCall;
  base::MemoryPurse purse_;
  std::atomic<size_t> calls_ = 0;
};

// What a completion queue gives back when an operation of a call has ended.
class CallOperation {
 public:
  using Ended = void (ServerCall::*)(bool ok);
  CallOperation(ServerCall& call, Ended ended) : call_(call), ended_(ended) {}
  void end(bool ok);

 private:
  ServerCall& call_;
  const Ended ended_;
};

class ServerCall final : private PoolTask {
 public:
  // Waits on `queue` for a call. When it comes, another one waits for the next.
  static void accept(CallRouter& router, grpc::ServerCompletionQueue& queue);

  void read();
  void send_headers();
  void write(const grpc::ByteBuffer& message);
  void run_on(CallPool& pool);
  void wake_at(std::chrono::system_clock::time_point time);
  // Only between wake_at() and on_wake().
  void cancel_wake();

  // The answer: exactly one, as the last operation.
  void finish(const grpc::Status& status);
  void finish(const grpc::ByteBuffer& message);

  // The client has gone: nobody will see an answer.
  bool cancelled() const { return cancelled_.load(std::memory_order_relaxed); }

  // It is abandoned when the client goes, and gives back what it holds once the answer is sent.
  base::RequestBudget& budget() { return budget_; }
  // For budgets of parts of the call.
  base::MemoryPurse& purse() { return router_.purse_; }

 private:
  ServerCall(CallRouter& router, grpc::ServerCompletionQueue& queue)
      : router_(router), queue_(queue), budget_(router.purse_) {
    budget_.limit_answer(MESSAGE_BYTES_MAX);
  }
  ~ServerCall() = default;

  void on_accepted(bool ok);
  void on_read(bool ok) { handler_->on_read(ok ? &incoming_ : nullptr); }
  void on_written(bool ok) { handler_->on_written(ok); }
  void on_wake(bool /*ok*/) { handler_->on_wake(); }
  void on_finished(bool /*ok*/) {}
  void on_closed(bool ok);
  void run() override;

  // The call lives as long as an operation is under way.
  friend class CallOperation;
  void* begin(CallOperation& operation);
  void release();

  CallRouter& router_;
  grpc::ServerCompletionQueue& queue_;
  std::atomic<int> operations_ = 0;
  std::atomic<bool> cancelled_ = false;
  base::RequestBudget budget_;
  grpc::GenericServerContext context_;
  grpc::GenericServerAsyncReaderWriter stream_{&context_};
  grpc::ByteBuffer incoming_;
  std::optional<grpc::Alarm> alarm_;

  CallOperation accept_{*this, &ServerCall::on_accepted};
  CallOperation read_{*this, &ServerCall::on_read};
  CallOperation write_{*this, &ServerCall::on_written};
  CallOperation wake_{*this, &ServerCall::on_wake};
  CallOperation finish_{*this, &ServerCall::on_finished};
  CallOperation close_{*this, &ServerCall::on_closed};

  std::unique_ptr<CallHandler> handler_;
};

// Runs a part of a service. What it throws becomes INTERNAL.
grpc::Status run_service(base::FunctionRef<grpc::Status()> part);

// Where the calls of a method run and how large their messages may be.
struct CallSettings {
  CallPool& pool;
  size_t receive_limit;

  // OUT_OF_RANGE above the limit.
  grpc::Status check_size(const grpc::ByteBuffer& message) const;
};

}  // namespace korvel::proto
