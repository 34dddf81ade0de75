// Finds out whether a write is stored that this node can't answer for, so that a client may repeat
// it with its mutation id: a write that failed on its way to the bucket, or one that was answered
// before another node took over. All documents of a write are stored or none.
//
// Threads: any, with the namespace's write gate. Its lock is held for a moment.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "server/state/dedup_table.h"
#include "server/view/namespace_view.h"
#include "server/view/tail_journal.h"

namespace korvel::server {

class CasState;
class Residency;

class WriteDoubts {
 public:
  // `cas` and `residency` are nullptr without a bucket; then nobody has a doubt.
  WriteDoubts(storage::StorageDb& storage, CasState* cas, Residency* residency,
              TailJournal& journal, DedupTable& dedup)
      : storage_(storage), cas_(cas), residency_(residency), journal_(journal), dedup_(dedup) {}

  // A write that has failed and may be stored. It takes the place of the namespace's last one, for
  // the failure ended the tenure, and the next begins by settling the doubt. In memory only: after
  // a crash a stored record would vouch for documents that were never written.
  void note(const WriteGate& gate, storage::DedupRecord write);
  bool concerns(const WriteGate& gate, const std::string& mutation_id) const;

  // `view` shows what the bucket has, and what may still arrive there under the write's epoch
  // doesn't count. The doubt stays if that fails, with RootRaced while nothing is certain.
  Status settle(const WriteGate& gate, const NamespaceView& view);
  // Returns whether the view has the write's documents. If so its mutation id is known from now on,
  // else nothing of it is left, neither here nor in the log.
  Result<bool> confirm(const WriteGate& gate, const NamespaceView& view,
                       const storage::DedupRecord& write);

  void forget(const WriteGate& gate);

 private:
  // RootRaced unless another writer has found of `epoch` just what the log shows of it here. After
  // that writer's next tenure began, no fence shuts out what came too late for it to see, and only
  // its next seal tells.
  Status check_log_is_the_writers(const std::string& name, uint64_t epoch) const;
  // Fetches the segments that it needs, although the gate is held: whatever came before the answer
  // could seal or drop the proof.
  Result<bool> is_sealed(const NamespaceView& view, const index::DocVersionId& version) const;

  storage::StorageDb& storage_;
  CasState* const cas_;
  Residency* const residency_;
  TailJournal& journal_;
  DedupTable& dedup_;

  mutable std::mutex mutex_;
  std::map<std::string, storage::DedupRecord, std::less<>> doubts_;  // by namespace
};

}  // namespace korvel::server
