/*
 * Hands out one completion queue to all callers, served by one thread that is started on first use
 * and, like the queue, never destroyed.
 */
#include "proto/client/rpc_client_queue.h"

#include <mutex>

#include "base/result.h"
#include "base/thread.h"

namespace korvel::proto {

std::expected<grpc::CompletionQueue*, std::string> client_queue() {
  static std::mutex mutex;
  static auto* const queue = new grpc::CompletionQueue;
  static base::Thread* thread;  // guarded by `mutex`
  const std::lock_guard lock(mutex);
  // Still null after a failed start, so the next caller tries again.
  if (!thread) {
    KORVEL_TRY(started, base::Thread::start("korvel-client", [] {
                 void* tag;
                 bool ok;
                 while (queue->Next(&tag, &ok)) ClientOperation::complete(tag, ok);
               }));
    thread = new base::Thread(std::move(started));
  }
  return queue;
}

}  // namespace korvel::proto
