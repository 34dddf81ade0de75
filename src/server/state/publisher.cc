/*
 * Carries a change of a namespace through its stages and combines the checkpoints of concurrent
 * callers. Each caller queues a pointer to its change and waits for the manifest gate; the one
 * that gets it writes a single manifest for all queued changes and leaves an outcome in each. The
 * manifest is built from the installed views with the changes laid over them, so a change must be
 * applied to the views before the next manifest is built. Entries of namespaces that did not
 * change are taken from listed_.
 */
#include "server/state/publisher.h"

#include <map>
#include <string_view>
#include <utility>

#include "base/result.h"
#include "server/bucket/cas_state.h"
#include "server/residency/part_publication.h"
#include "server/view/units.h"
#include "storage/database/metadata_batch.h"
#include "storage/database/namespace_records.h"

namespace korvel::server {
namespace {

namespace meta = storage::meta;

// The result points into the view's schema and must not outlive it.
std::optional<std::string_view> descriptor_of(const NamespaceView& view) {
  if (!view.schema) return std::nullopt;
  return view.schema->descriptor;
}

storage::Status store_schema(storage::StorageDb& db, const NamespaceView& view) {
  const std::optional<std::string_view> descriptor = descriptor_of(view);
  KORVEL_TRY(stored, meta::load_schema(db, view.name));
  // Also true when neither side has a schema. If only the store has one, it belongs to an earlier
  // namespace of this name and is deleted below.
  if (stored == descriptor) return {};
  return descriptor ? meta::store_schema(db, view.name, *descriptor)
                    : meta::delete_schema(db, view.name);
}

// The default has no record, but an earlier namespace of this name may have left one.
storage::Status store_analyzer_version(storage::StorageDb& db, const NamespaceView& view) {
  KORVEL_TRY(stored, meta::load_analyzer_version(db, view.name));
  // With no record and the default version there is nothing to do. A stored 3 against a view with
  // the default is deleted, and a view with 3 but no record has its version stored.
  if (stored.value_or(index::ANALYZER_VERSION_DEFAULT) == view.analyzer_version) return {};
  return view.analyzer_version == index::ANALYZER_VERSION_DEFAULT
             ? meta::delete_analyzer_version(db, view.name)
             : meta::store_analyzer_version(db, view.name, view.analyzer_version);
}

// What a view has beside its entry in the manifest.
storage::Status store_settings(storage::StorageDb& db, const NamespaceView& view,
                               storage::MetaBatch& batch) {
  batch.ttl_ms[view.name] = view.ttl_ms;
  KORVEL_TRY_VOID(store_analyzer_version(db, view));
  return store_schema(db, view);
}

Result<StatsSums> sums_of_tail(const NamespaceView& view) {
  StatsSums sums;
  KORVEL_TRY(tail, Units::tail_segment_cell(view));
  if (tail) add_to_sums(sums, tail->stats());
  return sums;
}

}  // namespace

void add_to_sums(StatsSums& sums, const index::IndexSegmentStats& stats) {
  sums.doc_count += stats.doc_count;
  sums.total_len += stats.total_len;
  sums.passage_count += stats.sections.count;
  sums.passage_total += stats.sections.length_sum;
}

Status Publisher::publish(const WriteGate& gate, NamespaceView next,
                          const std::optional<StatsSums>& sums) {
  // Has to come before the root, which lists the buckets that this puts into `next`.
  if (shared_tier_) KORVEL_TRY_VOID(publish_parts(next));
  if (cas_ != nullptr) {
    // The old root goes in as the one to be replaced, and the new one takes its place in the view
    // that is about to be installed.
    KORVEL_TRY_ASSIGN(next.root, publish_root(next, sums));
  }
  return commit({.gate = gate, .view = std::move(next), .published = cas_ != nullptr});
}

Status Publisher::checkpoint_and_install(const WriteGate& gate, NamespaceView view) {
  return commit({.gate = gate, .view = std::move(view)});
}

Status Publisher::drop(const WriteGate& gate) {
  return commit({.gate = gate, .view = std::nullopt});
}

Status Publisher::checkpoint_views() {
  // Taken here because this path bypasses commit(), which otherwise holds the gate for
  // commit_checkpoint().
  KORVEL_TRY(manifest_gate, manifest_gate_.lock());
  KORVEL_TRY(installed, views_.list());
  return commit_checkpoint({}, installed);
}

Status Publisher::publish_parts(NamespaceView& next) {
  KORVEL_TRY(current, views_.find(next.name));
  if (!current) return {};  // it is being created
  KORVEL_TRY(lists, publish_part_buckets(storage_, next.name, current->sealed(), next.sealed(),
                                         current->buckets()));
  next.set_buckets(std::move(lists));
  return {};
}

Result<RootVersion> Publisher::publish_root(const NamespaceView& next,
                                            const std::optional<StatsSums>& sums) {
  // Given sums are used as they are. Otherwise the tail is counted, and a view without a tail
  // gives zeros.
  KORVEL_TRY(pinned, sums ? Result<StatsSums>(*sums) : sums_of_tail(next));
  return cas_->publish_root(next.name, {.epoch = next.epoch,
                                        .replaces = next.root,
                                        .segments = next.sealed(),
                                        .next_position = next.next_position,
                                        .buckets = next.buckets(),
                                        .commit_mode = next.commit_mode,
                                        .ttl_ms = next.ttl_ms,
                                        .analyzer_version = next.analyzer_version,
                                        .stats = StatsSnapshot::of(pinned, next.sealed().size()),
                                        .schema = descriptor_of(next)});
}

// `change` lives in this call while the queue holds a pointer to it, so the call may not return as
// long as anyone can still reach it.
Status Publisher::commit(Change change) {
  {
    const std::lock_guard lock(queue_mutex_);
    queue_.push_back(&change);
  }
  const auto manifest_gate = manifest_gate_.lock();
  if (!manifest_gate) {
    const std::lock_guard lock(queue_mutex_);
    std::erase(queue_, &change);
    return std::unexpected(manifest_gate.error());
  }
  // An outcome means that an earlier holder of the gate has committed this change too. Without one
  // it is still in the queue, and commit_queued() will pick it up.
  if (!change.outcome) commit_queued();
  return *change.outcome;
}

void Publisher::commit_queued() {
  std::vector<Change*> changes;
  {
    const std::lock_guard lock(queue_mutex_);
    // Changes that arrive after the swap wait for the next holder of the gate. The queue mutex is
    // free again during the commit, so callers can go on queueing.
    changes.swap(queue_);
  }
  const Status together = commit_checkpoint(changes);
  for (Change* change : changes) {
    // One change that is refused must not fail the others.
    const bool alone = !together && changes.size() > 1;
    // If A, B and C fail together, each gets a checkpoint of its own. A is applied before B is
    // tried, so B's manifest already includes A. A lone change keeps its first result, as a second
    // attempt would be the same one.
    change->outcome = apply(*change, alone ? commit_checkpoint({&change, 1}) : together);
  }
}

Status Publisher::commit_checkpoint(std::span<const Change* const> changes,
                                    std::span<const SharedView> installed_but_new) {
  KORVEL_TRY(installed, views_.list());
  // The keys and pointers refer to the views in `installed` and to the changes, both of which live
  // until the end of the function.
  std::map<std::string_view, const NamespaceView*> named;
  for (const SharedView& view : installed) named[view->name] = view.get();

  storage::MetaBatch batch{.fill_in_dedup_root = true};
  for (const SharedView& view : installed_but_new)
    KORVEL_TRY_VOID(store_settings(storage_, *view, batch));
  for (const Change* change : changes) {
    const std::string& name = change->gate.name();
    if (change->view) {
      named[name] = &*change->view;
      KORVEL_TRY_VOID(store_settings(storage_, *change->view, batch));
    } else {
      named.erase(name);
      // A later namespace of this name must not find the entry of the dropped one.
      listed_.erase(name);
      batch.dropped_namespaces.push_back(name);
    }
  }

  // A generation is never offered twice: a commit that reports a failure may have been stored.
  storage::RegionManifest manifest{.namespaces = {}, .checkpoint_generation = ++generation_};
  for (const auto& [name, view] : named) {
    KORVEL_TRY(entry, manifest_entry(*view));
    manifest.namespaces.push_back(std::move(entry));
  }
  batch.manifest.emplace(NODE_REGION, std::move(manifest));
  KORVEL_TRY_VOID(storage::commit_meta_batch(storage_, batch));
  return {};
}

// A view's list of segments never changes, and is shared by the views that have the same.
Result<storage::ManifestNamespace> Publisher::manifest_entry(const NamespaceView& view) {
  // Comparing the pointers is enough. `listed` shares ownership of the list it was made from, so
  // that address cannot be reused for another list in the meantime.
  Listed& listed = listed_[view.name];
  if (!listed.entry.packed || listed.segments != view.segments ||
      listed.entry.next_position != view.next_position) {
    storage::region_manifest::SegmentRecords records;
    records.reserve(view.sealed().size());
    for (const SealedSegment& segment : view.sealed()) records.emplace_back(segment.record);
    KORVEL_TRY_ASSIGN(listed.entry,
                      storage::region_manifest::pack(view.name, view.next_position, records));
    // Reached only if pack() succeeded. After a failure the old list stays here, and the entry is
    // packed again next time.
    listed.segments = view.segments;
  }
  return listed.entry;
}

Status Publisher::apply(Change& change, Status checkpoint) {
  // Nothing outside the node has changed yet, so the views stay as they are. A published change
  // goes on, because the bucket already has the new root: its view is installed and the
  // checkpoint's error is still returned. A drop is never marked as published.
  if (!checkpoint && !change.published) return checkpoint;
  if (!change.view) return views_.remove_view(change.gate);
  KORVEL_TRY_VOID(views_.install_view(change.gate, std::move(*change.view)));
  return checkpoint;
}

}  // namespace korvel::server
