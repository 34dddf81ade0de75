// The column families that wait for the compaction worker.
//
// A family waits at most once however often it is requested, so no request is ever dropped and the
// queue never outgrows the number of families. A family whose compaction failed, or found its
// tables busy, waits again after a pause that doubles with every further failure.
//
// Threads: any number request; one worker takes.
#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

namespace peladb {

class ColumnFamily;

class CompactionQueue {
 public:
  using Clock = std::chrono::steady_clock;

  static constexpr std::chrono::milliseconds FIRST_RETRY_PAUSE{20};
  static constexpr std::chrono::milliseconds LONGEST_RETRY_PAUSE{5000};

  // Asks for a compaction now; a pause that the family is in ends.
  void request(std::shared_ptr<ColumnFamily> family);

  // Waits for the family that has been due longest, at most until `deadline`; nullptr after that,
  // and once the queue is stopped.
  std::shared_ptr<ColumnFamily> take(Clock::time_point deadline = Clock::time_point::max());

  // The worker's answer to take(): a family that still owes work comes back after a pause.
  void finish(const std::shared_ptr<ColumnFamily>& family, bool retry);

  // With `serve_waiting`, families that are due now are still handed out; paused ones are dropped.
  void stop(bool serve_waiting);

 private:
  struct Waiting {
    std::shared_ptr<ColumnFamily> family;
    Clock::time_point due;
  };
  struct Pause {
    std::weak_ptr<ColumnFamily> family;
    std::chrono::milliseconds next;
  };

  // All fields are guarded by `mutex_`. Both lists are as short as the database has families.
  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<Waiting> waiting_;
  std::vector<Pause> pauses_;
  bool stopped_ = false;
};

}  // namespace peladb
