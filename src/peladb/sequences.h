// Sequence numbers: who gets which, and up to where readers may look.
//
// Every committed write has a number of its own. A commit reserves a range, writes, and publishes
// the range; the visible sequence stands at the end of the longest run of published ranges, so no
// reader sees a later commit before an earlier one. A range that is never published would stop it
// for ever: reserve through ReservedSequences, which publishes on every way out.
//
// Threads: any. A publication in order, while nobody waits, takes no lock.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <unordered_map>

#include "peladb/common/striped.h"

namespace peladb {

class Sequences {
 public:
  // `last` is the highest sequence that the database holds; 0 for a new one.
  explicit Sequences(uint64_t last = 0) : next_(last + 1), next_publish_(last + 1) {}

  // Everything at or below it is written and may be read.
  uint64_t visible() const { return next_publish_.load(std::memory_order_seq_cst) - 1; }

  // The next number that reserve() hands out.
  uint64_t next() const { return next_.load(std::memory_order_relaxed); }

  // Hands out [first, first + count).
  uint64_t reserve(uint64_t count) { return next_.fetch_add(count, std::memory_order_seq_cst); }

  // Marks [first, end) finished.
  void publish(uint64_t first, uint64_t end);

  // Sleeps until `sequence`, which was handed out, is visible: as long as the slowest commit before
  // it takes.
  void await(uint64_t sequence);

  // Makes a sequence known that was found in a log or a table: no number up to it is handed out
  // again, and it is visible as soon as every range reserved before is published. Never lowers
  // anything.
  void advance(uint64_t sequence);

 private:
  void drain();

  // Apart from each other: readers look at the second one all the time.
  alignas(STRIPE_ALIGNMENT) std::atomic<uint64_t> next_;
  alignas(STRIPE_ALIGNMENT) std::atomic<uint64_t> next_publish_;
  // Ranges in `waiting_` and threads in await(): whoever raises next_publish_ looks for them.
  std::atomic<uint64_t> waiting_count_ = 0;
  std::mutex mutex_;                                // guards `waiting_`
  std::unordered_map<uint64_t, uint64_t> waiting_;  // finished ranges behind an unfinished one
  std::condition_variable raised_;
};

// A reserved range that is published when it goes out of scope, whatever the reason.
class ReservedSequences {
 public:
  ReservedSequences(Sequences& sequences, uint64_t count)
      : sequences_(sequences), first_(sequences.reserve(count)), end_(first_ + count) {}
  ~ReservedSequences() { publish(); }
  ReservedSequences(const ReservedSequences&) = delete;
  ReservedSequences& operator=(const ReservedSequences&) = delete;

  uint64_t first() const { return first_; }
  uint64_t last() const { return end_ - 1; }

  void publish() {
    if (published_) return;
    published_ = true;
    sequences_.publish(first_, end_);
  }

 private:
  Sequences& sequences_;
  uint64_t first_;
  uint64_t end_;
  bool published_ = false;
};

}  // namespace peladb
