/*
 * Makes the view of a namespace from what is checkpointed in the database, what the journal holds
 * and, with a bucket, the root and log found there. At opening, recorded deletions are finished
 * first, then checkpointed views are installed, and after that they are reconciled with the bucket
 * or, without one, given their tails from the journal. Later, view(), writable_view() and
 * claim_name() lead to reconcile() when the local view does not suffice. It has rebuild() put
 * together a new view, then checkpoints and installs it. A view is replaced whole, under the write
 * gate of its name.
 */
#include "server/state/reconciler.h"

#include <algorithm>
#include <iterator>
#include <ranges>
#include <set>
#include <utility>

#include "base/result.h"
#include "server/bucket/cas_state.h"
#include "server/residency/residency.h"
#include "server/state/part_sweep.h"
#include "server/state/view_parts.h"
#include "storage/database/namespace_records.h"
#include "storage/database/region_manifest.h"

namespace korvel::server {
namespace {

namespace meta = storage::meta;

// A namespace that has never published, as one from before the node had a bucket.
NamespaceView unpublished_view(const std::string& name, const NamespaceView* local,
                               const BucketNamespace& found) {
  // What the local view knows of its sealed segments is kept, while tail, dimension, root and
  // stats are cleared, so that rebuild() fills in the tail and the dimension afresh. The mode in
  // the lease goes before the local one.
  NamespaceView view = local != nullptr ? *local : NamespaceView{.name = name};
  view.tail = {};
  view.vector_dim.reset();
  view.root.reset();
  view.stats.reset();
  view.commit_mode = found.lease_commit_mode.value_or(view.commit_mode);
  return view;
}

}  // namespace

Reconciler::Reconciler(const EngineOptions& options, const base::Clock& clock,
                       storage::StorageDb& storage, CasState* cas, Residency* residency,
                       PartMounts* mounts, TailJournal& journal, ViewTable& views,
                       Publisher& publisher, DedupTable& dedup)
    : storage_(storage),
      cas_(cas),
      residency_(residency),
      mounts_(mounts),
      journal_(journal),
      views_(views),
      publisher_(publisher),
      dedup_(dedup),
      doubts_(options, storage, cas, residency, journal, dedup),
      discovery_(clock, options.heartbeat_interval) {}

// Recorded deletions come first because open_checkpointed_views() makes a view for any name in the
// journal, which would bring a half-deleted namespace back.
Status Reconciler::open_views(const storage::RegionManifest& manifest) {
  KORVEL_TRY(half_deleted, meta::recorded_deletions(storage_));
  for (const std::string& name : half_deleted) KORVEL_TRY_VOID(finish_recorded_deletion(name));
  KORVEL_TRY_VOID(open_checkpointed_views(manifest));
  if (cas_ != nullptr) KORVEL_TRY_VOID(reconcile_at_open());
  KORVEL_TRY(views, views_.list());
  for (const SharedView& view : views) {
    KORVEL_TRY(gate, views_.write_gate(view->name));
    // With a bucket, rebuild() has already joined the journal to the tail.
    if (cas_ == nullptr) KORVEL_TRY_VOID(restore_local_tail(gate));
    // Its ids tell what the journal must keep.
    KORVEL_TRY_VOID(dedup_.load(gate));
    KORVEL_TRY_VOID(prune_journal(*view));
  }
  return {};
}

Status Reconciler::open_checkpointed_views(const storage::RegionManifest& manifest) {
  const auto open = [&](const storage::ManifestNamespace& entry) -> Status {
    KORVEL_TRY(gate, views_.write_gate(entry.name));
    KORVEL_TRY(opened, views_.find(entry.name));
    // A name can be in both the manifest and the journal. The manifest goes first, so its fuller
    // entry wins and the bare one made from the journal is skipped.
    if (opened) return {};
    KORVEL_TRY(view, checkpointed_view(storage_, entry));
    KORVEL_TRY_VOID(views_.install_view(gate, std::move(view)));
    return {};
  };
  for (const storage::ManifestNamespace& entry : manifest.namespaces) KORVEL_TRY_VOID(open(entry));
  // What the journal holds was acknowledged, even under a name that the manifest lacks.
  KORVEL_TRY(journaled, journal_.namespaces());
  for (const std::string& name : journaled) KORVEL_TRY_VOID(open({.name = name}));
  return {};
}

// The view must exist, as it does for the names that open_views() has just listed. The change is
// made to a copy, since others may share the installed view.
Status Reconciler::restore_local_tail(const WriteGate& gate) {
  KORVEL_TRY(opened, views_.find(gate.name()));
  NamespaceView view = *opened;
  view.vector_dim = resident_vector_dim(view);
  KORVEL_TRY(docs, journal_.read(view.name));
  restore_tail(view, std::move(docs));
  KORVEL_TRY_VOID(views_.install_view(gate, std::move(view)));
  return {};
}

// Takes the union of both sides: with a and b in the bucket and b and c here, a, b and c are each
// rebuilt once. No epoch is passed, so opening makes this node the writer of nothing. The views
// are checkpointed together at the end instead of one by one.
Status Reconciler::reconcile_at_open() {
  KORVEL_TRY(listed, cas_->list_namespaces());
  std::set<std::string> names(listed.begin(), listed.end());
  KORVEL_TRY(local, views_.list());
  for (const SharedView& view : local) names.insert(view->name);
  // Side by side, for each takes about ten requests, one after the other.
  const std::vector<std::string> ordered(names.begin(), names.end());
  KORVEL_TRY_VOID(cas_->bucket().in_parallel(ordered.size(), [&](size_t i) -> Status {
    KORVEL_TRY(gate, views_.write_gate(ordered[i]));
    KORVEL_TRY(view, rebuild(gate, std::nullopt));
    if (view) KORVEL_TRY_VOID(views_.install_view(gate, std::move(*view)));
    return {};
  }));
  return publisher_.checkpoint_views();
}

Result<SharedView> Reconciler::view(std::string_view name) {
  KORVEL_TRY(view, views_.find(name));
  if (view) return view;
  if (cas_ == nullptr) return namespace_not_found(name);
  {
    // The gate is held just for the search and is given up before any segment is fetched.
    KORVEL_TRY(gate, views_.write_gate(name));
    KORVEL_TRY_ASSIGN(view, find_or_discover(gate));
  }
  residency_->hydrate_placed({view->name, view->sealed()});
  return view;
}

Result<SharedView> Reconciler::find_or_discover(const WriteGate& gate) {
  const std::string& name = gate.name();
  KORVEL_TRY(view, views_.find(name));
  // Looks again under the gate, since another thread may have installed the view after the
  // caller's own look.
  if (view) return view;
  if (cas_ == nullptr || name.size() > NAMESPACE_NAME_BYTES_MAX || discovery_.known_absent(name))
    return namespace_not_found(name);
  KORVEL_TRY(root_token, cas_->root_token(name));
  if (root_token) {
    // This can still yield nullptr, if the namespace is deleted after its root was seen. It is
    // then noted as absent like one without a root.
    KORVEL_TRY_ASSIGN(view, reconcile(gate, std::nullopt));
  }
  if (view) return view;
  discovery_.note_absent(name);
  return namespace_not_found(name);
}

Result<SharedView> Reconciler::writable_view(const WriteGate& gate) {
  KORVEL_TRY(view, find_or_discover(gate));
  if (cas_ == nullptr) return view;
  KORVEL_TRY(epoch, cas_->ensure_writer(view->name, view->commit_mode, view->epoch));
  // Being the writer is not enough: the view must come from this very tenure. If the view has
  // epoch 3 and the lease now gives 4, another node may have written in between, so the view is
  // rebuilt under 4.
  if (view->in_tenure && view->epoch == epoch) return view;
  KORVEL_TRY_ASSIGN(view, reconcile(gate, epoch));
  if (view) return view;
  (void)cas_->release_writer(gate.name());  // if that fails, the lease expires
  return namespace_not_found(gate.name());
}

Result<std::optional<uint64_t>> Reconciler::claim_name(const WriteGate& gate, CommitMode mode,
                                                       uint64_t epoch_floor) {
  const std::string& name = gate.name();
  KORVEL_TRY(local, views_.find(name));
  if (cas_ == nullptr) {
    if (local) return std::nullopt;
    // Without a bucket too, the journal of a deleted namespace must be gone before its name is
    // used again.
    KORVEL_TRY_VOID(finish_recorded_deletion(name));
    return epoch_floor;
  }

  // A local view proves nothing: another node may have deleted the namespace.
  KORVEL_TRY(root_token, cas_->root_token(name));
  if (root_token) return std::nullopt;
  // The epoch must exceed neither side's past by accident of choice: with a floor of 3 and a local
  // view at 5, at least 5 is asked for.
  const Result<uint64_t> epoch =
      local ? cas_->ensure_writer(name, local->commit_mode, std::max(epoch_floor, local->epoch))
            : cas_->ensure_writer(name, mode, epoch_floor);
  if (!epoch) {
    // The lease may be refused because another node has just created the namespace, which then
    // counts as a taken name. If this second look fails as well, the error of the lease is the one
    // returned.
    if (cas_->root_token(name).value_or(std::nullopt)) return std::nullopt;
    return std::unexpected(epoch.error());
  }
  // A name without a root can still be in use, by a local namespace that was never published or by
  // documents in the log. Reconciling finds these, and clears what a deleted namespace has left.
  KORVEL_TRY(existing, reconcile(gate, *epoch));
  if (existing) return std::nullopt;
  return *epoch;
}

Result<SharedView> Reconciler::reconcile(const WriteGate& gate,
                                         std::optional<uint64_t> writer_epoch) {
  KORVEL_TRY(before, views_.find(gate.name()));
  KORVEL_TRY(rebuilt, rebuild(gate, writer_epoch));
  if (!rebuilt) return nullptr;
  // Before a query finds the view: the first bundle that it fetched would rule a mount out.
  if (!before) attach_parts(mounts_, *rebuilt);
  // Otherwise this node's own last epoch is still open, and a put that failed may land yet.
  const bool is_new_epoch = rebuilt->in_tenure || rebuilt->written_elsewhere;
  if (is_new_epoch) doubts_.settle(gate, *rebuilt);
  KORVEL_TRY_VOID(publisher_.checkpoint_and_install(gate, std::move(*rebuilt)));
  // The rebuilt view was moved away, so the installed one is fetched for the steps below.
  KORVEL_TRY(view, views_.find(gate.name()));
  KORVEL_TRY_VOID(prune_journal(*view));
  // Merges leave a time bucket alone that another node is still sealing into.
  if (before) {
    // Only segments that the earlier view lacked are reported. Without an earlier view there is
    // nothing to compare with.
    KORVEL_TRY_VOID(views_.note_bucket_seals(
        view->name, cluster_keys_of_new_segments(before->sealed(), view->sealed())));
  }
  return view;
}

// Joins root, journal and log into a view but does not install it. None means that the namespace
// is deleted or was never there. An epoch makes it the view of a writer, with stricter rules for
// cut writes, vectors and epochs.
Result<std::optional<NamespaceView>> Reconciler::rebuild(const WriteGate& gate,
                                                         std::optional<uint64_t> writer_epoch) {
  const std::string& name = gate.name();
  KORVEL_TRY_VOID(finish_recorded_deletion(name));
  KORVEL_TRY(local, views_.find(name));
  KORVEL_TRY(found, cas_->read_namespace(name, writer_epoch));
  if (found.deleted()) {
    if (local) KORVEL_TRY_VOID(remove_local(gate));
    return std::nullopt;
  }
  if (!found.root && !local && found.wal_docs.empty()) return std::nullopt;

  KORVEL_TRY(docs, surviving_journal(gate, found));
  // Only the copy read for this view is emptied below. The journal itself is not touched here, so
  // the documents can return when this node is the writer again.
  const bool is_former_writer = !writer_epoch && found.written_elsewhere;
  // The takeover may have lost what the log doesn't have.
  if (is_former_writer) docs.clear();
  KORVEL_TRY(view, found.root ? published_view(storage_, name, std::move(*found.root),
                                               found.tombstone.has_value())
                              : unpublished_view(name, local.get(), found));
  // Must run before the next line, while the documents of the journal and those of the log can
  // still be told apart.
  if (writer_epoch) KORVEL_TRY_VOID(doubts_.drop_cut_writes(gate, view, found.wal_docs, docs));
  std::ranges::move(found.wal_docs, std::back_inserter(docs));
  // A writer must not take the word of a tail's vector against that of an absent segment.
  const auto has_vector = [](const TailDoc& doc) { return !doc.vector.empty(); };
  // Only a writer whose tail has vectors may fetch a segment to learn the dimension. If that
  // fails, the dimension stays unknown and the rebuild goes on.
  view.vector_dim = writer_epoch && std::ranges::any_of(docs, has_vector)
                        ? established_vector_dim(view).value_or(std::nullopt)
                        : resident_vector_dim(view);
  restore_tail(view, std::move(docs));
  view.in_tenure = writer_epoch.has_value();
  view.written_elsewhere = is_former_writer;
  if (writer_epoch) {
    // The tenure's documents must come after all that it has found.
    if (view.epoch > *writer_epoch) {
      cas_->end_tenure(name, *writer_epoch);
      return std::unexpected(ServerError::RootRaced{name});
    }
    view.epoch = *writer_epoch;
  }
  return view;
}

// What was written up to a tombstone's epoch belongs to the namespace that was deleted.
Result<std::vector<TailDoc>> Reconciler::surviving_journal(const WriteGate& gate,
                                                           const BucketNamespace& found) {
  KORVEL_TRY(docs, journal_.read(gate.name()));
  if (!found.tombstone) return docs;
  const uint64_t deleted_epoch = found.tombstone->incarnation;
  KORVEL_TRY_VOID(dedup_.remove_through_epoch(gate, deleted_epoch));
  doubts_.forget_through_epoch(gate, deleted_epoch);
  KORVEL_TRY_VOID(journal_.prune(gate.name(), {.epoch_max = deleted_epoch}));
  // The copy was read before the journal was pruned, so it needs the same cut. With a tombstone at
  // epoch 4, documents of epochs 3 and 4 go and those of 5 stay.
  std::erase_if(docs, [&](const TailDoc& doc) { return epoch_of(doc) <= deleted_epoch; });
  return docs;
}

// Goes from the last segment back to the first and skips those whose dimension cannot be read
// here. So none may mean that no segment has vectors or just that none of those is at hand.
std::optional<uint32_t> Reconciler::resident_vector_dim(const NamespaceView& view) const {
  for (const SealedSegment& segment : std::views::reverse(view.sealed())) {
    if (!segment.record.vector) continue;
    if (const auto dimension = vector_dimension_of(storage_, segment)) return *dimension;
  }
  return std::nullopt;
}

// Tries the cheap answers first: the view, then any segment at hand, then a fetch of the newest
// one with vectors. None means that no dimension is set yet, while a segment that stays unreadable
// is an error, lest a wrong dimension be let in.
Result<std::optional<uint32_t>> Reconciler::established_vector_dim(const NamespaceView& view) {
  if (view.vector_dim) return view.vector_dim;
  const SealedSegment* segment = newest_with_vectors(view);
  if (segment == nullptr) return std::nullopt;
  if (const auto dimension = resident_vector_dim(view)) return dimension;
  if (residency_ != nullptr) residency_->hydrate_for_use({view.name, {segment, 1}});
  const Result<uint32_t> dimension = vector_dimension_of(storage_, *segment);
  if (dimension) return *dimension;
  return std::unexpected(ServerError::NamespaceUnserveable{
      view.name, 1, debug_text(segment->record.segment), dimension.error().message()});
}

Status Reconciler::prune_journal(const NamespaceView& view) {
  return doubts_.prune_journal(view.name, view.commit_mode, view.next_position, TailJournal::ANY);
}

// A write counts as shown if its last document is in the tail. With no writes from next_position
// on, nothing is hidden and the answer is false.
bool Reconciler::hides_documents(const NamespaceView& view) const {
  return view.written_elsewhere &&
         !std::ranges::all_of(
             journal_.writes_from(view.name, view.next_position),
             [&](const JournaledWrite& write) { return is_in_tail(view, write.last); });
}

// The journal goes last, and only under a deletion record. If the node stops before that,
// open_views() finds the record and finishes.
Status Reconciler::remove_local(const WriteGate& gate) {
  KORVEL_TRY_VOID(publisher_.drop(gate));
  KORVEL_TRY_VOID(dedup_.forget(gate));
  doubts_.forget(gate);
  return finish_recorded_deletion(gate.name());
}

Status Reconciler::finish_recorded_deletion(const std::string& name) {
  KORVEL_TRY(recorded, meta::is_deletion_recorded(storage_, name));
  if (!recorded) return {};
  // The journal is cleared before the record is removed. The other way round, a crash in between
  // would leave documents that the next opening takes for a live namespace.
  KORVEL_TRY_VOID(journal_.clear(name));
  KORVEL_TRY_VOID(meta::remove_deletion_record(storage_, name));
  // Seen late by another thread, the record would cost the name's next namespace its journal.
  storage_.await_visible_commits();
  return {};
}

}  // namespace korvel::server
