/*
 * Writes column families out and compacts them. The flush comes first, so that compaction also
 * takes in what was still in memory; the first failure ends the run.
 */
#include "base/result.h"
#include "storage/storage_db.h"

namespace korvel::storage {

Status StorageDb::compact_tail() { return flush_and_compact(families_.w_tail); }

Status StorageDb::flush_and_compact_data() {
  for (const std::string_view name : DATA_CFS) {
    KORVEL_TRY_VOID(flush_and_compact(data_cf(name)));
  }
  return {};
}

Status StorageDb::flush_and_compact(const peladb::ColumnFamilyRef& family) {
  KORVEL_TRY_VOID(engine_->flush_column_family(family));
  KORVEL_TRY_VOID(engine_->compact_column_family(family));
  return {};
}

}  // namespace korvel::storage
