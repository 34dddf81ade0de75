/*
 * Admits bundles strictly in order of arrival: a Share draws a ticket, waits until its number is
 * up and there is room, and gives its bytes back when destroyed.
 */
#include "server/residency/bundle_budget.h"

#include "base/saturating.h"

namespace korvel::server {

BundleBudget::Share::Share(BundleBudget& budget, uint64_t bytes) : budget_(budget), bytes_(bytes) {
  std::unique_lock lock(budget_.mutex_);
  const uint64_t ticket = budget_.arrived_++;
  budget_.changed_.wait(lock,
                        [&] { return budget_.admitted_ == ticket && budget_.has_room_for(bytes); });
  ++budget_.admitted_;
  ++budget_.bundles_;
  budget_.bytes_ += bytes_;
  // Wakes everyone, since only the holder of the next ticket can go on and notify_one might pick
  // another.
  budget_.changed_.notify_all();
}

BundleBudget::Share::~Share() {
  const std::lock_guard lock(budget_.mutex_);
  --budget_.bundles_;
  budget_.bytes_ -= bytes_;
  budget_.changed_.notify_all();
}

bool BundleBudget::has_room_for(uint64_t bytes) const {
  // Without the first case, an oversized bundle would wait forever and hold up every later ticket.
  return bundles_ == 0 ||
         (bundles_ < bundles_max_ && base::saturating_add(bytes_, bytes) <= bytes_max_);
}

}  // namespace korvel::server
