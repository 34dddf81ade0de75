/*
 * Names pass from enqueue_seal() through a bounded queue to worker threads that run the seal
 * callback. A name stays in queued_ while it waits and while it is sealed, so the capacity counts
 * both: 2 workers and a depth of 1 admit 3 names.
 */
#include "server/state/sealer.h"

#include <algorithm>
#include <utility>

#include <fmt/core.h>

#include "base/saturating.h"

namespace korvel::server {

Result<std::unique_ptr<Sealer>> Sealer::start(uint64_t workers, uint64_t depth, Seal seal) {
  workers = std::max<uint64_t>(workers, 1);
  const uint64_t capacity = base::saturating_add(workers, std::max<uint64_t>(depth, 1));
  std::unique_ptr<Sealer> sealer(new Sealer(capacity, std::move(seal)));
  for (uint64_t index = 0; index < workers; ++index) {
    // A deque keeps its elements in place as it grows, so the pointers that the threads borrow
    // stay valid.
    const std::string& name =
        sealer->worker_names_.emplace_back(fmt::format("korvel-seal-{}", index));
    auto worker = base::Thread::start(name.c_str(), [self = sealer.get()] { self->sealer_loop(); });
    if (!worker) return internal_failure(fmt::format("spawning {}: {}", name, worker.error()));
    sealer->workers_.push_back(std::move(*worker));
  }
  return sealer;
}

Sealer::~Sealer() {
  const std::lock_guard lock(mutex_);
  // The threads are the last member and so are destroyed first, while the mutex and the queue
  // still exist.
  stopping_ = true;
  wake_.notify_all();
}

bool Sealer::enqueue_seal(const std::string& name) {
  const std::lock_guard lock(mutex_);
  // Fullness is tested first, so that a refused name is not left in queued_.
  if (queued_.size() >= capacity_ || !queued_.insert(name).second) return false;
  waiting_.push_back(name);
  wake_.notify_one();
  return true;
}

std::optional<std::string> Sealer::next_name() {
  std::unique_lock lock(mutex_);
  wake_.wait(lock, [&] { return stopping_ || !waiting_.empty(); });
  if (stopping_) return std::nullopt;
  std::string name = std::move(waiting_.front());
  waiting_.pop_front();
  return name;
}

void Sealer::sealer_loop() {
  while (const std::optional<std::string> name = next_name()) {
    base::run_reported("background seal", [&] { seal_(*name); });
    const std::lock_guard lock(mutex_);
    queued_.erase(*name);
  }
}

}  // namespace korvel::server
