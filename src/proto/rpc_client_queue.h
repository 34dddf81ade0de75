// Where the operations of all clients complete: one thread, which lasts as long as the process,
// since what is given up ends later than its owners.
#pragma once

#include <expected>
#include <string>

#include <grpcpp/completion_queue.h>

namespace korvel::proto {

// The tag of an operation on the queue. It has to stay until it is told, once, that it is done.
class ClientOperation {
 public:
  virtual void on_done(bool ok) = 0;

 protected:
  ~ClientOperation() = default;
};

// Fails only if the system has no room for the thread.
std::expected<grpc::CompletionQueue*, std::string> client_queue();

}  // namespace korvel::proto
