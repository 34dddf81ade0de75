// Tells whether a write is stored, so that a client may repeat it with its mutation id: all of its
// documents are there or none. That is open for a write that failed on its way to the bucket, and
// in memory mode for one that another node may not have seen when it became the writer. The
// journal's record of such a write is the mark that its fate is open. It stays until this node has
// sealed the write itself, has looked for it because its id came again, or has forgotten the id.
//
// Threads: any, with the namespace's write gate. Its lock is held for a moment.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "server/common/engine_options.h"
#include "server/state/dedup_table.h"
#include "server/view/namespace_view.h"
#include "server/view/tail_journal.h"

namespace korvel::server {

class CasState;
class Residency;

// A write whose fate is open, and what is known of where its documents can be.
struct OpenWrite {
  storage::DedupRecord record{};
  uint64_t wall_ms = 0;  // when it was made
  // The segments that were there before it; nullptr if they aren't known.
  std::shared_ptr<const std::vector<SealedSegment>> older{};
};

class WriteDoubts {
 public:
  // `cas` and `residency` are nullptr without a bucket; then no fate is ever open.
  WriteDoubts(const EngineOptions& options, storage::StorageDb& storage, CasState* cas,
              Residency* residency, TailJournal& journal, DedupTable& dedup)
      : options_(options),
        storage_(storage),
        cas_(cas),
        residency_(residency),
        journal_(journal),
        dedup_(dedup) {}

  // A write that has failed and may be stored. In memory only: after a crash a stored record would
  // vouch for documents that were never written. A namespace keeps as many as mutation ids.
  void note(const WriteGate& gate, OpenWrite write);
  bool concerns(const WriteGate& gate, const std::string& mutation_id) const {
    return doubt_of(gate, mutation_id).has_value();
  }

  // What the write of this id was answered; none if it is not stored. RootRaced while nothing is
  // certain. `view` shows what the bucket has, and what may still arrive there under the write's
  // epoch doesn't count.
  Result<std::optional<storage::DedupRecord>> stored_write(const WriteGate& gate,
                                                           const NamespaceView& view,
                                                           const std::string& mutation_id);
  // Looks for all that have failed. A doubt that stays is settled when its write is repeated.
  void settle(const WriteGate& gate, const NamespaceView& view);
  // For the start of a tenure, on a view without its tail. Another node may have sealed documents
  // of its own under the first numbers of a write that only this journal has; the rest of it must
  // not come back then if it has an id. `docs` are the journal's, `log` those of the bucket's log,
  // in order of identity.
  Status drop_cut_writes(const WriteGate& gate, const NamespaceView& view,
                         std::span<const TailDoc> log, std::vector<TailDoc>& docs);

  // Prunes the journal of what was written under an epoch up to `epoch_max` and lies below
  // `next_position`, but for the marks of open fates. Needs no gate.
  Status prune_journal(const std::string& name, CommitMode mode, uint64_t next_position,
                       uint64_t epoch_max);

  void forget(const WriteGate& gate);
  void forget_through_epoch(const WriteGate& gate, uint64_t epoch_max);

 private:
  using Writes = std::map<std::string, OpenWrite, std::less<>>;  // by mutation id

  // Whether the journal's records mark open fates. In s3 mode the log has every write that was
  // answered.
  bool has_marks(CommitMode mode) const;
  std::optional<OpenWrite> doubt_of(const WriteGate& gate, const std::string& mutation_id) const;
  std::vector<OpenWrite> doubts_of(const WriteGate& gate) const;
  Status settle(const WriteGate& gate, const NamespaceView& view, const OpenWrite& write);
  // Returns whether the view has the write's documents. If so its mutation id is known from now on,
  // else nothing of it is left here.
  Result<bool> confirm(const WriteGate& gate, const NamespaceView& view, const OpenWrite& write);
  Status remove(const WriteGate& gate, const index::DocVersionId& first);
  // RootRaced while what this node has under way may reach the bucket without the writer's
  // knowledge: a seal until the writer has made the root its own, and a document of the log unless
  // the writer has closed that of its epoch. After the writer's next tenure began, no fence shuts
  // out what came too late for it to see, and only its next seal tells.
  Status check_writer_knows(const NamespaceView& view, const index::DocVersionId* logged) const;
  // Fetches the segments that it needs, although the gate is held: whatever came before the answer
  // could seal or drop the proof.
  Result<bool> is_sealed(const NamespaceView& view, const index::DocVersionId& version,
                         const OpenWrite& write) const;

  const EngineOptions& options_;
  storage::StorageDb& storage_;
  CasState* const cas_;
  Residency* const residency_;
  TailJournal& journal_;
  DedupTable& dedup_;

  mutable std::mutex mutex_;
  std::map<std::string, Writes, std::less<>> doubts_;  // by namespace
};

}  // namespace korvel::server
