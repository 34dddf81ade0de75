// The rotated memtables that wait to become level-0 tables.
//
// Writers push from the rotation of their log, the flush workers take. The jobs of one log are
// handed out strictly oldest first and one at a time, so that level 0 is always ordered by age;
// those of different logs run side by side. After a failed flush the log's later jobs are not
// handed out any more: their memtables stay in memory and in their logs, and the next open replays
// them in order.
//
// Threads: any, for every function.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <set>
#include <unordered_map>

#include "peladb/family/flush_job.h"

namespace peladb {

class FlushQueue {
 public:
  // Counts as pending from this call on until finish(), so a rotation pushes before it lets the
  // next one begin. Returns false, and keeps nothing, once the queue is stopped or the log has
  // failed.
  bool push(FlushJob job);

  // Waits for a job that may run now. None once the queue is stopped and every pushed job is taken.
  std::optional<FlushJob> take();

  // Every job taken ends here, exactly once.
  void finish(const FlushJob& job, bool flushed);

  // Returns when every job pushed so far is finished. Later ones don't count: under steady writes
  // there is always one more.
  void wait_for_pushed();

  uint64_t pending() const;

  // Jobs pushed before are still handed out; take() then returns none.
  void stop();

 private:
  struct LogJobs {
    std::deque<FlushJob> waiting;
    bool running = false;
    bool failed = false;
  };

  // All fields are guarded by `mutex_`.
  mutable std::mutex mutex_;
  std::condition_variable runnable_;
  std::condition_variable finished_;
  std::unordered_map<const RotatingLog*, LogJobs> logs_;
  std::deque<const RotatingLog*> ready_;  // logs with a waiting job and none running
  uint64_t last_number_ = 0;
  std::set<uint64_t> pending_;  // numbers of the jobs that were pushed and not finished
  bool stopped_ = false;
};

}  // namespace peladb
