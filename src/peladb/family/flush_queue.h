// The rotated memtables that wait to become level-0 tables.
//
// Writers push from the rotation of their family, the flush workers take. The memtables of one
// family are handed out strictly oldest first and one at a time, so that level 0 is always ordered
// by age; different families are flushed side by side. After a failed flush the family's later
// memtables are not handed out any more: they stay in memory and in their logs, and the next open
// replays them in order.
//
// Threads: any, for every function.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <unordered_map>

namespace peladb {

class ColumnFamily;
struct ImmutableMemtable;

struct FlushJob {
  std::shared_ptr<ColumnFamily> family;
  std::shared_ptr<ImmutableMemtable> memtable;
  uint64_t number = 0;  // given by push(), ascending
};

class FlushQueue {
 public:
  // Counts as pending from this call on until finish(), so a rotation pushes before it lets the
  // next one begin. Returns false, and keeps nothing, once the queue is stopped or the family has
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
  struct FamilyJobs {
    std::deque<FlushJob> waiting;
    bool running = false;
    bool failed = false;
  };

  // All fields are guarded by `mutex_`.
  mutable std::mutex mutex_;
  std::condition_variable runnable_;
  std::condition_variable finished_;
  std::unordered_map<const ColumnFamily*, FamilyJobs> families_;
  std::deque<const ColumnFamily*> ready_;  // families with a waiting job and none running
  uint64_t last_number_ = 0;
  std::set<uint64_t> pending_;  // numbers of the jobs that were pushed and not finished
  bool stopped_ = false;
};

}  // namespace peladb
