#include "server/state/write_doubts.h"

#include <optional>
#include <utility>
#include <vector>

#include "base/result.h"
#include "server/bucket/cas_state.h"
#include "server/residency/residency.h"
#include "server/state/view_parts.h"
#include "storage/read/segment_reader.h"

namespace korvel::server {

using index::DocVersionId;
using storage::DedupRecord;

void WriteDoubts::note(const WriteGate& gate, DedupRecord write) {
  if (write.mutation_id.empty() || write.doc_versions.empty()) return;
  const std::lock_guard lock(mutex_);
  doubts_.insert_or_assign(gate.name(), std::move(write));
}

bool WriteDoubts::concerns(const WriteGate& gate, const std::string& mutation_id) const {
  const std::lock_guard lock(mutex_);
  const auto doubt = doubts_.find(gate.name());
  return doubt != doubts_.end() && doubt->second.mutation_id == mutation_id;
}

Status WriteDoubts::settle(const WriteGate& gate, const NamespaceView& view) {
  std::optional<DedupRecord> write;
  {
    const std::lock_guard lock(mutex_);
    if (const auto doubt = doubts_.find(gate.name()); doubt != doubts_.end()) write = doubt->second;
  }
  if (!write) return {};
  KORVEL_TRY_VOID(confirm(gate, view, *write));
  forget(gate);
  return {};
}

Result<bool> WriteDoubts::confirm(const WriteGate& gate, const NamespaceView& view,
                                  const DedupRecord& write) {
  // Of a write's documents, the last is the last to be sealed and the last to expire.
  const DocVersionId& last = write.doc_versions.back();
  bool stored = is_in_tail(view, last);
  if (last.log_position < view.next_position) {
    KORVEL_TRY_ASSIGN(stored, is_sealed(view, last));
  } else if (view.written_elsewhere) {
    KORVEL_TRY_VOID(check_log_is_the_writers(view.name, last.region_id));
  }
  if (stored) {
    KORVEL_TRY(known, dedup_.find(gate, write.mutation_id));
    if (!known) KORVEL_TRY_VOID(dedup_.record(gate, write));
  } else {
    KORVEL_TRY_VOID(dedup_.withdraw(gate, write.mutation_id));
    KORVEL_TRY_VOID(journal_.remove_write(gate.name(), write.doc_versions.front()));
    KORVEL_TRY_VOID(cas_->remove_late_wal(gate.name(), last.region_id));
  }
  return stored;
}

void WriteDoubts::forget(const WriteGate& gate) {
  const std::lock_guard lock(mutex_);
  doubts_.erase(gate.name());
}

Status WriteDoubts::check_log_is_the_writers(const std::string& name, uint64_t epoch) const {
  // Fences only move on, so this one was there already when the view was read.
  KORVEL_TRY(lease, cas_->leases().read(name));
  if (lease && lease->prior_fence.epoch == epoch) return {};
  return std::unexpected(ServerError::RootRaced{name});
}

Result<bool> WriteDoubts::is_sealed(const NamespaceView& view, const DocVersionId& version) const {
  const auto holds = [&](const SealedSegment& segment) -> storage::Result<bool> {
    KORVEL_TRY(reader, storage::SegmentReader::open(storage_, segment.record.segment));
    if (residency_ != nullptr) KORVEL_TRY_VOID(residency_->check_resident(segment));
    return reader->docno_of_identity(version).has_value();
  };
  std::vector<SealedSegment> absent;
  for (const SealedSegment& segment : view.sealed()) {
    const storage::Result<bool> found = holds(segment);
    if (!found) absent.push_back(segment);
    if (found && *found) return true;
  }
  if (residency_ != nullptr && !absent.empty()) residency_->hydrate_for_use({view.name, absent});
  for (const SealedSegment& segment : absent) {
    const storage::Result<bool> found = holds(segment);
    if (!found) return std::unexpected(ServerError::RootRaced{view.name});
    if (*found) return true;
  }
  return false;
}

}  // namespace korvel::server
