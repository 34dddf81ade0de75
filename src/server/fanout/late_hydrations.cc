/*
 * Queues the missed segments of a query by namespace and lets one worker thread fetch them outside
 * the lock. A query only adds to the back of the queue, and the worker takes from its front.
 * Shutting down wakes the worker, which finishes what is queued before it returns.
 */
#include "server/fanout/late_hydrations.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "base/log.h"
#include "server/residency/residency.h"

namespace korvel::server::fanout {
namespace {

constexpr const char* WORKER_NAME = "korvel-touch";

}  // namespace

LateHydrations::~LateHydrations() {
  const std::lock_guard lock(mutex_);
  stopping_ = true;
  wake_.notify_one();
}

void LateHydrations::offer(const NamespaceView& view,
                           std::span<const base::ContentDigest> segments) {
  const std::unordered_set<base::ContentDigest> wanted(segments.begin(), segments.end());
  Offer offer{view.name};
  for (const SealedSegment& segment : view.sealed()) {
    if (wanted.contains(segment.record.base_digest)) offer.segments.push_back(segment);
  }

  const std::lock_guard lock(mutex_);
  const bool is_repeat =
      std::ranges::find(offers_, view.name, &Offer::namespace_name) != offers_.end();
  if (is_repeat || offers_.size() >= NAMESPACES_MAX) return;
  if (!worker_.joinable()) {
    auto worker = base::Thread::start(WORKER_NAME, [this] { work(); });
    if (!worker) return base::log_warn("server", "spawning {}: {}", WORKER_NAME, worker.error());
    worker_ = *std::move(worker);
  }
  offers_.push_back(std::move(offer));
  wake_.notify_one();
}

void LateHydrations::work() {
  std::unique_lock lock(mutex_);
  while (true) {
    wake_.wait(lock, [&] { return stopping_ || !offers_.empty(); });
    // stopping_ alone doesn't end the loop: with two offers queued at shutdown, both are still
    // worked through first.
    if (offers_.empty()) return;
    // Stays valid while the lock is released, as push_back on a deque moves no element and only
    // this thread pops.
    const Offer& offer = offers_.front();
    lock.unlock();
    base::run_reported("hydration for a query", [&] {
      residency_->hydrate_for_use({offer.namespace_name, offer.segments}, SEGMENTS_MAX);
    });
    lock.lock();
    offers_.pop_front();
  }
}

}  // namespace korvel::server::fanout
