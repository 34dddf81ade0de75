/*
 * Carries out one collection pass: it loads the live set and the quarantine records, settles the
 * candidates whose grace is over, then takes inventory and quarantines new leftovers. Settling
 * comes first, so a record written by this pass can't be swept by it. A candidate that can't be
 * settled is reported and the pass goes on, whereas failing to read the manifests at the start
 * ends it before anything is deleted.
 */
#include "storage/gc/local_gc.h"

#include <algorithm>
#include <map>
#include <utility>

#include <fmt/format.h>

#include "base/hex.h"
#include "base/result.h"
#include "storage/channel/generation_store.h"
#include "storage/gc/live_set.h"
#include "storage/gc/local_inventory.h"
#include "storage/gc/segment_purge.h"

namespace korvel::storage::gc {
namespace {

class Pass {
 public:
  Pass(StorageDb& db, const LocalGcOptions& options, std::span<const SegmentRef> also_live,
       uint64_t now_ms)
      : db_(db), options_(options), now_ms_(now_ms), live_(db, also_live) {}

  Result<LocalGcReport> run() && {
    KORVEL_TRY_VOID(live_.refresh());
    KORVEL_TRY_VOID(read_quarantine());
    for (const auto& [candidate, first_seen_ms] : first_seen_ms_) {
      if (is_in_grace(first_seen_ms)) {
        ++report_.in_grace;
      } else if (const Status settled = settle(candidate); !settled) {
        report_.could_not_act.push_back({candidate.to_string(), settled.error().message()});
      }
    }
    KORVEL_TRY_VOID(quarantine_orphans());
    return std::move(report_);
  }

 private:
  Status read_quarantine() {
    KORVEL_TRY(stored, writer::scan_meta_prefix(db_, QUARANTINE_PREFIX));
    for (const auto& [key, value] : stored) {
      if (auto record = decode_quarantine_record(key, value)) {
        first_seen_ms_.emplace(std::move(record->candidate), record->first_seen_ms);
      } else {
        report_.could_not_act.push_back(
            {"quarantine record " + base::hex_string(key), record.error().message()});
      }
    }
    return {};
  }

  // A first sighting later than now, after the clock was set back, counts as age 0 instead of
  // wrapping around. The bound is exclusive: with a grace of 60 s, an age of 59,999 ms is within
  // it and 60,000 ms is not.
  bool is_in_grace(uint64_t first_seen_ms) const {
    const uint64_t age_ms = now_ms_ - std::min(now_ms_, first_seen_ms);
    return std::cmp_less(age_ms, options_.grace.count());
  }

  // For a candidate that is past its grace.
  Status settle(const LocalQuarantineCandidate& candidate) {
    if (options_.report_only) {
      (live_.contains(candidate) ? report_.rescued : report_.expired).push_back(candidate);
      return {};
    }
    // Held until the function returns, so that the check, the deletion and the release of the
    // record are one step to others that take this lock.
    const SlotLock slot(db_.slots(), candidate.slot);
    KORVEL_TRY(is_garbage, is_still_garbage(candidate));
    if (is_garbage) {
      KORVEL_TRY_VOID(candidate.generation
                          ? channels::delete_generation(db_, slot, *candidate.generation)
                          : purge_segment(db_, slot));
    }
    // Comes after the deletion: if that fails, the record stays with its old time and a later pass
    // tries again at once.
    KORVEL_TRY_VOID(release_from_quarantine(db_, candidate));
    (is_garbage ? report_.swept : report_.rescued).push_back(candidate);
    return {};
  }

  // Under the slot's lock. Since the pass began, the slot may have been written again, which
  // deletes the record, or a checkpoint may have listed it.
  Result<bool> is_still_garbage(const LocalQuarantineCandidate& candidate) {
    // The check in memory and the single record come before refresh(), which scans all manifests.
    // What refresh() loads also serves the candidates that follow.
    if (live_.contains(candidate)) return false;
    KORVEL_TRY(has_record, is_quarantined(db_, candidate));
    if (!has_record) return false;
    KORVEL_TRY_VOID(live_.refresh());
    return !live_.contains(candidate);
  }

  Status quarantine_orphans() {
    KORVEL_TRY(inventory, take_inventory(db_));
    for (const auto& [label, key] : inventory.undecodable) {
      report_.could_not_act.push_back(
          {fmt::format("{} key {}", label, base::hex_string(key)), "undecodable key"});
    }
    for (LocalQuarantineCandidate& candidate : find_orphans(inventory, live_)) {
      // The search needs `swept` in ascending order, which holds because run() settles candidates
      // in the order of the map.
      if (std::ranges::binary_search(report_.swept, candidate)) continue;
      // A known candidate keeps its first time; writing it anew in each pass would mean that its
      // grace never ends.
      if (!options_.report_only && !first_seen_ms_.contains(candidate)) {
        KORVEL_TRY_VOID(write_quarantine_record(db_, {candidate, now_ms_}));
        ++report_.quarantined;
      }
      report_.candidates.push_back(std::move(candidate));
    }
    return {};
  }

  StorageDb& db_;
  const LocalGcOptions& options_;
  // Read once, so that all ages and new records of the pass share one time.
  const uint64_t now_ms_;
  LiveSet live_;
  std::map<LocalQuarantineCandidate, uint64_t> first_seen_ms_;  // as the pass found them
  LocalGcReport report_;
};

}  // namespace

Result<LocalGcReport> run_local_gc(StorageDb& db, const LocalGcOptions& options,
                                   std::span<const SegmentRef> also_live,
                                   const base::Clock& clock) {
  return Pass(db, options, also_live, clock.wall_ms()).run();
}

}  // namespace korvel::storage::gc
