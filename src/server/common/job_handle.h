// A background job: a thread that calls a one-pass function, rests for an interval, and calls it
// again. Tests call the function itself. The handle is the last member of the object whose work the
// job does, so that the thread has ended before anything that it uses is destroyed.
//
// A job whose passes wait for the bucket, and must not stop when one answer is lost, has a second
// thread: it takes the next pass if the one before has run for an interval.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "base/thread.h"
#include "server/common/server_error.h"

namespace korvel::server {

// Set once, by the job's owner; a long pass asks it between its steps. Any thread may.
class StopFlag {
 public:
  void request_stop();
  bool stop_requested() const { return stopped_.load(std::memory_order_relaxed); }
  // Sleeps, but not past a request to stop. Returns whether there is one.
  bool wait_for(std::chrono::nanoseconds duration) const;

 private:
  mutable std::mutex mutex_;
  mutable std::condition_variable stop_;
  std::atomic<bool> stopped_{false};
};

class JobHandle {
 public:
  using Pass = std::function<void(const StopFlag&)>;
  enum class FirstPass { AtOnce, AfterInterval };

  // No job.
  JobHandle() = default;
  JobHandle(JobHandle&&) = default;
  JobHandle& operator=(JobHandle&& other) noexcept;
  ~JobHandle() { stop(); }

  // `name` is a string literal. What a pass throws is reported under it, and the job goes on.
  // `pass` must bear being called by as many threads at once.
  static Result<JobHandle> start(const char* name, std::chrono::milliseconds interval,
                                 FirstPass first, Pass pass, size_t threads = 1);

  bool running() const { return !threads_.empty(); }
  // Waits for the end of running passes.
  void stop();

 private:
  class Rhythm;

  std::shared_ptr<Rhythm> rhythm_;
  std::vector<base::Thread> threads_;
};

}  // namespace korvel::server
