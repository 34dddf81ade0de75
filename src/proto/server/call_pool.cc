#include "proto/server/call_pool.h"

#include <utility>

#include "base/log.h"
#include "base/result.h"

namespace korvel::proto {

std::expected<std::unique_ptr<CallPool>, std::string> CallPool::start(
    const char* name, size_t threads_max, std::chrono::milliseconds idle_time) {
  std::unique_ptr<CallPool> pool(new CallPool(name, threads_max, idle_time));
  const std::lock_guard lock(pool->mutex_);
  // This thread stays: with it, a system that refuses further threads delays tasks but loses none.
  KORVEL_TRY_VOID(pool->start_worker());
  return pool;
}

CallPool::~CallPool() {
  std::unique_lock lock(mutex_);
  stopping_ = true;
  for (Worker* worker : idle_) worker->woken.notify_one();
  all_ended_.wait(lock, [this] { return workers_.empty(); });
  lock.unlock();
  ended_.join();
}

void CallPool::run(PoolTask& task) {
  const std::lock_guard lock(mutex_);
  (first_ == nullptr ? first_ : last_->next_) = &task;
  last_ = &task;
  call_worker();
}

size_t CallPool::threads() const {
  const std::lock_guard lock(mutex_);
  return workers_.size();
}

PoolTask* CallPool::take_task() {
  PoolTask* const task = first_;
  if (task != nullptr) first_ = std::exchange(task->next_, nullptr);
  return task;
}

void CallPool::call_worker() {
  if (worker_is_coming_) return;
  if (!idle_.empty()) {
    Worker& worker = *idle_.back();
    idle_.pop_back();
    worker.called = worker_is_coming_ = true;
    // Under the lock, because the worker may end as soon as it is free.
    worker.woken.notify_one();
  } else if (workers_.size() < threads_max_) {
    // Without a new thread the busy ones take the task when they are done.
    const auto started = start_worker();
    if (!started && !std::exchange(lacks_threads_, true))
      base::log_warn("grpc", "cannot start another {} thread, so calls wait: {}", name_,
                     started.error());
  }
}

// The lock is held while the thread starts, so that it finds itself in `workers_`; a pool grows
// rarely.
std::expected<void, std::string> CallPool::start_worker() {
  const auto worker = workers_.emplace(workers_.end());
  auto thread = base::Thread::start(name_, [this, worker] { work(worker); });
  if (!thread) {
    workers_.erase(worker);
    return std::unexpected(std::move(thread).error());
  }
  worker->thread = std::move(*thread);
  worker_is_coming_ = true;
  lacks_threads_ = false;
  return {};
}

// False once the worker is to end.
bool CallPool::wait_for_call(Worker& self, std::unique_lock<std::mutex>& lock) {
  idle_.push_back(&self);
  const auto called = [&] { return self.called || stopping_; };
  while (!self.woken.wait_for(lock, idle_time_, called) && workers_.size() == 1) {
  }
  if (std::exchange(self.called, false)) return true;
  std::erase(idle_, &self);
  return false;
}

void CallPool::work(std::list<Worker>::iterator self) {
  std::unique_lock lock(mutex_);
  do {
    worker_is_coming_ = false;
    PoolTask* task = take_task();
    if (first_ != nullptr) call_worker();
    for (; task != nullptr; task = take_task()) {
      lock.unlock();
      base::run_reported(name_, [task] { task->run(); });
      lock.lock();
    }
  } while (wait_for_call(*self, lock));

  base::Thread before = std::exchange(ended_, std::move(self->thread));
  workers_.erase(self);
  if (workers_.empty()) all_ended_.notify_all();
  lock.unlock();
  before.join();
}

}  // namespace korvel::proto
