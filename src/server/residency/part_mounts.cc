/*
 * Mounts published tables in place of downloading bundles, and takes them out again when they go
 * stale. `attach_part_buckets` matches part records with sealed segments by cluster key; each
 * bucket then goes through `attach`, `mount`, `load_mounted` and `adopt` with the turns of its
 * segments held. `find_stale` names the partitions to remove, and `unmount` removes one or quietly
 * puts it off. Two records guarded by one mutex steer this: decisions not to mount a bucket, and
 * partitions whose tables were found, which later searches check more cheaply.
 */
#include "server/residency/part_mounts.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <list>
#include <set>
#include <unordered_set>

#include <fmt/format.h>

#include "base/result.h"
#include "base/side_by_side.h"
#include "server/residency/shared_tier.h"
#include "storage/bundle/mounted_segments.h"
#include "storage/format/part_manifest.h"
#include "storage/read/segment_base.h"

namespace korvel::server {
namespace {

using storage::MountedPartition;
using storage::SegmentRef;
using Slots = std::set<SegmentRef>;

// Of one search for stale partitions, on which a node's start waits. The next one gets further.
constexpr std::chrono::seconds DAMAGE_SEARCH_MAX{10};

// The set iterates in ascending order, so two callers whose slots overlap take the shared ones in
// the same order and can't block each other in a cycle. The list builds each turn in place and
// never moves it; the turns last as long as the list does.
std::list<SegmentTurns::Turn> take_turns(SegmentTurns& turns, const Slots& slots) {
  std::list<SegmentTurns::Turn> taken;
  for (const SegmentRef& slot : slots) taken.emplace_back(turns, slot);
  return taken;
}

Slots slots_of(std::span<const SealedSegment* const> segments) {
  Slots slots;
  for (const SealedSegment* segment : segments) slots.insert(segment->record.segment);
  return slots;
}

// False when the segment is not here.
storage::Result<bool> loads(storage::StorageDb& db, const SegmentRef& slot) {
  // A missing segment is an answer, not an error. Other errors are passed on, so callers can tell
  // a segment that isn't here from one whose tables are damaged.
  const auto base = storage::SegmentBase::open(db, slot);
  if (base || base.error().is<storage::StorageError::SegmentNotFound>()) return base.has_value();
  return std::unexpected(base.error());
}

storage::Result<std::vector<peladb::PartManifest>> decode_parts(
    std::span<const manifest::PartRecord> records) {
  std::vector<peladb::PartManifest> parts;
  for (const manifest::PartRecord& record : records) {
    KORVEL_TRY(part, storage::part_manifest::decode(record.blob));
    parts.push_back(std::move(part));
  }
  return parts;
}

void report_unmatched(const NamespaceParts& listed, uint64_t cluster_key) {
  std::vector<uint64_t> keys;
  for (const SealedSegment& segment : listed.segments)
    keys.push_back(segment.record.segment.cluster_key);
  fmt::print(stderr, "attach: {} part bucket {} matches no sealed segment (keys: [{}])\n",
             listed.name, cluster_key, fmt::join(keys, ", "));
}

// The views point into the part records of `namespaces`, which must outlive the returned set.
std::unordered_set<std::string_view> named_objects(std::span<const NamespaceParts> namespaces) {
  std::unordered_set<std::string_view> named;
  for (const NamespaceParts& listed : namespaces)
    for (const auto& [cluster_key, parts] : listed.buckets)
      for (const manifest::PartRecord& part : parts)
        named.insert(part.object_names.begin(), part.object_names.end());
  return named;
}

// Keyed by the segment's own reference, not by the namespace that lists it. A source's segment
// that only a branch still lists is therefore found under the source's partition.
Slots listed_slots(std::span<const NamespaceParts> namespaces) {
  Slots slots;
  for (const NamespaceParts& listed : namespaces)
    for (const SealedSegment& segment : listed.segments) slots.insert(segment.record.segment);
  return slots;
}

// Relies on references being ordered by namespace, cluster key and then segment. Both ends are
// included: the lower bound starts at segment 0, and the upper bound lies just past UINT64_MAX.
Slots slots_within(const Slots& slots, const MountedPartition& partition) {
  return {slots.lower_bound({partition.namespace_name, partition.cluster_key, 0}),
          slots.upper_bound({partition.namespace_name, partition.cluster_key, UINT64_MAX})};
}

}  // namespace

uint64_t PartMounts::attach_part_buckets(const NamespaceParts& listed) {
  // A bucket that is no longer listed loses its decision, so it is judged afresh if it returns.
  forget_decisions(listed.name, [&](uint64_t key) { return !listed.buckets.contains(key); });
  if (listed.buckets.empty() && !listed.segments.empty()) {
    fmt::print(stderr,
               "attach: {} has {} sealed segments but no part records; bundle hydration only\n",
               listed.name, listed.segments.size());
  }
  std::map<uint64_t, std::vector<const SealedSegment*>> matched;
  for (const SealedSegment& segment : listed.segments) {
    // What a branch has from its source lies in none of its parts.
    const SegmentRef& slot = segment.record.segment;
    if (slot.namespace_name == listed.name) matched[slot.cluster_key].push_back(&segment);
  }

  uint64_t mounted = 0;
  for (const auto& [cluster_key, parts] : listed.buckets) {
    // `matched[cluster_key]` adds an empty vector for a bucket without segments, which is then
    // reported below. The span stays valid because a map doesn't move its values when others are
    // inserted.
    const TimeBucket bucket{listed.name, cluster_key, parts, matched[cluster_key]};
    if (parts.empty() || is_decided(bucket)) continue;
    if (bucket.segments.empty()) {
      report_unmatched(listed, cluster_key);
    } else if (attach(bucket)) {
      ++mounted;
    }
  }
  return mounted;
}

bool PartMounts::attach(const TimeBucket& bucket) {
  const Slots slots = slots_of(bucket.segments);
  // Held until the return, so no hydration that takes these turns can install a segment between
  // the check below and the end of the mount.
  const auto turns = take_turns(turns_, slots);
  // An error does not compare equal to true, so a segment that fails to load doesn't count as held
  // here, and the mount goes on.
  if (std::ranges::any_of(slots,
                          [&](const SegmentRef& slot) { return loads(db_, slot) == true; })) {
    decide_against(bucket);
    fmt::print(stderr,
               "attach: {} bucket {}: some segments already readable locally; leaving to "
               "per-segment hydration\n",
               bucket.name, bucket.cluster_key);
    return false;
  }
  const auto parts = decode_parts(bucket.parts);
  if (!parts) {
    fmt::print(stderr,
               "attach: bucket {} of {} carries an undecodable part manifest ({}); falling back to "
               "bundle hydration\n",
               bucket.cluster_key, bucket.name, parts.error().message());
    // No decision is recorded on this path, so the next call tries the bucket again.
    return false;
  }
  const storage::Result<bool> mounted = mount(bucket, *parts);
  if (!mounted) {
    fmt::print(stderr, "attach: bucket {} of {} failed ({}); falling back to bundle hydration\n",
               bucket.cluster_key, bucket.name, mounted.error().message());
  } else if (*mounted) {
    fmt::print(stderr, "attach: {} bucket {} mounted by reference ({} segments)\n", bucket.name,
               bucket.cluster_key, bucket.segments.size());
  }
  return mounted == true;
}

// True only if every segment of the bucket was loaded and adopted. With 4 of 5 loaded, the 4 are
// adopted and the partition stays mounted, but the result is false. If those 4 still load on the
// next pass, `attach` decides against the bucket at 5 segments and leaves the fifth to hydration.
storage::Result<bool> PartMounts::mount(const TimeBucket& bucket,
                                        std::span<const peladb::PartManifest> parts) {
  KORVEL_TRY(was_empty,
             db_.mount_partition(bucket.name, bucket.cluster_key, parts, SHARED_TIER_NAME));
  if (!was_empty) return false;

  const auto loaded = load_mounted(bucket);
  if (loaded) {
    set_probed({std::string(bucket.name), bucket.cluster_key}, true);
    KORVEL_TRY_VOID(adopt(*loaded));
    if (loaded->size() == bucket.segments.size()) return true;
  } else {
    // No bundle can be installed over a table that can't be read.
    decide_against(bucket);
    KORVEL_TRY_VOID(db_.unmount_partition(bucket.name, bucket.cluster_key));
    for (const SealedSegment* segment : bucket.segments) db_.evict_segment(segment->record.segment);
  }
  fmt::print(stderr,
             "attach: bucket {} of {} mounted but segments remain unreadable; bundle hydration "
             "will retry\n",
             bucket.cluster_key, bucket.name);
  return false;
}

storage::Result<std::vector<const SealedSegment*>> PartMounts::load_mounted(
    const TimeBucket& bucket) {
  // Each task writes only its own element, so no lock is needed; the nulls are erased once all
  // tasks have ended. A segment without a bundle is dropped even if it loads, because `adopt`
  // dereferences the bundle. One such segment among 3 leaves 2, and `mount` then returns false.
  std::vector<const SealedSegment*> loaded(bucket.segments.begin(), bucket.segments.end());
  KORVEL_TRY_VOID(base::run_side_by_side("korvel-attach", loaded.size(), parallel_requests_,
                                         [&](size_t i) -> storage::Status {
                                           const SegmentRef& slot = loaded[i]->record.segment;
                                           db_.evict_segment(slot);
                                           KORVEL_TRY(is_there, loads(db_, slot));
                                           if (!is_there || !loaded[i]->bundle) loaded[i] = nullptr;
                                           return {};
                                         }));
  std::erase(loaded, nullptr);
  return loaded;
}

// Side by side, so that they share their syncs.
storage::Status PartMounts::adopt(std::span<const SealedSegment* const> segments) {
  return base::run_side_by_side(
      "korvel-attach", segments.size(), parallel_requests_, [&](size_t i) {
        return storage::cas::adopt_mounted_segment(db_, segments[i]->record, *segments[i]->bundle);
      });
}

storage::Result<std::vector<MountedPartition>> PartMounts::find_stale(
    std::span<const NamespaceParts> namespaces) {
  KORVEL_TRY(partitions, db_.mounted_partitions());
  const std::unordered_set<std::string_view> named = named_objects(namespaces);
  const auto is_named = [&](const std::string& object) { return named.contains(object); };
  const Slots listed = listed_slots(namespaces);
  const auto deadline = std::chrono::steady_clock::now() + DAMAGE_SEARCH_MAX;
  std::erase_if(partitions, [&](const MountedPartition& partition) {
    // A partition with an unnamed table is stale without any reading, and this test applies even
    // after the deadline.
    if (!std::ranges::all_of(partition.objects, is_named)) return false;
    // Past the deadline the partitions not yet read are taken as intact. The clock is looked at
    // between partitions, so a check that has begun runs to its end.
    return std::chrono::steady_clock::now() >= deadline ||
           is_intact(partition, slots_within(listed, partition));
  });
  return partitions;
}

// The first check opens the segments in parallel and probes their lanes; once that has succeeded,
// later ones open them one at a time without probing. A failure clears the mark, so the next check
// probes again. `loads` returning false is no damage here: only errors count.
bool PartMounts::is_intact(const MountedPartition& partition, const Slots& listed) {
  const BucketKey key{partition.namespace_name, partition.cluster_key};
  const bool was_probed = is_probed(key);
  const std::vector<SegmentRef> slots(listed.begin(), listed.end());
  const storage::Status read = base::run_side_by_side(
      "korvel-probe", slots.size(), was_probed ? 1 : parallel_requests_,
      [&](size_t i) -> storage::Status {
        KORVEL_TRY_VOID(loads(db_, slots[i]));
        return was_probed ? storage::Status() : storage::cas::probe_lanes(db_, slots[i]);
      });
  set_probed(key, read.has_value());
  return read.has_value();
}

storage::Status PartMounts::unmount(const MountedPartition& partition,
                                    std::span<const NamespaceParts> namespaces,
                                    base::FunctionRef<bool()> is_being_written) {
  const Slots slots = slots_within(listed_slots(namespaces), partition);
  // To wait for either would hold up the namespace's writes.
  const auto is_being_fetched = [&](const SegmentRef& slot) { return turns_.is_taken(slot); };
  // Asked before any turn is taken, so that a fetch under way puts the unmount off. Success is
  // returned although nothing was removed, so the status doesn't tell the caller whether the
  // partition is gone.
  if (std::ranges::any_of(slots, is_being_fetched) || is_being_written()) return {};

  const auto turns = take_turns(turns_, slots);
  KORVEL_TRY(unmount, storage::cas::PartitionUnmount::prepare(db_, partition, slots));
  // Once more with the slots locked: a seal that is repeated builds on what the first one stored.
  if (is_being_written()) return {};
  // Busy is treated like the cases above: the partition stays, and its records are left untouched.
  if (const storage::Status done = unmount.run(); !done)
    return storage::is_busy(done.error()) ? storage::Status() : done;

  // Old state must not delay the segments' return: a back-off would hold up hydration, and a
  // decision would block mounting. The probed mark goes too, since tables mounted later have not
  // been checked.
  for (const SegmentRef& slot : slots) failures_.clear(slot);
  set_probed({partition.namespace_name, partition.cluster_key}, false);
  forget_decisions(partition.namespace_name,
                   [&](uint64_t key) { return key == partition.cluster_key; });
  fmt::print(stderr, "unmount: {} bucket {} ({} tables)\n", partition.namespace_name,
             partition.cluster_key, partition.objects.size());
  return {};
}

bool PartMounts::is_probed(const BucketKey& partition) const {
  const std::lock_guard lock(mutex_);
  return probed_.contains(partition);
}

void PartMounts::set_probed(const BucketKey& partition, bool probed) {
  const std::lock_guard lock(mutex_);
  if (probed) {
    probed_.insert(partition);
  } else {
    probed_.erase(partition);
  }
}

bool PartMounts::is_decided(const TimeBucket& bucket) const {
  const std::lock_guard lock(mutex_);
  const auto found = attach_decisions_.find({std::string(bucket.name), bucket.cluster_key});
  // A decision holds only for the segment count it was made with: one made at 5 segments lapses
  // when the bucket lists 6, and the bucket is tried again.
  return found != attach_decisions_.end() && found->second == bucket.segments.size();
}

void PartMounts::decide_against(const TimeBucket& bucket) {
  const std::lock_guard lock(mutex_);
  attach_decisions_[{std::string(bucket.name), bucket.cluster_key}] = bucket.segments.size();
}

// Entries are sorted by namespace and then key, so those of one name are adjacent and the scan
// ends at the next name. `of_cluster_key` runs under the mutex, which is not recursive, so it must
// not call the methods here that lock it.
void PartMounts::forget_decisions(std::string_view name,
                                  base::FunctionRef<bool(uint64_t)> of_cluster_key) {
  const std::lock_guard lock(mutex_);
  auto decision = attach_decisions_.lower_bound({std::string(name), 0});
  while (decision != attach_decisions_.end() && decision->first.first == name) {
    decision = of_cluster_key(decision->first.second) ? attach_decisions_.erase(decision)
                                                      : std::next(decision);
  }
}

}  // namespace korvel::server
