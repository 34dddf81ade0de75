/*
 * Decides who may write a namespace next, and under which epoch. next_lease() turns a rival away
 * while the stored lease is live, renews in place for the holder of its epoch, and otherwise
 * closes the superseded log before it picks a higher epoch. The record is only computed here; the
 * backend has to store it.
 */
#include "server/lease/lease_backend.h"

#include <algorithm>

#include <fmt/core.h>

#include "base/result.h"
#include "base/saturating.h"
#include "server/common/bucket_errors.h"

namespace korvel::server {

std::unexpected<ServerError> LeaseBackend::lost_race(const std::string& namespace_name) {
  const auto winner = read(namespace_name);
  return not_writer(namespace_name, winner && *winner ? (*winner)->holder : "");
}

Result<LeaseRecord> next_lease(const AcquireRequest& request,
                               const std::optional<LeaseRecord>& stored, uint64_t now_ms) {
  if (request.holder.size() > LeaseRecord::HOLDER_BYTES_MAX) {
    return internal_failure(
        fmt::format("lease holder is longer than {} bytes", LeaseRecord::HOLDER_BYTES_MAX));
  }
  // Saturating, so that an expiry near the maximum doesn't wrap round to the past.
  const bool live =
      stored && now_ms <= base::saturating_add(stored->expires_at_ms, request.grace.count());
  if (live && stored->holder != request.holder)
    return not_writer(request.namespace_name, stored->holder);

  LeaseRecord next{.holder = request.holder,
                   .expires_at_ms = base::saturating_add(now_ms, request.lease_time.count()),
                   .commit_mode = request.commit_mode_byte};
  const bool held = live && request.held_epoch == stored->epoch;
  if (held && stored->epoch >= request.epoch_floor) {
    next.epoch = stored->epoch;
    next.prior_fence = stored->prior_fence;
    return next;
  }

  KORVEL_TRY(used, request.highest_epoch_used());
  if (stored) {
    KORVEL_TRY(fence, request.close_log(*stored));
    next.prior_fence = {stored->epoch, fence};
    used = std::max(used, stored->epoch);
  }
  // Its own holder may step up to the floor; for anybody else the floor is an epoch that was used.
  used = std::max(used, held ? request.epoch_floor - 1 : request.epoch_floor);
  // Held at epoch 3 with a floor of 5, max(3, 4) + 1 gives 5; for anybody else max(3, 5) + 1 gives
  // 6.
  next.epoch = used + 1;
  // Only the wrap-around of the highest epoch gives 0.
  if (next.epoch == 0)
    return internal_failure(fmt::format("{} has no writer epoch left", request.namespace_name));
  return next;
}

}  // namespace korvel::server
