/*
 * Keeps the local store in step with placement by two sweeps, and serves the hydrations that
 * start-up, discovery and queries ask for. A sweep takes one PlacementView and judges its segments
 * by that, so a change of members midway does not mix two placements. The hydrate sweep counts,
 * publishes the counts for hydration_ready, and then fetches; the evict sweep first evicts what
 * has outlived its grace and then queues more. Demand takes segments off the same eviction queue,
 * and the turns keep a fetch and an eviction of one segment apart.
 */
#include "server/residency/residency.h"

#include <algorithm>
#include <cstdio>
#include <unordered_set>
#include <utility>

#include <fmt/core.h>

#include "base/saturating.h"
#include "storage/bundle/damaged_tables.h"
#include "storage/database/storage_db.h"
#include "storage/gc/segment_purge.h"

namespace korvel::server {
namespace {

constexpr size_t HYDRATIONS_PER_SWEEP_MAX = 32;  // of each namespace
constexpr size_t EVICTIONS_PER_SWEEP_MAX = 8;    // and as many are queued

// Whether this is the first sweep of an episode in which `condition` holds.
bool begins(bool condition, bool& held_before) {
  // The exchange stores the condition on each call, so a false one ends the episode. For false,
  // true, true, false, true the result is true at the second and the fifth.
  return !std::exchange(held_before, condition) && condition;
}

}  // namespace

// The header declares turns_ before hydrator_, so it is constructed by the time it is passed on
// here.
Residency::Residency(const EngineOptions& options, storage::StorageDb& db, const Bucket& bucket,
                     Membership& membership, ServerMetrics& metrics, const base::Clock& clock)
    : options_(options),
      db_(db),
      membership_(membership),
      metrics_(metrics),
      clock_(clock),
      hydrator_(options, db, bucket, membership, turns_, metrics, clock) {}

PlacementView Residency::placement_view() {
  PlacementView view{.self_id = membership_.self().node,
                     .replication = options_.replication_factor};
  // Without replication nothing is divided, so the members are not looked up and the view names
  // this node alone.
  if (view.replication != 0)
    for (NodeRecord& member : membership_.discover_nodes())
      view.nodes.push_back(std::move(member.node));
  // Discovery may not list this node, which must be in the view. It also counts in
  // divides_segments: with a replication of 2 and two others found, the third node is what makes 3
  // > 2.
  if (std::ranges::find(view.nodes, view.self_id) == view.nodes.end())
    view.nodes.push_back(view.self_id);
  return view;
}

bool Residency::fetches_ahead(const PlacementView& placement) const {
  return options_.cache_capacity_bytes == 0 || placement.divides_segments();
}

uint64_t Residency::hydrate_at_open(const NamespaceSegments& listed, const PlacementView& placement,
                                    std::chrono::nanoseconds deadline) {
  if (!fetches_ahead(placement)) return 0;
  return hydrator_.hydrate_segments(listed, {.placement = placement, .deadline = deadline});
}

uint64_t Residency::hydrate_placed(const NamespaceSegments& listed) {
  return counted(hydrator_.hydrate_segments(listed, {.placement = placement_view()}));
}

void Residency::keep_for_use(std::span<const SealedSegment> segments) {
  for (const SealedSegment& segment : segments) ledger_.dequeue(segment.record.segment);
}

uint64_t Residency::hydrate_for_use(const NamespaceSegments& wanted, std::optional<size_t> limit,
                                    const base::RequestBudget& budget) {
  // Must come before the fetch. evict looks at the queue again once it has the segment's turn, so
  // a segment taken off here is either spared, or already being evicted and then fetched anew.
  keep_for_use(wanted.segments);
  return counted(hydrator_.hydrate_segments(
      wanted, {.limit = limit, .urgency = Urgency::Demand, .budget = budget}));
}

uint64_t Residency::counted(uint64_t installed) {
  metrics_.hydrations_total.add(installed);
  return installed;
}

uint64_t Residency::hydrate_sweep(std::span<const NamespaceSegments> namespaces) {
  // A query that comes across damage only fails.
  if (const auto dropped = storage::cas::drop_damaged_tables(db_); !dropped)
    fmt::print(stderr, "hydrate: dropping damaged tables failed, the next sweep tries again: {}\n",
               dropped.error().message());
  // Comes after the drop, so that a segment which lost its damaged tables counts as missing and
  // can be fetched in this same sweep.
  const PlacementView placement = placement_view();
  ResidencyCounts counts;
  std::vector<std::vector<SealedSegment>> missing;
  for (const NamespaceSegments& listed : namespaces)
    missing.push_back(count_segments(listed, placement, counts));
  publish_counts(counts);
  forget_unlisted_failures(namespaces);
  // The counts are out by now, since readiness needs them even when nothing is fetched. The
  // capacity check stands first so that its warning follows the store in each sweep, whatever the
  // placement.
  if (is_far_over_capacity() || !fetches_ahead(placement)) return 0;

  uint64_t installed = 0;
  for (size_t i = 0; i < namespaces.size(); ++i) {
    installed += counted(hydrator_.hydrate_segments({namespaces[i].name, missing[i]},
                                                    {.limit = HYDRATIONS_PER_SWEEP_MAX}));
  }
  return installed;
}

std::vector<SealedSegment> Residency::count_segments(const NamespaceSegments& listed,
                                                     const PlacementView& placement,
                                                     ResidencyCounts& counts) const {
  std::vector<SealedSegment> missing;
  for (const SealedSegment& segment : listed.segments) {
    if (!segment.bundle) continue;
    const bool placed_here = placement.is_placed_here(segment.record.base_digest);
    if (placed_here) ++counts.segments_owned;
    if (hydrator_.check_readable(segment)) {
      ++counts.segments_resident;
      if (!placed_here) ++counts.segments_foreign_resident;
    } else if (placed_here) {
      missing.push_back(segment);
      // Such a segment stays among the missing, so it is still tried when its back-off allows.
      if (hydrator_.failures().is_at_ceiling(segment.record.segment))
        ++counts.segments_unhydratable;
    }
  }
  return missing;
}

void Residency::publish_counts(const ResidencyCounts& counts) {
  if (begins(counts.segments_unhydratable > 0, warned_of_failures_)) {
    fmt::print(stderr,
               "hydrate: {} of {} owned segments have failed                  {} hydration "
               "attempts running and are at the                  15-minute retry ceiling. They no "
               "longer hold readiness back                  (task #36); queries delegate them. "
               "Check that their bundle                  objects exist in the bucket.\n",
               counts.segments_unhydratable, counts.segments_owned,
               HydrationFailures::ATTEMPTS_AT_CEILING);
  }
  // The lock guards the counts alone, which other threads read. The warning flag above belongs to
  // the sweep and needs none.
  const std::lock_guard lock(counts_mutex_);
  counts_ = counts;
}

void Residency::forget_unlisted_failures(std::span<const NamespaceSegments> namespaces) {
  // Starts from all segments with a failure and crosses off the listed ones; what remains has left
  // the listings. The caller must pass every namespace, or the back-offs of an omitted one are
  // forgotten.
  std::unordered_set<storage::SegmentRef> unlisted = hydrator_.failures().segments();
  if (unlisted.empty()) return;
  for (const NamespaceSegments& listed : namespaces)
    for (const SealedSegment& segment : listed.segments) unlisted.erase(segment.record.segment);
  for (const storage::SegmentRef& segment : unlisted) hydrator_.failures().clear(segment);
}

bool Residency::is_far_over_capacity() {
  const uint64_t capacity = options_.cache_capacity_bytes;
  const bool far_over =
      capacity != 0 && db_.disk_usage().table_bytes > base::saturating_add(capacity, capacity / 4);
  if (begins(far_over, warned_of_capacity_)) {
    fmt::print(stderr,
               "hydrate: store is >25% over storage.cache_capacity_gb; the sweep stops fetching "
               "until eviction drains it\n");
  }
  return far_over;
}

std::optional<ResidencyCounts> Residency::counts() const {
  const std::lock_guard lock(counts_mutex_);
  return counts_;
}

bool Residency::hydration_ready() {
  const std::optional<ResidencyCounts> last = counts();
  // The subtraction cannot wrap, because a segment at the ceiling is counted as owned too. With 5
  // owned and 1 at the ceiling, a resident count of 4 is enough. Counts precede the fetches of
  // their sweep, so what it brings in shows after the next one.
  if (last && last->segments_resident >= last->segments_owned - last->segments_unhydratable)
    return true;
  // A node that fetches on demand only has nothing to wait for.
  return options_.cache_capacity_bytes != 0 && !fetches_ahead(placement_view());
}

uint64_t Residency::evict_sweep(std::span<const NamespaceSegments> namespaces) {
  const PlacementView placement = placement_view();
  const uint64_t capacity = options_.cache_capacity_bytes;
  const bool evicts =
      placement.divides_segments() && capacity != 0 && db_.disk_usage().table_bytes > capacity;
  // When nothing is to be evicted this empties the queue; otherwise it frees what placement has
  // since given to this node. A segment queued again later starts a new grace.
  ledger_.dequeue_if([&](const EvictionLedger::Entry& entry) {
    return !evicts || placement.is_placed_here(entry.base_digest);
  });
  if (!evicts) return 0;

  const std::chrono::nanoseconds now = clock_.monotonic();
  uint64_t evicted = 0;
  // With a grace of 30 s, an entry queued at 100 s is due from 130 s on. Failed evictions do not
  // count towards the limit, so an entry with a reader does not hold up those behind it.
  for (const EvictionLedger::Entry& entry : ledger_.queued_until(now - options_.eviction_grace))
    if (evicted < EVICTIONS_PER_SWEEP_MAX && evict(entry)) ++evicted;
  queue_foreign(namespaces, placement, now);
  return evicted;
}

bool Residency::evict(const EvictionLedger::Entry& entry) {
  // Whoever takes the segment off the queue from now on finds its turn taken, and fetches it anew.
  const SegmentTurns::Turn turn(turns_, entry.segment);
  // The entry is a copy from before the turn was taken, and keep_for_use may have taken the
  // segment off the queue since.
  if (!ledger_.is_queued(entry.segment)) return false;
  if (const auto purged = storage::gc::purge_segment(db_, entry.segment); !purged) {
    fmt::print(stderr, "evict: {} segment {} failed: {}\n", entry.namespace_name,
               entry.segment.segment, purged.error().message());
    return false;
  }
  // Only after the purge: a failed one leaves the segment queued, so queries go on leaving it out
  // and a later sweep tries again.
  ledger_.dequeue(entry.segment);
  metrics_.evictions_total.add();
  fmt::print(stderr, "evict: {} segment {} (foreign under placement, over capacity)\n",
             entry.namespace_name, entry.segment.segment);
  return true;
}

void Residency::queue_foreign(std::span<const NamespaceSegments> namespaces,
                              const PlacementView& placement, std::chrono::nanoseconds now) {
  size_t queued = 0;
  for (const NamespaceSegments& listed : namespaces) {
    for (const SealedSegment& segment : listed.segments) {
      const storage::SegmentRecord& record = segment.record;
      if (!segment.bundle || placement.is_placed_here(record.base_digest)) continue;
      // A segment that is not here has nothing to evict and would use up a place in the queue.
      if (!hydrator_.check_readable(segment)) continue;
      // The count goes up only when enqueue returns true, so the segments it turns down do not use
      // up the sweep's share.
      if (ledger_.enqueue({std::string(listed.name), record.segment, record.base_digest, now}) &&
          ++queued == EVICTIONS_PER_SWEEP_MAX) {
        return;
      }
    }
  }
}

}  // namespace korvel::server
