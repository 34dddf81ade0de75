/*
 * Stores the unsealed documents of each namespace durably, one record per write, and keeps a map
 * in memory of the seqs, epoch and size of each record. append and read fill the map, so
 * writes_from, write_of and prune know only records that went through one of them. Removals end in
 * one function, which commits tombstones first and updates the map after. removal_mutex_ keeps
 * removals apart from each other and from read, and is taken before mutex_, which guards the map
 * and the byte counts.
 */
#include "server/view/tail_journal.h"

#include <algorithm>
#include <iterator>
#include <ranges>
#include <utility>

#include "base/bytes.h"
#include "base/result.h"
#include "base/saturating.h"
#include "storage/database/range_scan.h"
#include "storage/database/storage_db.h"

namespace korvel::server {
namespace {

// A key is the length of the name, the name and the first seq: for the name "docs", 2 + 4 + 8 = 14
// bytes.
constexpr size_t LENGTH_BYTES = sizeof(uint16_t);
constexpr size_t SEQ_BYTES = sizeof(uint64_t);

// Big-endian, so that the records of a namespace stand together and in order.
std::string key_of(std::string_view name, uint64_t first_seq) {
  std::string key;
  // The length in front keeps the records of "ab" from mixing with those of "abc". It has 16 bits,
  // so a name may have at most 65535 bytes.
  base::put_be16(key, static_cast<uint16_t>(name.size()));
  key.append(name);
  base::put_be64(key, first_seq);
  return key;
}

storage::keys::Range range_of(std::string_view name) {
  // The added zero byte gives the next key in byte order, so that a record at ANY itself lies
  // within the range.
  return {key_of(name, 0), key_of(name, TailJournal::ANY) + '\0'};
}

struct JournalKey {
  std::string_view name;
  uint64_t first_seq;
};

Result<JournalKey> parse_key(std::string_view key) {
  // The first test makes sure that there are two bytes to load the length from; the second then
  // demands the exact size.
  if (key.size() < LENGTH_BYTES + SEQ_BYTES ||
      key.size() != LENGTH_BYTES + base::load_be16(key.data()) + SEQ_BYTES) {
    return internal_failure("w_tail journal record corrupt: malformed key");
  }
  // The name is a view into the key passed in, so it must be copied before a scan moves on.
  return JournalKey{key.substr(LENGTH_BYTES, key.size() - LENGTH_BYTES - SEQ_BYTES),
                    base::load_be64(key.data() + key.size() - SEQ_BYTES)};
}

// A scan stops being valid at its end and on a failure alike. Without this check after the loop, a
// partial read would pass for a complete one.
Status check_complete(const peladb::DbIterator& scan) {
  if (!scan.status()) return {};
  return std::unexpected(storage::StorageError(storage::StorageError::Corrupt{
      "w_tail scan failed before end of range: " + scan.status()->message()}));
}

}  // namespace

TailJournal::Extent TailJournal::Extent::of(std::span<const TailDoc> docs,
                                            std::string_view record) {
  Extent extent{.bytes = record.size()};
  for (const TailDoc& doc : docs) {
    // Saturating, so that the highest possible seq doesn't wrap to 0. Documents 5, 6 and 7 give a
    // seq_end of 8.
    extent.seq_end = std::max(extent.seq_end, base::saturating_add(seq_of(doc), 1));
    extent.epoch = std::max(extent.epoch, epoch_of(doc));
    if (doc.hlc) extent.wall_ms = doc.hlc->wall_ms;
  }
  return extent;
}

Result<std::vector<std::string>> TailJournal::namespaces() const {
  std::vector<std::string> names;
  peladb::DbIterator scan = storage::scan_range(storage_, storage_.cf().w_tail, {"", "\xFF"});
  while (scan.valid()) {
    KORVEL_TRY(key, parse_key(scan.key()));
    // Jumps past all records of this name, so that the scan makes one step per namespace and not
    // one per record.
    scan.seek(range_of(names.emplace_back(key.name)).end);
    scan.settle();
  }
  KORVEL_TRY_VOID(check_complete(scan));
  return names;
}

Result<std::vector<TailDoc>> TailJournal::read(std::string_view name) {
  // Without this lock, a removal could run between reading a record and remembering it, and the
  // map would then list a record that is gone.
  const std::lock_guard removal(removal_mutex_);
  std::vector<TailDoc> docs;
  peladb::DbIterator scan = storage::scan_range(storage_, storage_.cf().w_tail, range_of(name));
  for (; scan.valid(); scan.next()) {
    KORVEL_TRY(key, parse_key(scan.key()));
    KORVEL_TRY(record, decode_tail_record(scan.value()));
    // Must come before the move below, which empties the documents that the extent is taken from.
    remember(name, key.first_seq, Extent::of(record.docs, scan.value()));
    std::ranges::move(record.docs, std::back_inserter(docs));
  }
  KORVEL_TRY_VOID(check_complete(scan));
  return docs;
}

std::vector<JournaledWrite> TailJournal::writes_from(std::string_view name,
                                                     uint64_t seq_min) const {
  std::vector<JournaledWrite> writes;
  const std::lock_guard lock(mutex_);
  const auto found = extents_.find(name);
  if (found == extents_.end()) return writes;
  // A write that only partly reaches seq_min counts too: one of seqs 5 to 7 is returned for 7, but
  // not for 8.
  for (const auto& [first_seq, extent] : found->second)
    if (extent.seq_end > seq_min) writes.push_back(extent.write(first_seq));
  return writes;
}

std::optional<JournaledWrite> TailJournal::write_of(std::string_view name,
                                                    const index::DocVersionId& version) const {
  const std::lock_guard lock(mutex_);
  const auto found = extents_.find(name);
  if (found == extents_.end()) return std::nullopt;
  // Finds the last write that starts at or before the position. With writes starting at 5 and 9,
  // position 7 leads to 9 and then back to 5.
  const auto after = found->second.upper_bound(version.log_position);
  if (after == found->second.begin()) return std::nullopt;
  const auto& [first_seq, extent] = *std::prev(after);
  // The position may lie in a gap behind that write, or belong to another epoch.
  if (extent.epoch != version.region_id || extent.seq_end <= version.log_position)
    return std::nullopt;
  return extent.write(first_seq);
}

Status TailJournal::append(std::string_view name, std::span<const TailDoc> docs,
                           std::string_view record) {
  if (docs.empty()) return {};
  const uint64_t first_seq = seq_of(docs.front());
  // Written before it is remembered, so a failed write leaves the map as it was.
  KORVEL_TRY_VOID(storage_.write(storage_.cf().w_tail, key_of(name, first_seq), record));
  // The next holder of the gate may scan the journal, on another thread.
  storage_.await_visible_commits();
  remember(name, first_seq, Extent::of(docs, record));
  return {};
}

Status TailJournal::prune(std::string_view name, const Part& part,
                          std::span<const index::DocVersionId> spared) {
  // Held from the choice to the removal, because mutex_ is released in between.
  const std::lock_guard removal(removal_mutex_);
  return remove(name, ending_in(name, part, spared));
}

Status TailJournal::remove_write(std::string_view name, const index::DocVersionId& first,
                                 Commit commit) {
  const std::lock_guard removal(removal_mutex_);
  const std::optional<JournaledWrite> write = write_of(name, first);
  // write_of also finds a write that merely contains `first`; only one that begins there may go.
  const bool recorded = write && write->first == first;
  // With nothing recorded the list is empty, but `commit` still runs, so whatever else the caller
  // commits with it isn't skipped.
  return remove(name, {&first.log_position, recorded ? 1U : 0U}, commit);
}

Status TailJournal::remove_write(std::string_view name, const index::DocVersionId& first) {
  return remove_write(name, first, [&](auto stage) { return commit_alone(stage); });
}

Status TailJournal::clear(std::string_view name) {
  const std::lock_guard removal(removal_mutex_);
  // Taken from storage and not from the map, which may not know every record. A malformed key ends
  // the call before anything is removed.
  std::vector<uint64_t> first_seqs;
  peladb::DbIterator scan = storage::scan_range(storage_, storage_.cf().w_tail, range_of(name));
  for (; scan.valid(); scan.next()) {
    KORVEL_TRY(key, parse_key(scan.key()));
    first_seqs.push_back(key.first_seq);
  }
  KORVEL_TRY_VOID(check_complete(scan));
  return remove(name, first_seqs);
}

Status TailJournal::compact_if_mostly_dead() {
  uint64_t removed_bytes = 0;
  {
    const std::lock_guard lock(mutex_);
    // Goes on only when more bytes were removed than are live: 60 against 40 will do, 50 against
    // 50 won't.
    if (removed_bytes_ <= live_bytes_) return {};
    // Reset before the lock is released, so that removals made during the compaction count towards
    // the next one.
    removed_bytes = std::exchange(removed_bytes_, 0);
  }
  const storage::Status compacted = storage_.compact_tail();
  if (compacted) return {};
  const std::lock_guard lock(mutex_);
  // Added and not assigned, since other removals may have been counted in the meantime.
  removed_bytes_ += removed_bytes;
  return std::unexpected(compacted.error());
}

void TailJournal::remember(std::string_view name, uint64_t first_seq, Extent extent) {
  const std::lock_guard lock(mutex_);
  Extent& known = extents_[std::string(name)][first_seq];
  // A record that is read a second time replaces its old size instead of being counted twice.
  live_bytes_ = live_bytes_ - known.bytes + extent.bytes;
  known = extent;
}

std::vector<uint64_t> TailJournal::ending_in(std::string_view name, const Part& part,
                                             std::span<const index::DocVersionId> spared) const {
  const std::lock_guard lock(mutex_);
  std::vector<uint64_t> first_seqs;
  const auto found = extents_.find(name);
  if (found == extents_.end()) return first_seqs;
  for (const auto& [first_seq, extent] : found->second) {
    // The map ascends by first seq, so no later write can end within the part either.
    if (first_seq >= part.seq_end) break;
    // What counts is where a write ends. For a part from 10 to 20, a write of seqs 8 to 10 is
    // taken, while one of 18 to 20 ends at 21 and stays whole.
    if (extent.seq_end <= part.seq_min || extent.seq_end > part.seq_end ||
        extent.epoch > part.epoch_max)
      continue;
    // A binary search, so `spared` must be sorted. A write is spared by its epoch and first seq.
    if (!std::ranges::binary_search(spared, index::DocVersionId(extent.epoch, first_seq)))
      first_seqs.push_back(first_seq);
  }
  return first_seqs;
}

Status TailJournal::remove(std::string_view name, std::span<const uint64_t> first_seqs) {
  // Spares an empty transaction; the overload that takes a commit has no such shortcut.
  if (first_seqs.empty()) return {};
  return remove(name, first_seqs, [&](auto stage) { return commit_alone(stage); });
}

Status TailJournal::commit_alone(base::FunctionRef<void(peladb::Txn&)> stage) {
  peladb::Txn txn = storage_.engine().begin_txn(peladb::IsolationLevel::ReadCommitted);
  stage(txn);
  if (const auto committed = txn.commit(); !committed)
    return std::unexpected(storage::StorageError(committed.error()));
  return {};
}

Status TailJournal::remove(std::string_view name, std::span<const uint64_t> first_seqs,
                           Commit commit) {
  // The caller's commit supplies the transaction, so the tombstones can go in together with other
  // changes. If it fails, the map is left untouched.
  KORVEL_TRY_VOID(commit([&](peladb::Txn& txn) {
    for (const uint64_t first_seq : first_seqs)
      txn.stage_write(storage_.cf().w_tail, key_of(name, first_seq), {}, 0, /*tombstone=*/true);
  }));
  storage_.await_visible_commits();

  const std::lock_guard lock(mutex_);
  const auto found = extents_.find(name);
  if (found == extents_.end()) return {};
  for (const uint64_t first_seq : first_seqs) {
    // Seqs that the map never knew, as clear can pass, are skipped and change no count.
    if (const auto removed = found->second.extract(first_seq)) {
      live_bytes_ -= removed.mapped().bytes;
      removed_bytes_ += removed.mapped().bytes;
    }
  }
  if (found->second.empty()) extents_.erase(found);
  return {};
}

}  // namespace korvel::server
