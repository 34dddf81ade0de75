/*
 * Grants key ranges by keeping a list of those held. lock() and try_lock() add a range when
 * nothing in the list overlaps it, and a guard takes its own off again by id.
 */
#include "peladb/common/key_range_lock.h"

#include <algorithm>

namespace peladb {

KeyRangeGuard& KeyRangeGuard::operator=(KeyRangeGuard&& other) noexcept {
  if (this != &other) {
    release();
    // The move leaves other.lock_ null, so the release() in other's destructor does nothing.
    lock_ = std::move(other.lock_);
    id_ = other.id_;
  }
  return *this;
}

void KeyRangeGuard::release() {
  if (const auto lock = std::exchange(lock_, nullptr)) lock->release(id_);
}

KeyRangeGuard KeyRangeLock::lock(KeyRange range) {
  std::unique_lock held(mutex_);
  released_.wait(held, [&] { return is_free(range); });
  return hold(std::move(range));
}

std::optional<KeyRangeGuard> KeyRangeLock::try_lock(KeyRange range) {
  const std::lock_guard held(mutex_);
  if (!is_free(range)) return std::nullopt;
  return hold(std::move(range));
}

bool KeyRangeLock::is_free(const KeyRange& range) const {
  const auto ends_before = [this](const KeyRange& a, const KeyRange& b) {
    // Strictly below, because both bounds belong to a range: b to d and d to f share d and
    // overlap. With an absent bound this is false, as an open side ends before nothing.
    return a.end && b.start && comparator_->compare(*a.end, *b.start) < 0;
  };
  return std::ranges::all_of(ranges_, [&](const Held& held) {
    return ends_before(held.range, range) || ends_before(range, held.range);
  });
}

KeyRangeGuard KeyRangeLock::hold(KeyRange range) {
  const uint64_t id = next_id_++;
  ranges_.push_back({id, std::move(range)});
  return {shared_from_this(), id};
}

void KeyRangeLock::release(uint64_t id) {
  {
    const std::lock_guard held(mutex_);
    std::erase_if(ranges_, [id](const Held& range) { return range.id == id; });
  }
  // Wakes all waiters, since they may ask for different ranges and a single wake could reach one
  // that is still blocked.
  released_.notify_all();
}

}  // namespace peladb
