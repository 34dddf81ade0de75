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

JobHandle& JobHandle::operator=(JobHandle&& other) noexcept {
  stop();
  stop_ = std::move(other.stop_);
  thread_ = std::move(other.thread_);
  return *this;
}

Result<JobHandle> JobHandle::start(const char* name, std::chrono::milliseconds interval,
                                   FirstPass first, Pass pass) {
  // A negative count is a setting beyond the range of the type.
  interval = interval.count() < 0 ? INTERVAL_MAX : std::min(interval, INTERVAL_MAX);
  JobHandle job;
  job.stop_ = std::make_unique<StopFlag>();
  auto thread = base::Thread::start(name, [=, &stop = *job.stop_, pass = std::move(pass)] {
    if (first == FirstPass::AfterInterval && stop.wait_for(interval)) return;
    do {
      base::run_reported(name, [&] { pass(stop); });
    } while (!stop.wait_for(interval));
  });
  if (!thread) {
    return std::unexpected(
        ServerError::Internal{fmt::format("spawning {}: {}", name, thread.error())});
  }
  job.thread_ = std::move(*thread);
  return job;
}

void JobHandle::stop() {
  if (stop_) stop_->request_stop();
  thread_.join();
}

}  // namespace korvel::server
