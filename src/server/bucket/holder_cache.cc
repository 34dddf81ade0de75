#include "server/bucket/holder_cache.h"

#include "base/result.h"

namespace korvel::server {

Result<std::optional<std::string>> HolderCache::writer_holder(const std::string& name) {
  {
    const std::lock_guard lock(mutex_);
    const auto cached = entries_.find(name);
    if (cached != entries_.end() && clock_.monotonic() - cached->second.read_at < age_max_)
      return cached->second.holder;
  }
  KORVEL_TRY(lease, leases_.read(name));
  std::optional<std::string> holder;
  if (lease) holder = std::move(lease->holder);
  const std::lock_guard lock(mutex_);
  entries_[name] = {holder, clock_.monotonic()};
  return holder;
}

void HolderCache::forget_holder(const std::string& name) {
  const std::lock_guard lock(mutex_);
  entries_.erase(name);
}

}  // namespace korvel::server
