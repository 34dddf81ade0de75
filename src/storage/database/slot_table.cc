/*
 * Keeps readers, writers and purges of slots apart with a set of locked slots under one mutex and
 * counts of pins spread over stripes, each with its own mutex. A pin takes one stripe's mutex;
 * whoever shuts readers out takes those of all stripes, so no pin can arise between the look at
 * the counts and the entry of the exclusion. A range is excluded first, which stops newcomers, and
 * then watched until those already there have left.
 */
#include "storage/database/slot_table.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include <fmt/format.h>

#include "base/assert.h"

namespace korvel::storage {
namespace {

// Long enough for queries, of which a busy node always has some under way; not for a merge.
constexpr std::chrono::milliseconds RANGE_WAIT{200};
// The end of a pin notifies nobody, so a range exclusion has to look again at intervals.
constexpr std::chrono::milliseconds RANGE_POLL{2};

}  // namespace

SlotTable::PinCount& SlotTable::Stripe::count_of(const SegmentRef& segment) {
  // Erasing a count of 0 leaves no pin with a dangling pointer, as none points to it and none can
  // arise under the stripe's mutex. If 3000 counts survive, the next sweep comes at 6000; if 1000
  // do, at 4096.
  if (pins.size() >= counts_before_sweep) {
    std::erase_if(pins, [](const auto& pin) { return pin.second == 0; });
    counts_before_sweep = std::max(COUNTS_BEFORE_SWEEP_MIN, 2 * pins.size());
  }
  // Creates a count of 0 for a new slot. SlotPin keeps a pointer to it, which works because
  // unordered_map does not move its elements when it grows.
  return pins[segment];
}

std::array<std::unique_lock<std::mutex>, peladb::STRIPES> SlotTable::lock_stripes() {
  std::array<std::unique_lock<std::mutex>, peladb::STRIPES> locks;
  // The fixed ascending order keeps two callers from each waiting for a stripe that the other
  // holds.
  for (size_t i = 0; i < locks.size(); ++i) locks[i] = std::unique_lock(stripes_[i].mutex);
  return locks;
}

bool SlotTable::is_in_use(const Range& range) {
  const std::lock_guard lock(locked_mutex_);
  const auto is_within = [&](const SegmentRef& segment) { return range.contains(segment); };
  if (std::ranges::any_of(locked_, is_within)) return true;
  const auto stripe_locks = lock_stripes();
  return std::ranges::any_of(stripes_, [&](const Stripe& stripe) {
    return std::ranges::any_of(
        stripe.pins, [&](const auto& pin) { return pin.second != 0 && range.contains(pin.first); });
  });
}

void SlotTable::exclude(std::optional<Range> range) {
  const std::lock_guard lock(locked_mutex_);
  const auto stripe_locks = lock_stripes();
  KORVEL_ASSERT(!range || !excluded_range_, "one range of slots is excluded at a time");
  excluded_range_ = std::move(range);
  // Lifting the range must wake the slot locks that wait for it.
  unlocked_.notify_all();
}

SlotLock::SlotLock(SlotTable& table, SegmentRef segment)
    : table_(table), segment_(std::move(segment)) {
  std::unique_lock lock(table_.locked_mutex_);
  // Testing and taking are one step: insert runs only outside the excluded range, and yields true
  // only if nobody holds the slot.
  table_.unlocked_.wait(lock, [&] {
    return !table_.is_in_excluded_range(segment_) && table_.locked_.insert(segment_).second;
  });
}

SlotLock::~SlotLock() {
  const std::lock_guard lock(table_.locked_mutex_);
  table_.locked_.erase(segment_);
  // All slots share one condition variable, so waking a single waiter might reach one that wants
  // another slot.
  table_.unlocked_.notify_all();
}

Result<SlotPin> SlotPin::acquire(SlotTable& table, const SegmentRef& segment) {
  SlotTable::Stripe& stripe = table.stripes_[peladb::thread_stripe()];
  const std::lock_guard lock(stripe.mutex);
  if ((!table.excluded_.empty() && table.excluded_.contains(segment)) ||
      table.is_in_excluded_range(segment)) {
    return std::unexpected(StorageError::SegmentNotFound{.namespace_name = segment.namespace_name,
                                                         .cluster_key = segment.cluster_key,
                                                         .segment = segment.segment});
  }
  return SlotPin(stripe.count_of(segment));
}

SlotPin::~SlotPin() {
  // Without the mutex an excluder may still see the old count, which is too high and at worst
  // makes it report Busy or look again.
  if (count_ != nullptr) --*count_;
}

Result<ReaderExclusion> ReaderExclusion::acquire(const SlotLock& lock) {
  SlotTable& table = lock.table_;
  const auto stripe_locks = table.lock_stripes();
  for (const SlotTable::Stripe& stripe : table.stripes_) {
    const auto pin = stripe.pins.find(lock.segment());
    if (pin != stripe.pins.end() && pin->second != 0) {
      return std::unexpected(peladb::DbError::busy(
          fmt::format("segment {} has open readers", lock.segment().to_path_string())));
    }
  }
  table.excluded_.insert(lock.segment());
  return ReaderExclusion(lock);
}

ReaderExclusion::~ReaderExclusion() {
  if (lock_ == nullptr) return;
  const auto stripe_locks = lock_->table_.lock_stripes();
  lock_->table_.excluded_.erase(lock_->segment());
}

Result<SlotRangeExclusion> SlotRangeExclusion::acquire(SlotTable& table, SegmentRef first,
                                                       SegmentRef last) {
  const SlotTable::Range range{std::move(first), std::move(last)};
  table.exclude(range);
  // From here on each return that fails lifts the exclusion through this object's destructor.
  SlotRangeExclusion exclusion(table);
  const auto deadline = std::chrono::steady_clock::now() + RANGE_WAIT;
  while (table.is_in_use(range)) {
    if (std::chrono::steady_clock::now() >= deadline) {
      return std::unexpected(peladb::DbError::busy(fmt::format("segments from {} to {} are in use",
                                                               range.first.to_path_string(),
                                                               range.last.to_path_string())));
    }
    std::this_thread::sleep_for(RANGE_POLL);
  }
  return exclusion;
}

SlotRangeExclusion::~SlotRangeExclusion() {
  if (table_ != nullptr) table_->exclude(std::nullopt);
}

bool is_busy(const StorageError& error) {
  const auto* engine = error.as<StorageError::Pela>();
  return engine != nullptr && engine->cause.is(peladb::DbError::Kind::Busy);
}

}  // namespace korvel::storage
