#include "storage/database/slot_table.h"

#include <algorithm>

#include <fmt/format.h>

namespace korvel::storage {

SlotTable::PinCount& SlotTable::Stripe::count_of(const SegmentRef& segment) {
  if (pins.size() >= counts_before_sweep) {
    std::erase_if(pins, [](const auto& pin) { return pin.second == 0; });
    counts_before_sweep = std::max(COUNTS_BEFORE_SWEEP_MIN, 2 * pins.size());
  }
  return pins[segment];
}

std::array<std::unique_lock<std::mutex>, peladb::STRIPES> SlotTable::lock_stripes() {
  std::array<std::unique_lock<std::mutex>, peladb::STRIPES> locks;
  for (size_t i = 0; i < locks.size(); ++i) locks[i] = std::unique_lock(stripes_[i].mutex);
  return locks;
}

SlotLock::SlotLock(SlotTable& table, SegmentRef segment)
    : table_(table), segment_(std::move(segment)) {
  std::unique_lock lock(table_.locked_mutex_);
  table_.unlocked_.wait(lock, [&] { return table_.locked_.insert(segment_).second; });
}

SlotLock::~SlotLock() {
  const std::lock_guard lock(table_.locked_mutex_);
  table_.locked_.erase(segment_);
  table_.unlocked_.notify_all();
}

Result<SlotPin> SlotPin::acquire(SlotTable& table, const SegmentRef& segment) {
  SlotTable::Stripe& stripe = table.stripes_[peladb::thread_stripe()];
  const std::lock_guard lock(stripe.mutex);
  if (!table.excluded_.empty() && table.excluded_.contains(segment)) {
    return std::unexpected(StorageError::SegmentNotFound{.namespace_name = segment.namespace_name,
                                                         .cluster_key = segment.cluster_key,
                                                         .segment = segment.segment});
  }
  return SlotPin(stripe.count_of(segment));
}

SlotPin::~SlotPin() {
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

bool is_busy(const StorageError& error) {
  const auto* engine = error.as<StorageError::Pela>();
  return engine != nullptr && engine->cause.is(peladb::DbError::Kind::Busy);
}

}  // namespace korvel::storage
