/*
 * Keeps families with the time each is due and hands the earliest due one to the worker. request()
 * makes a family due at once, take() sleeps until an entry is due, and finish() puts a failed
 * family back after a pause that is remembered apart from its waiting entry. One mutex guards both
 * lists.
 */
#include "peladb/family/compaction_queue.h"

#include <algorithm>
#include <utility>

namespace peladb {

void CompactionQueue::request(std::shared_ptr<ColumnFamily> family) {
  {
    std::lock_guard lock(mutex_);
    if (stopped_) return;
    const auto now = Clock::now();
    const auto found = std::ranges::find(waiting_, family, &Waiting::family);
    if (found == waiting_.end()) {
      waiting_.push_back({std::move(family), now});
    } else if (found->due > now) {
      // The entry in pauses_ stays, so if this early attempt fails too, the pause goes on
      // doubling.
      found->due = now;
    } else {
      return;
    }
  }
  changed_.notify_one();
}

std::shared_ptr<ColumnFamily> CompactionQueue::take(Clock::time_point deadline) {
  std::unique_lock lock(mutex_);
  while (true) {
    const auto first = std::ranges::min_element(waiting_, {}, &Waiting::due);
    const auto now = Clock::now();
    if (first != waiting_.end() && first->due <= now) {
      std::shared_ptr<ColumnFamily> family = std::move(first->family);
      waiting_.erase(first);
      return family;
    }
    if (stopped_ || now >= deadline) return nullptr;
    const auto until = first == waiting_.end() ? deadline : std::min(deadline, first->due);
    // wait_until with the largest time overflows inside the library's clock conversion.
    if (until == Clock::time_point::max()) {
      changed_.wait(lock);
    } else {
      changed_.wait_until(lock, until);
    }
  }
}

void CompactionQueue::finish(const std::shared_ptr<ColumnFamily>& family, bool retry) {
  std::lock_guard lock(mutex_);
  std::erase_if(pauses_, [](const Pause& pause) { return pause.family.expired(); });
  const auto pause = std::ranges::find_if(
      pauses_, [&](const Pause& candidate) { return candidate.family.lock() == family; });
  if (!retry) {
    if (pause != pauses_.end()) pauses_.erase(pause);
    return;
  }
  auto length = FIRST_RETRY_PAUSE;
  if (pause == pauses_.end()) {
    pauses_.push_back({family, FIRST_RETRY_PAUSE * 2});
  } else {
    // Failures in a row give pauses of 20, 40, 80 ms and so on up to 2560, then 5000, since 5120
    // is capped.
    length = pause->next;
    pause->next = std::min(pause->next * 2, LONGEST_RETRY_PAUSE);
  }
  if (stopped_ || std::ranges::find(waiting_, family, &Waiting::family) != waiting_.end()) return;
  // Nothing is signalled: the caller is the one worker that takes, so no thread sleeps in take()
  // now.
  waiting_.push_back({family, Clock::now() + length});
}

void CompactionQueue::stop(bool serve_waiting) {
  std::vector<Waiting> dropped;
  {
    std::lock_guard lock(mutex_);
    stopped_ = true;
    if (!serve_waiting) {
      // The swap moves the last references out, so families are released after the lock is gone.
      dropped.swap(waiting_);
    } else {
      const auto now = Clock::now();
      std::erase_if(waiting_, [now](const Waiting& waiting) { return waiting.due > now; });
    }
  }
  changed_.notify_all();
}

}  // namespace peladb
