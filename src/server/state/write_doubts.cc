/*
 * Settles whether a write whose fate is open has its documents in the view, and brings the dedup
 * table and the journal in line with the answer. Failed writes are noted in memory; in memory mode
 * the journal's records serve as marks beside them. stored_write() and settle() both lead to
 * confirm(), which looks into the tail or the segments and then either records the id or removes
 * the write. An error on the way changes neither the doubt nor the mark, so the question can be
 * asked again. The mutex guards only the map of doubts and is never held during a lookup, since
 * that may fetch segments.
 */
#include "server/state/write_doubts.h"

#include <algorithm>
#include <ranges>
#include <set>
#include <tuple>
#include <utility>

#include "base/result.h"
#include "server/bucket/cas_state.h"
#include "server/residency/residency.h"
#include "server/state/time_bucket.h"
#include "server/state/view_parts.h"
#include "storage/read/segment_reader.h"

namespace korvel::server {

using index::DocVersionId;
using storage::DedupRecord;

// A write without an id can't be repeated, and one without documents has nothing to look for.
// Turning both away here is what lets the other methods call front() and back() on a doubt.
void WriteDoubts::note(const WriteGate& gate, OpenWrite write) {
  if (write.record.mutation_id.empty() || write.record.doc_versions.empty()) return;
  const std::lock_guard lock(mutex_);
  Writes& doubts = doubts_[gate.name()];
  doubts.insert_or_assign(write.record.mutation_id, std::move(write));
  if (doubts.size() <= options_.dedup_history) return;
  const auto first_document = [](const auto& doubt) {
    return doubt.second.record.doc_versions.front();
  };
  // Over the limit, the doubt with the lowest first document goes, which may be the one just
  // added. With a history of 2 and first documents at 4, 7 and 9 of one epoch, the one at 4 is
  // dropped.
  doubts.erase(std::ranges::min_element(doubts, {}, first_document));
}

// A doubt is settled first, so that the dedup table already has the outcome when it is asked. An
// id found there is enough unless marks are in use and the journal still has one for it; then the
// documents themselves must be found.
Result<std::optional<DedupRecord>> WriteDoubts::stored_write(const WriteGate& gate,
                                                             const NamespaceView& view,
                                                             const std::string& mutation_id) {
  if (const auto doubt = doubt_of(gate, mutation_id)) KORVEL_TRY_VOID(settle(gate, view, *doubt));
  KORVEL_TRY(known, dedup_.find(gate, mutation_id));
  if (!known || known->doc_versions.empty() || !has_marks(view.commit_mode)) return known;
  const auto mark = journal_.write_of(view.name, known->doc_versions.front());
  // After a seal, an id that is forgotten goes before its mark, and neither waits for the gate.
  if (!mark) return dedup_.find(gate, mutation_id);
  // In its own tenure this node's tail is proof enough, and the mark stays.
  if (view.in_tenure && is_in_tail(view, known->doc_versions.back())) return known;
  KORVEL_TRY(stored, confirm(gate, view, {.record = *known, .wall_ms = mark->wall_ms}));
  if (!stored) return std::nullopt;
  return known;
}

void WriteDoubts::settle(const WriteGate& gate, const NamespaceView& view) {
  // doubts_of() returns copies, because each settled doubt is erased from the map during the loop.
  // A failure is passed over and leaves its doubt in place.
  for (const OpenWrite& doubt : doubts_of(gate)) std::ignore = settle(gate, view, doubt);
}

Status WriteDoubts::settle(const WriteGate& gate, const NamespaceView& view,
                           const OpenWrite& write) {
  // Returns on an error, so the doubt is erased only when the answer is certain, be it yes or no.
  KORVEL_TRY_VOID(confirm(gate, view, write));
  const std::lock_guard lock(mutex_);
  if (const auto doubts = doubts_.find(gate.name()); doubts != doubts_.end())
    doubts->second.erase(write.record.mutation_id);
  return {};
}

Result<bool> WriteDoubts::confirm(const WriteGate& gate, const NamespaceView& view,
                                  const OpenWrite& write) {
  // Of a write's documents, the last is the last to be sealed and the last to expire.
  const DocVersionId& first = write.record.doc_versions.front();
  const DocVersionId& last = write.record.doc_versions.back();
  // Numbers below next_position are looked for in segments, the others in the tail. With
  // next_position 7, a write whose last document is 6 must be in a segment, and one that ends at 7
  // in the tail.
  const bool is_below_tail = last.log_position < view.next_position;
  bool stored = false;
  if (is_below_tail) {
    KORVEL_TRY_ASSIGN(stored, is_sealed(view, last, write));
  } else {
    stored = is_in_tail(view, last);
    // The log may have it, or get it yet, where its put has failed. Else only the journal does.
    const bool concerns_log = stored || concerns(gate, write.record.mutation_id);
    // Another writer may not have seen everything yet. An uncertain answer returns here, before
    // remove() could delete what may still turn up.
    if (view.written_elsewhere)
      KORVEL_TRY_VOID(check_writer_knows(view, concerns_log ? &last : nullptr));
  }
  if (!stored) {
    KORVEL_TRY_VOID(remove(gate, first));
    return false;
  }
  KORVEL_TRY(known, dedup_.find(gate, write.record.mutation_id));
  // The id is recorded before the mark goes. If recording fails, the mark is still there and the
  // write is looked for again.
  if (!known) KORVEL_TRY_VOID(dedup_.record(gate, write.record));
  // In the tail, the journal's may be the only copy.
  if (is_below_tail) KORVEL_TRY_VOID(journal_.remove_write(gate.name(), first));
  return true;
}

// A write is cut when it starts below the floor and reaches it. With documents 5 to 8 and a floor
// of 7, numbers 5 and 6 are already taken while 7 and 8 would come back alone. Unless a segment
// holds this write's own 6, its record goes and 7 and 8 are erased from `docs`.
Status WriteDoubts::drop_cut_writes(const WriteGate& gate, const NamespaceView& view,
                                    std::span<const TailDoc> log, std::vector<TailDoc>& docs) {
  const uint64_t floor = view.next_position;
  const auto identity = [](const TailDoc& doc) { return doc.identity; };
  std::vector<JournaledWrite> writes = journal_.writes_from(view.name, floor);
  std::erase_if(writes, [&](const JournaledWrite& write) {
    // What starts at the floor or above is whole, and what the log holds to its last document
    // needs no journal.
    return write.first.log_position >= floor ||
           std::ranges::binary_search(log, write.last, {}, identity);
  });
  if (writes.empty()) return {};
  KORVEL_TRY(known, dedup_.first_documents(view.name));
  // A doubt may be missing from the dedup table, yet its write has an id too.
  for (const OpenWrite& doubt : doubts_of(gate)) known.push_back(doubt.record.doc_versions.front());
  std::ranges::sort(known);
  for (const JournaledWrite& write : writes) {
    // A write without a known id is left alone: nobody can repeat it, so what is left of it may
    // come back.
    if (!std::ranges::binary_search(known, write.first)) continue;
    // One that this node has begun to seal itself goes on: older versions could leave such a one.
    const DocVersionId below{write.first.region_id, floor - 1};
    // A segment that can't be read counts as no proof. The write is then dropped, and its repeat
    // is taken as new and whole.
    if (is_sealed(view, below, {.wall_ms = write.wall_ms}).value_or(false)) continue;
    KORVEL_TRY_VOID(remove(gate, write.first));
    std::erase_if(docs, [&](const TailDoc& doc) {
      return write.first <= doc.identity && doc.identity <= write.last;
    });
  }
  return {};
}

// One commit: the journal's documents without the id would come back as new ones, and the id
// without them would vouch for nothing.
Status WriteDoubts::remove(const WriteGate& gate, const DocVersionId& first) {
  return journal_.remove_write(gate.name(), first,
                               [&](auto stage) { return dedup_.withdraw(gate, first, stage); });
}

// The first documents of all known ids are handed over as marks to be spared. Outside of
// has_marks() the list stays empty and nothing is spared.
Status WriteDoubts::prune_journal(const std::string& name, CommitMode mode, uint64_t next_position,
                                  uint64_t epoch_max) {
  std::vector<DocVersionId> marks;
  if (has_marks(mode)) {
    KORVEL_TRY_ASSIGN(marks, dedup_.first_documents(name));
  }
  return journal_.prune(name, {.seq_end = next_position, .epoch_max = epoch_max}, marks);
}

// A node that runs without its bucket for a while must keep the marks too, or pruning would lose
// them before the bucket is back.
bool WriteDoubts::has_marks(CommitMode mode) const {
  return (cas_ != nullptr || options_.lacks_its_bucket) && mode == CommitMode::Memory;
}

std::optional<OpenWrite> WriteDoubts::doubt_of(const WriteGate& gate,
                                               const std::string& mutation_id) const {
  const std::lock_guard lock(mutex_);
  const auto doubts = doubts_.find(gate.name());
  if (doubts == doubts_.end()) return std::nullopt;
  const auto doubt = doubts->second.find(mutation_id);
  return doubt == doubts->second.end() ? std::nullopt : std::optional(doubt->second);
}

std::vector<OpenWrite> WriteDoubts::doubts_of(const WriteGate& gate) const {
  std::vector<OpenWrite> writes;
  const std::lock_guard lock(mutex_);
  if (const auto doubts = doubts_.find(gate.name()); doubts != doubts_.end())
    for (const OpenWrite& write : std::views::values(doubts->second)) writes.push_back(write);
  return writes;
}

void WriteDoubts::forget(const WriteGate& gate) {
  const std::lock_guard lock(mutex_);
  doubts_.erase(gate.name());
}

// The region_id of a document is the epoch it was written under. The bound is inclusive: with
// epoch_max 3, doubts of epoch 3 go and those of epoch 4 stay.
void WriteDoubts::forget_through_epoch(const WriteGate& gate, uint64_t epoch_max) {
  const std::lock_guard lock(mutex_);
  if (const auto doubts = doubts_.find(gate.name()); doubts != doubts_.end()) {
    std::erase_if(doubts->second, [&](const auto& doubt) {
      return doubt.second.record.doc_versions.front().region_id <= epoch_max;
    });
  }
}

// For a document logged under epoch 3, a lease whose prior fence is 3 shows that this log was
// closed. If the prior fence is 4, a later tenure has begun and the answer is RootRaced. No lease
// at all is RootRaced as well.
Status WriteDoubts::check_writer_knows(const NamespaceView& view,
                                       const DocVersionId* logged) const {
  // Fences only move on, so this one was there already when the view was read.
  KORVEL_TRY(lease, cas_->leases().read(view.name));
  const bool has_claimed_root = lease && lease->epoch <= view.epoch;
  const bool has_closed_log =
      logged == nullptr || (lease && lease->prior_fence.epoch == logged->region_id);
  if (has_claimed_root && has_closed_log) return {};
  return std::unexpected(ServerError::RootRaced{view.name});
}

// Two passes: first the segments that can be read at once, then those that had to be fetched. A
// hit among the former saves the fetch. False is returned only after every candidate has been
// read.
Result<bool> WriteDoubts::is_sealed(const NamespaceView& view, const DocVersionId& version,
                                    const OpenWrite& write) const {
  const auto holds = [&](const SealedSegment& segment) -> storage::Result<bool> {
    KORVEL_TRY(reader, storage::SegmentReader::open(storage_, segment.record.segment));
    // Opening the reader is not enough; the segment must also be resident, or it counts as absent.
    if (residency_ != nullptr) KORVEL_TRY_VOID(residency_->check_resident(segment));
    return reader->docno_of_identity(version).has_value();
  };
  std::set<storage::SegmentRef> older;
  if (write.older)
    for (const SealedSegment& segment : *write.older) older.insert(segment.record.segment);
  const uint64_t cluster_key = cluster_key_at(write.wall_ms, options_.bucket_width_ms);

  std::vector<SealedSegment> absent;
  for (const SealedSegment& segment : view.sealed()) {
    const storage::SegmentRef& ref = segment.record.segment;
    // The cluster key follows from the time of the write, and a segment older than the write can't
    // hold it. Both tests keep the number of fetches small.
    if (ref.cluster_key != cluster_key || older.contains(ref)) continue;
    const storage::Result<bool> found = holds(segment);
    if (!found) absent.push_back(segment);
    if (found && *found) return true;
  }
  if (residency_ != nullptr && !absent.empty()) residency_->hydrate_for_use({view.name, absent});
  for (const SealedSegment& segment : absent) {
    const storage::Result<bool> found = holds(segment);
    // Still unreadable after the fetch, so neither yes nor no would be true.
    if (!found) return std::unexpected(ServerError::RootRaced{view.name});
    if (*found) return true;
  }
  return false;
}

}  // namespace korvel::server
