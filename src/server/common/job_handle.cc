#include "server/common/job_handle.h"

#include <algorithm>
#include <utility>

#include <fmt/core.h>

namespace korvel::server {
namespace {

// Longer waits would overflow the arithmetic of the system's clocks.
constexpr std::chrono::milliseconds INTERVAL_MAX = std::chrono::years(100);

}  // namespace

void StopFlag::request_stop() {
  {
    std::lock_guard guard(mutex_);
    stopped_ = true;
  }
  stop_.notify_all();
}

bool StopFlag::wait_for(std::chrono::nanoseconds duration) const {
  std::unique_lock guard(mutex_);
  return stop_.wait_for(guard, duration, [&] { return stop_requested(); });
}

// Whose turn it is: a pass is due when for an interval none has begun or ended.
class JobHandle::Rhythm {
 public:
  Rhythm(std::chrono::milliseconds interval, FirstPass first) : interval_(interval) {
    if (first == FirstPass::AfterInterval) rest();
  }

  StopFlag& stop() { return stop_; }

  // Waits for the next pass and takes it. False once the job is to stop.
  bool take_pass() {
    while (!stop_.wait_for(time_left())) {
      const std::lock_guard guard(mutex_);
      if (Time::now() < due_) continue;
      due_ = Time::now() + interval_;
      return true;
    }
    return false;
  }
  void rest() {
    const std::lock_guard guard(mutex_);
    due_ = Time::now() + interval_;
  }

 private:
  using Time = std::chrono::steady_clock;

  std::chrono::nanoseconds time_left() {
    const std::lock_guard guard(mutex_);
    return due_ - Time::now();
  }

  const std::chrono::milliseconds interval_;
  StopFlag stop_;
  std::mutex mutex_;  // guards due_
  Time::time_point due_ = Time::now();
};

JobHandle& JobHandle::operator=(JobHandle&& other) noexcept {
  stop();
  rhythm_ = std::move(other.rhythm_);
  threads_ = std::move(other.threads_);
  return *this;
}

Result<JobHandle> JobHandle::start(const char* name, std::chrono::milliseconds interval,
                                   FirstPass first, Pass pass, size_t threads) {
  // A negative count is a setting beyond the range of the type.
  interval = interval.count() < 0 ? INTERVAL_MAX : std::min(interval, INTERVAL_MAX);
  JobHandle job;
  job.rhythm_ = std::make_shared<Rhythm>(interval, first);
  while (job.threads_.size() < threads) {
    auto thread = base::Thread::start(name, [name, pass, rhythm = job.rhythm_] {
      while (rhythm->take_pass()) {
        base::run_reported(name, [&] { pass(rhythm->stop()); });
        rhythm->rest();
      }
    });
    if (!thread) {
      return std::unexpected(
          ServerError::Internal{fmt::format("spawning {}: {}", name, thread.error())});
    }
    job.threads_.push_back(*std::move(thread));
  }
  return job;
}

void JobHandle::stop() {
  if (rhythm_) rhythm_->stop().request_stop();
  threads_.clear();
}

}  // namespace korvel::server
