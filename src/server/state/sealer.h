// Takes seals off the writers' threads: a short queue of namespaces, and the workers that seal
// them. A namespace counts as queued until its seal has ended, so it never has two workers.
//
// Threads: any may offer. The workers hold no lock of this class while they seal.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/thread.h"
#include "server/common/server_error.h"

namespace korvel::server {

class Sealer {
 public:
  using Seal = std::function<void(const std::string& name)>;

  // `depth` namespaces can wait while all workers are busy. Both numbers count as at least 1.
  static Result<std::unique_ptr<Sealer>> start(uint64_t workers, uint64_t depth, Seal seal);
  // Lets running seals end, and drops the namespaces that wait.
  ~Sealer();

  // False when the queue is full, or holds the namespace already.
  bool enqueue_seal(const std::string& name);

 private:
  Sealer(uint64_t capacity, Seal seal) : capacity_(capacity), seal_(std::move(seal)) {}

  // None when it is time to stop.
  std::optional<std::string> next_name();
  void sealer_loop();

  const uint64_t capacity_;
  const Seal seal_;

  std::mutex mutex_;  // guards the three fields below
  std::set<std::string> queued_;
  std::deque<std::string> waiting_;  // those of them that no worker has taken yet
  bool stopping_ = false;
  std::condition_variable wake_;

  std::deque<std::string> worker_names_;  // a thread only borrows its name
  std::vector<base::Thread> workers_;
};

}  // namespace korvel::server
