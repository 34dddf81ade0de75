/*
 * Lets several families share one log by putting the family's id in front of each logged key.
 * write_batch() logs prefixed copies and gives the unprefixed records to the memtables; open()
 * goes the other way, using the id to pick the memtable and then cutting it off. Families have to
 * be added before open(), or their records are skipped.
 */
#include "peladb/family/unified_wal.h"

#include <unordered_map>
#include <utility>

#include <fmt/format.h>

#include "base/bytes.h"
#include "base/result.h"
#include "peladb/family/column_family.h"
#include "peladb/family/rotating_log.h"
#include "peladb/memtable/mem_table.h"
#include "peladb/tier/local_tier.h"

namespace peladb {

namespace {

constexpr size_t FAMILY_ID_BYTES = 8;
constexpr uint64_t DEFAULT_ROTATION_BYTES = 64ULL << 20;
constexpr uint64_t FROZEN_MAX = 6;

RotatingLog::Settings log_settings(const DbShared& shared, const Options& options) {
  const uint64_t bytes = options.unified_write_buffer_size;
  return {.files = LogFiles::unified(*shared.tiers->default_storage(), options.path),
          .sync_mode = options.unified_sync_mode,
          .sync_interval = options.unified_sync_interval,
          .rotation_bytes = bytes == 0 ? DEFAULT_ROTATION_BYTES : bytes,
          .frozen_max = FROZEN_MAX};
}

// The records as they are logged. Their keys point into `keys`.
std::vector<WriteRecord> with_family_ids(std::span<const FamilyWrites> commit, std::string& keys) {
  std::vector<WriteRecord> logged;
  for (const auto& [family, records] : commit) {
    logged.insert(logged.end(), records.begin(), records.end());
    for (const WriteRecord& record : records) {
      korvel::base::put_be64(keys, family->name_hash());
      keys += record.key;
    }
  }
  // The views are set only now, since `keys` could move its bytes while it grew. For the keys ab
  // and c it holds 10 + 9 bytes, and the views start at 0 and 10.
  std::string_view rest = keys;
  for (WriteRecord& record : logged) {
    record.key = rest.substr(0, FAMILY_ID_BYTES + record.key.size());
    // The key already includes its id here, so this steps over both.
    rest.remove_prefix(record.key.size());
  }
  return logged;
}

}  // namespace

UnifiedWal::UnifiedWal(const std::shared_ptr<DbShared>& shared, const Options& options)
    : dir_(options.path),
      log_(std::make_shared<RotatingLog>(shared, log_settings(*shared, options))) {}

void UnifiedWal::add_family(std::shared_ptr<ColumnFamily> family) {
  // The log keeps a plain pointer; this list shares ownership of the family.
  families_.push_back(std::move(family));
  log_->add_family(*families_.back());
}

Result<uint64_t> UnifiedWal::open() {
  std::unordered_map<uint64_t, MemTable*> memtables;  // by family id
  for (const auto& family : families_) memtables[family->name_hash()] = &family->active_memtable();
  const auto insert = [&](WriteRecord record) {
    if (record.key.size() < FAMILY_ID_BYTES) return;
    const auto found = memtables.find(korvel::base::load_be64(record.key.data()));
    // Records of a family that was not added are skipped, not treated as damage.
    if (found == memtables.end()) return;
    record.key.remove_prefix(FAMILY_ID_BYTES);
    found->second->put(record);
  };
  KORVEL_TRY(max_seq, log_->replay(insert));
  // Nothing is committed before a MANIFEST lists its family, so that one is lost. Opened as a new
  // database, this one would delete the commits with its first flush.
  if (max_seq != 0 && families_.empty()) {
    return std::unexpected(DbError::corruption(
        fmt::format("the unified log in {} holds commits, but no MANIFEST lists a family", dir_)));
  }
  // Only after the replay, which sets the number of the next log.
  KORVEL_TRY_VOID(log_->start());
  return max_seq;
}

Status UnifiedWal::write_batch(std::span<const FamilyWrites> commit) {
  // Holds the bytes that the logged keys point into, so it has to outlive the write.
  std::string keys;
  return log_->write(with_family_ids(commit, keys), [&] {
    for (const auto& [family, records] : commit) family->active_memtable().apply_batch(records);
  });
}

}  // namespace peladb
