// Where the operations of all clients complete: one thread, which lasts as long as the process,
// since what is given up ends later than its owners.
#pragma once

#include <atomic>
#include <expected>
#include <string>

#include <grpcpp/completion_queue.h>

namespace korvel::proto {

// An operation of gRPC's. It has to stay until it is told, once, that it is done.
class ClientOperation {
 public:
  // What to start it with, once everything that on_done() needs is in place.
  void* tag() {
    is_ready_.store(true, std::memory_order_release);
    return this;
  }
  static void complete(void* tag, bool ok) {
    auto* const operation = static_cast<ClientOperation*>(tag);
    // gRPC orders the two threads as well, but sanitizers don't notice.
    static_cast<void>(operation->is_ready_.load(std::memory_order_acquire));
    operation->on_done(ok);
  }

 protected:
  ~ClientOperation() = default;

 private:
  virtual void on_done(bool ok) = 0;

  std::atomic<bool> is_ready_ = false;
};

// Fails only if the system has no room for the thread.
std::expected<grpc::CompletionQueue*, std::string> client_queue();

}  // namespace korvel::proto
