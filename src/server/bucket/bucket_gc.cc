/*
 * Deletes objects that no root reaches, in two stages spread over separate runs. A collection
 * marks what is live, writes a quarantine record for each newly found orphan, and deletes only
 * candidates whose record was there at the start and has outlived the grace period. Publishers may
 * work meanwhile, so it marks again and rereads each record before deleting. A scrub does the
 * marking and counting alone and changes nothing.
 */
#include "server/bucket/bucket_gc.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <vector>

#include "base/result.h"
#include "server/bucket/live_objects.h"
#include "server/bucket/quarantine_record.h"

namespace korvel::server::bucket_gc {
namespace {

using objstore::ListedObject;

// In order of keys.
Result<std::vector<ListedObject>> list_collectible(const Bucket& bucket) {
  std::vector<ListedObject> objects;
  for (const std::string& prefix : manifest::object_keys::collectible_prefixes(bucket.root())) {
    KORVEL_TRY(listing, in_step("listing collectible prefix", bucket.store().list(prefix)));
    std::ranges::move(listing, std::back_inserter(objects));
  }
  // Each prefix is listed on its own, so the joined list needs sorting. The binary search in
  // listed_size and the removal of duplicates in namespaces_in both depend on this order.
  std::ranges::sort(objects, {}, &ListedObject::key);
  return objects;
}

Result<std::vector<ListedObject>> list_quarantine(const Bucket& bucket) {
  return in_step("listing quarantine",
                 bucket.store().list(manifest::object_keys::quarantine_prefix(bucket.root())));
}

// A record says what to delete, and anybody who can write to the bucket may have written it.
bool is_collectible(const Bucket& bucket, const std::string& key) {
  return std::ranges::any_of(manifest::object_keys::collectible_prefixes(bucket.root()),
                             [&](const std::string& prefix) { return key.starts_with(prefix); });
}

// One run of collect().
class Collection {
 public:
  // Keeps references to the bucket and the clock, which must outlive the run.
  Collection(const Bucket& bucket, const base::Clock& clock, std::chrono::milliseconds grace)
      : bucket_(bucket), store_(bucket.store()), clock_(clock), grace_(grace) {}

  Result<BucketGcReport> run() {
    KORVEL_TRY_ASSIGN(live_, mark_live(bucket_));
    KORVEL_TRY(held, read_quarantine());
    // Read once, so that new records and the ages of old ones are measured against the same
    // moment.
    now_ms_ = clock_.wall_ms();
    KORVEL_TRY_ASSIGN(objects_, list_collectible(bucket_));
    // An object put and named after the mark looks like an orphan here. That costs only a record,
    // which a later run takes back. Newcomers aren't added to `held`, so even a grace of zero
    // never deletes them in this run.
    KORVEL_TRY_VOID(quarantine_newcomers(held));

    KORVEL_TRY_VOID(rescue(held));
    // Drops the records still in grace and counts them; those left are due.
    report_.waiting = std::erase_if(held, [&](const Held& one) { return in_grace(one.record); });
    if (held.empty()) return report_;
    // The first mark is as old as the run, and a root may have named one of these since.
    KORVEL_TRY_ASSIGN(live_, mark_live(bucket_));
    KORVEL_TRY_VOID(rescue(held));
    KORVEL_TRY_VOID(delete_candidates(held));
    return report_;
  }

 private:
  struct Held {
    std::string record_key;
    BucketQuarantineRecord record;
  };

  // None when it is gone: a publisher or another run has been there since the listing.
  Result<std::optional<std::string>> read_record(const std::string& key) const {
    auto bytes = store_.get(key);
    if (!bytes && bytes.error().is<objstore::ObjectStoreError::NotFound>()) return std::nullopt;
    return in_step("reading quarantine record", std::move(bytes));
  }

  Result<std::vector<Held>> read_quarantine() const {
    KORVEL_TRY(listing, list_quarantine(bucket_));
    // One slot per listed key lets the parallel requests write without a lock. A slot whose record
    // was gone or malformed keeps an empty key and is dropped afterwards.
    std::vector<Held> held(listing.size());
    KORVEL_TRY_VOID(bucket_.in_parallel(listing.size(), [&](size_t i) -> Status {
      const std::string& key = listing[i].key;
      KORVEL_TRY(bytes, read_record(key));
      if (!bytes) return {};
      std::optional<BucketQuarantineRecord> record = BucketQuarantineRecord::decode(*bytes);
      if (!record || !is_collectible(bucket_, record->candidate))
        return in_step("deleting malformed record", store_.remove(key));
      held[i] = {key, std::move(*record)};
      return {};
    }));
    std::erase_if(held, [](const Held& one) { return one.record_key.empty(); });
    return held;
  }

  Status quarantine_newcomers(const std::vector<Held>& held) {
    // The set holds views into `held`, which must not change while it is in use.
    std::unordered_set<std::string_view> known;
    for (const Held& one : held) known.insert(one.record.candidate);
    std::vector<BucketQuarantineRecord> records;
    for (const ListedObject& object : objects_) {
      if (live_.contains(object.key)) {
        ++report_.reachable;
      } else if (!known.contains(object.key)) {
        // Candidates that already have a record get no new one, as a fresh time would start their
        // grace over. With 10 objects, 6 reachable and 3 already held, one record is written.
        records.push_back({now_ms_, object.key});
      }
    }
    report_.scanned = objects_.size();
    report_.newly_quarantined = records.size();
    return bucket_.in_parallel(records.size(), [&](size_t i) -> Status {
      KORVEL_TRY_VOID(
          in_step("writing quarantine record",
                  store_.put(quarantine_record_key(bucket_.root(), records[i].candidate),
                             records[i].encode(), objstore::PutCondition::None{})));
      return {};
    });
  }

  // Takes the reachable ones out of quarantine, and out of `held`.
  Status rescue(std::vector<Held>& held) {
    // The returned range is the tail of `held` with the live candidates. It is erased only after
    // the requests, which still read from it.
    const auto reachable = std::ranges::stable_partition(
        held, [&](const Held& one) { return !live_.contains(one.record.candidate); });
    KORVEL_TRY_VOID(bucket_.in_parallel(reachable.size(), [&](size_t i) {
      return in_step("rescuing", store_.remove(reachable[i].record_key));
    }));
    report_.rescued += reachable.size();
    held.erase(reachable.begin(), reachable.end());
    return {};
  }

  bool in_grace(const BucketQuarantineRecord& record) const {
    // The minimum keeps the unsigned subtraction from wrapping when a record is ahead of this
    // clock: first seen at 1500 and now 1000 gives an age of 0. An age equal to the grace is due.
    const uint64_t age_ms = now_ms_ - std::min(now_ms_, record.first_seen_ms);
    return age_ms < static_cast<uint64_t>(grace_.count());
  }

  Status delete_candidates(const std::vector<Held>& due) {
    // Atomic because the requests run side by side; the totals reach the report after all of them
    // are done.
    std::atomic<uint64_t> deleted = 0;
    std::atomic<uint64_t> deleted_bytes = 0;
    KORVEL_TRY_VOID(bucket_.in_parallel(due.size(), [&](size_t i) -> Status {
      const auto& [record_key, record] = due[i];
      // Whoever puts the object again removes its record first.
      KORVEL_TRY(bytes, read_record(record_key));
      // A record that differs from the one read earlier was written anew in the meantime, so its
      // candidate has to wait again.
      if (!bytes || BucketQuarantineRecord::decode(*bytes) != record) return {};
      // The object goes first. If the run stops between the two removals, the record remains and
      // leads a later run back to the candidate.
      KORVEL_TRY_VOID(in_step("deleting orphan", store_.remove(record.candidate)));
      KORVEL_TRY_VOID(in_step("deleting record", store_.remove(record_key)));
      ++deleted;
      deleted_bytes += listed_size(record.candidate);
      return {};
    }));
    report_.deleted = deleted;
    report_.deleted_bytes = deleted_bytes;
    return {};
  }

  uint64_t listed_size(const std::string& key) const {
    // A candidate that wasn't in this run's listing counts as 0 bytes.
    const auto found = std::ranges::lower_bound(objects_, key, {}, &ListedObject::key);
    return found != objects_.end() && found->key == key ? found->size : 0;
  }

  const Bucket& bucket_;
  objstore::ObjectStore& store_;
  const base::Clock& clock_;
  const std::chrono::milliseconds grace_;
  uint64_t now_ms_ = 0;
  // Replaced by a second mark halfway through run(), before anything is deleted.
  LiveSet live_;
  std::vector<ListedObject> objects_;
  BucketGcReport report_;
};

}  // namespace

// Marking and listing happen one after the other, so an object published in between is counted as
// unreachable.
Result<ScrubReport> scrub(const Bucket& bucket) {
  KORVEL_TRY(live, mark_live(bucket));
  KORVEL_TRY(objects, list_collectible(bucket));
  KORVEL_TRY(records, list_quarantine(bucket));
  // Counts only namespaces that own a collectible object. Quarantine records are counted by their
  // keys, without reading them, so malformed ones are included.
  ScrubReport report{.namespaces = bucket.namespaces_in(objects).size(),
                     .scanned = objects.size(),
                     .quarantined = records.size()};
  for (const ListedObject& object : objects) {
    if (live.contains(object.key)) {
      ++report.reachable;
    } else {
      ++report.unreachable;
      report.unreachable_bytes += object.size;
    }
  }
  return report;
}

Result<BucketGcReport> collect(const Bucket& bucket, const base::Clock& clock,
                               std::chrono::milliseconds grace) {
  // Each call gets a Collection of its own, so no mark, listing or count carries over from an
  // earlier run.
  return Collection(bucket, clock, grace).run();
}

}  // namespace korvel::server::bucket_gc
