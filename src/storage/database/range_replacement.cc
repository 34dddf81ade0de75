/*
 * Merges the entries that each range is to hold with a scan of those it holds now, and writes the
 * new ones, and tombstones for the rest, into one ingestion per range. The ingestions are begun
 * one by one, filled in parallel and finished together; an error before that returns without
 * finishing any.
 */
#include "storage/database/range_replacement.h"

#include <utility>

#include "base/result.h"
#include "peladb/ingestion.h"
#include "storage/database/range_scan.h"
#include "storage/format/try_in_parallel.h"

namespace korvel::storage {
namespace {

Status ingest(const StorageDb& db, const RangeReplacement& range, peladb::Ingestion& ingestion) {
  peladb::DbIterator old =
      scan_range(db, range.family, keys::prefix_range(range.prefix), peladb::CacheUse::Bypass);
  const auto delete_old = [&] { return ingestion.put(old.key(), {}, {}, /*tombstone=*/true); };

  std::string key = range.prefix;
  for (const LaneEntries* piece : range.pieces) {
    for (const LaneEntry entry : *piece) {
      key.resize(range.prefix.size());
      key.append(entry.key_suffix);
      // Both sides must ascend. With old keys a, b, d and new ones b, c: a gets a tombstone, b is
      // only overwritten, c is put, and d falls to the loop at the end.
      for (; old.valid() && old.key() <= key; old.next()) {
        if (old.key() != key) KORVEL_TRY_VOID(delete_old());
      }
      KORVEL_TRY_VOID(ingestion.put(key, entry.value));
    }
  }
  for (; old.valid(); old.next()) KORVEL_TRY_VOID(delete_old());
  return check_scan_complete(old.status());
}

}  // namespace

Status replace_ranges(StorageDb& db, std::span<const RangeReplacement> ranges) {
  std::vector<peladb::Ingestion> ingestions;
  for (const RangeReplacement& range : ranges) {
    KORVEL_TRY(ingestion, db.engine().begin_ingestion(range.family));
    ingestions.push_back(std::move(ingestion));
  }
  // The old entries are looked for on other threads, which must see what this one has written.
  db.await_visible_commits();
  KORVEL_TRY_VOID(try_in_parallel(ranges.size(),
                                  [&](size_t i) { return ingest(db, ranges[i], ingestions[i]); }));
  KORVEL_TRY_VOID(peladb::Ingestion::finish_all(ingestions));
  return {};
}

}  // namespace korvel::storage
