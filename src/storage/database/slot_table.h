// Who is at work on which slot. Writers of a slot (installations, merges, generation writers,
// purges) take its lock and so wait for each other, but never for the writer of another slot.
// Readers pin it, which keeps purges away: to a reader, deleted keys would look like a segment
// without those documents.
//
// Threads: any number at once. Pinning touches only the calling thread's stripe. Who needs the
// locks of several slots takes them in ascending order, and nobody takes a lock twice. The table's
// own locks are taken in the order locked_mutex_, stripes. Lifetime: the table outlives what it
// hands out.
#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "peladb/common/striped.h"
#include "storage/format/segment_ref.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

class SlotTable {
 private:
  friend class SlotLock;
  friend class SlotPin;
  friend class ReaderExclusion;
  friend class SlotRangeExclusion;

  struct Range {
    bool contains(const SegmentRef& segment) const { return first <= segment && segment <= last; }

    SegmentRef first;
    SegmentRef last;
  };

  // Rises under its stripe's mutex only, and falls without.
  using PinCount = std::atomic<uint64_t>;

  // Every query pins the same slots again, so counts that fall to 0 stay, until there are this many
  // counts and twice as many as were in use at the last sweep.
  static constexpr size_t COUNTS_BEFORE_SWEEP_MIN = 4096;

  struct alignas(peladb::STRIPE_ALIGNMENT) Stripe {
    PinCount& count_of(const SegmentRef& segment);

    std::mutex mutex;  // guards the fields below
    std::unordered_map<SegmentRef, PinCount> pins;
    size_t counts_before_sweep = COUNTS_BEFORE_SWEEP_MIN;
  };

  // In the order of the stripes.
  std::array<std::unique_lock<std::mutex>, peladb::STRIPES> lock_stripes();
  bool is_in_excluded_range(const SegmentRef& segment) const {
    return excluded_range_ && excluded_range_->contains(segment);
  }
  // Takes the locks itself, as does the next.
  bool is_in_use(const Range& range);
  void exclude(std::optional<Range> range);

  std::array<Stripe, peladb::STRIPES> stripes_;
  // Read under the mutex of any stripe, changed under those of all.
  std::unordered_set<SegmentRef> excluded_;
  // The same, and read under locked_mutex_ as well.
  std::optional<Range> excluded_range_;

  alignas(peladb::STRIPE_ALIGNMENT) std::mutex locked_mutex_;  // guards locked_
  std::condition_variable unlocked_;
  std::unordered_set<SegmentRef> locked_;
};

// Waits for the slot's lock and holds it until it goes out of scope, across I/O.
class SlotLock {
 public:
  SlotLock(SlotTable& table, SegmentRef segment);
  ~SlotLock();
  SlotLock(const SlotLock&) = delete;
  SlotLock& operator=(const SlotLock&) = delete;

  const SegmentRef& segment() const { return segment_; }

 private:
  friend class ReaderExclusion;

  SlotTable& table_;
  const SegmentRef segment_;
};

// Counts as one reader of the slot for as long as it lives. Every SegmentReader has one; whoever
// reads a slot's keys without a reader takes one before the first read. It may end on any thread.
class SlotPin {
 public:
  // SegmentNotFound while the slot is being purged. Success does not say that it holds anything.
  static Result<SlotPin> acquire(SlotTable& table, const SegmentRef& segment);

  SlotPin(SlotPin&& other) noexcept : count_(std::exchange(other.count_, nullptr)) {}
  SlotPin& operator=(SlotPin&&) = delete;
  ~SlotPin();

 private:
  explicit SlotPin(SlotTable::PinCount& count) : count_(&count) { ++count; }

  SlotTable::PinCount* count_;  // nullptr once moved from
};

// The slot has no reader and gets none for as long as this lives, which is within the lock's life.
class ReaderExclusion {
 public:
  // Does not wait: the engine's Busy when the slot has a reader.
  static Result<ReaderExclusion> acquire(const SlotLock& lock);

  ReaderExclusion(ReaderExclusion&& other) noexcept : lock_(std::exchange(other.lock_, nullptr)) {}
  ReaderExclusion& operator=(ReaderExclusion&&) = delete;
  ~ReaderExclusion();

  const SegmentRef& segment() const { return lock_->segment(); }

 private:
  explicit ReaderExclusion(const SlotLock& lock) : lock_(&lock) {}

  const SlotLock* lock_;  // nullptr once moved from
};

// Nobody reads or writes any of the slots from `first` to `last` for as long as this lives, whether
// they hold anything or not. One at a time; its owner has no lock and no pin within.
class SlotRangeExclusion {
 public:
  // Admits nobody new and waits a moment for the others to leave; the engine's Busy if one stays.
  static Result<SlotRangeExclusion> acquire(SlotTable& table, SegmentRef first, SegmentRef last);

  SlotRangeExclusion(SlotRangeExclusion&& other) noexcept
      : table_(std::exchange(other.table_, nullptr)) {}
  SlotRangeExclusion& operator=(SlotRangeExclusion&&) = delete;
  ~SlotRangeExclusion();

 private:
  explicit SlotRangeExclusion(SlotTable& table) : table_(&table) {}

  SlotTable* table_;  // nullptr once moved from
};

// Whether a purge failed only because of a reader, so that it is worth another try later.
bool is_busy(const StorageError& error);

}  // namespace korvel::storage
