/*
 * Keeps the records of mutation ids in a map by namespace and id, backed by the storage database.
 * Recording, withdrawing and trimming change the database first and the map second, and the lock
 * is released in between, so lookups do not wait for I/O. Age is judged by a write's first
 * document version, both when stored records are loaded and when old ones are trimmed.
 */
#include "server/state/dedup_table.h"

#include <algorithm>
#include <ranges>
#include <string_view>
#include <utility>

#include "base/log.h"
#include "base/result.h"
#include "storage/database/mutation_dedup.h"

namespace korvel::server {

using storage::DedupRecord;

namespace {

// Numbers alone don't tell: a tenure may begin below those that the former one has lost. A write
// without documents has no version and counts as old, for it does no harm when it is repeated.
index::DocVersionId first_version_of(const DedupRecord& record) {
  return record.doc_versions.empty() ? index::DocVersionId() : record.doc_versions.front();
}

}  // namespace

// At least one id is kept, so a history of 0 behaves like 1 and trimming never empties a
// namespace.
DedupTable::DedupTable(storage::StorageDb& storage, uint64_t history)
    : storage_(storage), history_(std::max<uint64_t>(history, 1)) {}

Status DedupTable::load(const WriteGate& gate) {
  KORVEL_TRY(stored, storage::dedup::load_records(storage_, gate.name()));
  // Descending order puts the newest first, so that the resize cuts off the oldest. Stored records
  // beyond the history are not deleted here, merely left out of memory.
  std::ranges::sort(stored, std::greater(), first_version_of);
  if (stored.size() > history_) stored.resize(history_);
  KORVEL_TRY(guard, lock_.lock());
  for (DedupRecord& record : stored) {
    DedupRecord& kept = records_[gate.name()][record.mutation_id];
    kept = std::move(record);
  }
  return {};
}

Result<std::optional<DedupRecord>> DedupTable::find(const WriteGate& gate,
                                                    const std::string& mutation_id) {
  KORVEL_TRY(guard, lock_.lock());
  const auto records = records_.find(gate.name());
  if (records == records_.end()) return std::nullopt;
  const auto found = records->second.find(mutation_id);
  if (found == records->second.end()) return std::nullopt;
  // A copy, since the map may change as soon as the lock is released.
  return found->second;
}

Status DedupTable::record(const WriteGate& gate, DedupRecord record) {
  KORVEL_TRY_VOID(storage::dedup::record_mutation(storage_, gate.name(), record));
  // The next holder of the gate may scan the records, on another thread.
  storage_.await_visible_commits();
  KORVEL_TRY(guard, lock_.lock());
  DedupRecord& kept = records_[gate.name()][record.mutation_id];
  kept = std::move(record);
  return {};
}

Status DedupTable::withdraw(const WriteGate& gate, const index::DocVersionId& first,
                            base::FunctionRef<void(peladb::Txn&)> also) {
  // The ids are collected under the lock, which is then dropped for the commit. The commit is made
  // even if no id matched, because `also` has its own changes to store. If it fails, the ids stay
  // known in memory.
  storage::DedupChange change;
  {
    KORVEL_TRY(guard, lock_.lock());
    for (const auto& [id, record] : records_[gate.name()])
      if (first_version_of(record) == first) change.deletes.push_back(id);
  }
  KORVEL_TRY_VOID(storage::dedup::apply_with(storage_, gate.name(), change, also));
  KORVEL_TRY(guard, lock_.lock());
  for (const std::string& id : change.deletes) records_[gate.name()].erase(id);
  return {};
}

Result<std::vector<index::DocVersionId>> DedupTable::first_documents(const std::string& name) {
  std::vector<index::DocVersionId> firsts;
  {
    KORVEL_TRY(guard, lock_.lock());
    if (const auto records = records_.find(name); records != records_.end())
      for (const DedupRecord& record : std::views::values(records->second))
        firsts.push_back(first_version_of(record));
  }
  std::ranges::sort(firsts);
  return firsts;
}

void DedupTable::trim_dedup(const std::string& name) {
  const Status trimmed = [&]() -> Status {
    KORVEL_TRY(ids, ids_beyond_history(name));
    if (ids.empty()) return {};
    // The ids come oldest first, so the last is the newest of those to be forgotten. It is copied
    // before the list is moved away in the next statement.
    std::string watermark = ids.back();
    return remove(name, {.deletes = std::move(ids), .watermark = std::move(watermark)});
  }();
  if (!trimmed) {
    base::log_event(base::LogLevel::Warn, "server", "dedup record delete failed",
                    {{"namespace", name}, {"error", trimmed.error().message()}});
  }
}

Status DedupTable::forget(const WriteGate& gate) {
  KORVEL_TRY(guard, lock_.lock());
  records_.erase(gate.name());
  return {};
}

Status DedupTable::remove_through_epoch(const WriteGate& gate, uint64_t epoch_max) {
  // Reads the database rather than the map, which may lack stored records that load cut off. With
  // an `epoch_max` of 1, a write at epoch 1 goes and one at epoch 2 stays.
  KORVEL_TRY(stored, storage::dedup::load_records(storage_, gate.name()));
  storage::DedupChange change;
  for (DedupRecord& record : stored) {
    if (first_version_of(record).region_id <= epoch_max)
      change.deletes.push_back(std::move(record.mutation_id));
  }
  return change.empty() ? Status() : remove(gate.name(), change);
}

Result<std::vector<std::string>> DedupTable::ids_beyond_history(const std::string& name) {
  std::vector<std::string> ids;
  KORVEL_TRY(guard, lock_.lock());
  const auto records = records_.find(name);
  if (records == records_.end() || records->second.size() <= history_) return ids;
  // The views point at the map's keys, so they hold only under the lock; the ids are copied out
  // before it is released.
  std::vector<std::pair<index::DocVersionId, std::string_view>> by_age;
  by_age.reserve(records->second.size());
  for (const auto& [id, record] : records->second)
    by_age.emplace_back(first_version_of(record), id);
  // With 5 records and a history of 2 this is the fourth position: the partial sort puts the 3
  // oldest before it, in order, and leaves the 2 kept ones unsorted.
  const auto kept = by_age.end() - static_cast<ptrdiff_t>(history_);
  std::ranges::partial_sort(by_age, kept);
  for (const auto& [version, id] : std::ranges::subrange(by_age.begin(), kept))
    ids.emplace_back(id);
  return ids;
}

// The database first: an id that is no longer found here can be recorded anew at once.
Status DedupTable::remove(const std::string& name, const storage::DedupChange& change) {
  const storage::Status removed = storage::dedup::apply(storage_, name, change);
  KORVEL_TRY(guard, lock_.lock());
  if (const auto records = records_.find(name); records != records_.end())
    for (const std::string& id : change.deletes) records->second.erase(id);
  // Reported only after the map is updated, so a failed delete does not keep the ids findable.
  KORVEL_TRY_VOID(removed);
  return {};
}

}  // namespace korvel::server
