#include "storage/database/range_replacement.h"

#include <utility>

#include "base/fork_join.h"
#include "base/result.h"
#include "peladb/ingestion.h"
#include "storage/database/range_scan.h"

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
  std::vector<Status> written(ranges.size());
  base::parallel_for(ranges.size(),
                     [&](size_t i) { written[i] = ingest(db, ranges[i], ingestions[i]); });
  for (const Status& status : written) KORVEL_TRY_VOID(status);
  KORVEL_TRY_VOID(peladb::Ingestion::finish_all(ingestions));
  return {};
}

}  // namespace korvel::storage
