/*
 * Hands flush jobs to workers so that each log has at most one running. push() queues a job under
 * its log, take() picks a log from ready_ and marks it running, and finish() makes the log ready
 * again if more jobs wait. The numbers in pending_ track jobs from push to finish.
 */
#include "peladb/family/flush_queue.h"

#include <utility>

#include "base/assert.h"

namespace peladb {

bool FlushQueue::push(FlushJob job) {
  {
    std::lock_guard lock(mutex_);
    if (stopped_) return false;
    const RotatingLog* log = job.log.get();
    LogJobs& jobs = logs_[log];
    if (jobs.failed) return false;
    job.number = ++last_number_;
    pending_.insert(job.number);
    jobs.waiting.push_back(std::move(job));
    // The log is already in ready_, or finish() will put it there; a second entry would let two of
    // its jobs run at once.
    if (jobs.running || jobs.waiting.size() > 1) return true;
    ready_.push_back(log);
  }
  runnable_.notify_one();
  return true;
}

std::optional<FlushJob> FlushQueue::take() {
  std::unique_lock lock(mutex_);
  // While a log's job runs, its next ones are not ready yet: only an idle stopped queue is done.
  runnable_.wait(lock, [this] { return !ready_.empty() || (stopped_ && pending_.empty()); });
  if (ready_.empty()) return std::nullopt;
  LogJobs& jobs = logs_[ready_.front()];
  ready_.pop_front();
  FlushJob job = std::move(jobs.waiting.front());
  jobs.waiting.pop_front();
  jobs.running = true;
  return job;
}

void FlushQueue::finish(const FlushJob& job, bool flushed) {
  std::deque<FlushJob> dropped;  // released outside the lock: a memtable is large
  bool idle = false;
  {
    std::lock_guard lock(mutex_);
    const auto found = logs_.find(job.log.get());
    KORVEL_ASSERT(found != logs_.end() && found->second.running, "a flush ends once");
    LogJobs& jobs = found->second;
    jobs.running = false;
    pending_.erase(job.number);
    if (!flushed) {
      // The entry stays in logs_ so that push() goes on refusing this log.
      jobs.failed = true;
      for (const FlushJob& later : jobs.waiting) pending_.erase(later.number);
      dropped.swap(jobs.waiting);
    } else if (!jobs.waiting.empty()) {
      ready_.push_back(found->first);
    } else {
      logs_.erase(found);
    }
    idle = pending_.empty();
  }
  finished_.notify_all();
  if (idle) {
    // Every worker of a stopped queue has to wake and leave; otherwise at most one log became
    // ready, and one worker is enough.
    runnable_.notify_all();
  } else {
    runnable_.notify_one();
  }
}

void FlushQueue::wait_for_pushed() {
  std::unique_lock lock(mutex_);
  const uint64_t last = last_number_;
  // The set is ordered, so its first number is the oldest unfinished job: with `last` at 7, a
  // pending 8 does not hold the caller up.
  finished_.wait(lock, [&] { return pending_.empty() || *pending_.begin() > last; });
}

uint64_t FlushQueue::pending() const {
  std::lock_guard lock(mutex_);
  return pending_.size();
}

void FlushQueue::stop() {
  {
    std::lock_guard lock(mutex_);
    stopped_ = true;
  }
  runnable_.notify_all();
}

}  // namespace peladb
