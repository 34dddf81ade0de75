// Where views come from: from the database when the node opens and, with a bucket, from that
// whenever the node's own picture may be behind: for a name that it has not seen, after another
// node has published, and at the start of every tenure as the writer. All of these are one
// function, reconcile(), which never builds on the tail of the last view.
//
// Threads: any. cas_state.h has the rules that this class keeps for all who change a namespace.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "server/common/engine_options.h"
#include "server/state/dedup_table.h"
#include "server/state/discovery_cache.h"
#include "server/state/publisher.h"
#include "server/state/view_table.h"
#include "server/state/write_doubts.h"
#include "server/view/tail_journal.h"

namespace korvel::storage {
struct RegionManifest;
}

namespace korvel::server {

struct BucketNamespace;
class PartMounts;
class Residency;

class Reconciler {
 public:
  // `cas` and `residency` are nullptr without a bucket, `mounts` without a shared tier.
  Reconciler(const EngineOptions& options, const base::Clock& clock, storage::StorageDb& storage,
             CasState* cas, Residency* residency, PartMounts* mounts, TailJournal& journal,
             ViewTable& views, Publisher& publisher, DedupTable& dedup);

  // Installs a view of every namespace that the database or the bucket holds. Called once, first.
  Status open_views(const storage::RegionManifest& manifest);

  // The current view. A namespace that this node has no view of is looked for in the bucket, and
  // its segments are fetched. The caller holds no gate.
  Result<SharedView> view(std::string_view name);

  // The view that a change must build on, taken before anything is judged or stored. With a bucket
  // this node is the writer then, and the view was reconciled in that tenure, whose epoch it has.
  Result<SharedView> writable_view(const WriteGate& gate);

  // For a new namespace: takes the name's lease, with an epoch of at least `epoch_floor`, and
  // clears away what a deleted one has left here. Returns the epoch; none if the name is taken.
  Result<std::optional<uint64_t>> claim_name(const WriteGate& gate, CommitMode mode,
                                             uint64_t epoch_floor);

  // Builds and installs the view from the bucket and the journal; as the writer if an epoch is
  // given. nullptr: there is no such namespace, and nothing is left of it here. Needs a bucket.
  Result<SharedView> reconcile(const WriteGate& gate, std::optional<uint64_t> writer_epoch);

  // Whether the journal has documents that the view leaves out because another node is the writer.
  // They count again once this node is.
  bool hides_documents(const NamespaceView& view) const;

  // Settled by each reconcile() that can.
  WriteDoubts& doubts() { return doubts_; }

  // Removes the view, the mutation ids and the journal. After a crash all of them are gone or none.
  Status remove_local(const WriteGate& gate);

  // The dimension that new vectors must have. Unlike the view, it fetches a segment to find out.
  Result<std::optional<uint32_t>> established_vector_dim(const NamespaceView& view);

 private:
  Status open_checkpointed_views(const storage::RegionManifest& manifest);
  Status restore_local_tail(const WriteGate& gate);
  Status reconcile_at_open();

  Result<SharedView> find_or_discover(const WriteGate& gate);
  // All of reconcile() but checkpoint, pruning and installation.
  Result<std::optional<NamespaceView>> rebuild(const WriteGate& gate,
                                               std::optional<uint64_t> writer_epoch);
  Result<std::vector<TailDoc>> surviving_journal(const WriteGate& gate,
                                                 const BucketNamespace& found);
  std::optional<uint32_t> resident_vector_dim(const NamespaceView& view) const;
  Status prune_journal(const NamespaceView& view);
  Status finish_recorded_deletion(const std::string& name);

  storage::StorageDb& storage_;
  CasState* const cas_;
  Residency* const residency_;
  PartMounts* const mounts_;
  TailJournal& journal_;
  ViewTable& views_;
  Publisher& publisher_;
  DedupTable& dedup_;
  WriteDoubts doubts_;
  DiscoveryCache discovery_;
};

}  // namespace korvel::server
