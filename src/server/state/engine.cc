/*
 * Gives the server one entry point to the parts that make up a node, and mostly passes calls on to
 * them. Reads first obtain a view of the namespace and then work on that view; writes, seals and
 * namespace changes go straight to the part in charge. The periodic passes at the end combine
 * several parts, and there the order of steps matters. The cluster parts may be absent, which the
 * methods that use them have to allow for.
 */
#include "server/state/engine.h"

#include <utility>

#include "base/result.h"
#include "server/state/engine_parts.h"
#include "server/state/part_sweep.h"
#include "storage/database/storage_db.h"

namespace korvel::server {

const EngineOptions& Engine::options() const { return parts_->options; }
const base::Clock& Engine::clock() const { return parts_->clock; }
const std::string& Engine::node_id() const { return parts_->node_id; }
storage::StorageDb& Engine::storage() { return *parts_->storage; }
ServerMetrics& Engine::metrics() { return parts_->metrics; }
ResultCache& Engine::result_cache() { return parts_->result_cache; }
ProberCache& Engine::prober_cache() { return parts_->prober_cache; }
Units& Engine::units() { return parts_->units; }
Merges& Engine::merges() { return parts_->merges; }
// Null on a node without this state. stats_snapshot tests this pointer alone before it uses
// membership and residency, so those two must be set whenever this one is.
CasState* Engine::cas() { return parts_->cas.get(); }
Membership* Engine::membership() { return parts_->membership.get(); }
Residency* Engine::residency() { return parts_->residency.get(); }

Result<SharedView> Engine::view(std::string_view name) { return parts_->reconciler.view(name); }

// Looks only among the views already held, whereas view goes through the reconciler.
Result<SharedView> Engine::known_view(std::string_view name) { return parts_->views.find(name); }

Result<std::vector<SharedView>> Engine::list_namespaces() { return parts_->views.list(); }

// With cas state these are the leased namespaces; without it, all the listed ones. The gauge
// write_leases_held is the size of this map, so in the second case it counts every listed
// namespace.
Result<std::map<std::string, CommitMode>> Engine::namespace_names() {
  std::map<std::string, CommitMode> written;
  if (cas() != nullptr) {
    for (const auto& [name, mode] : cas()->leased_namespaces()) written.emplace(name, mode);
    return written;
  }
  KORVEL_TRY(views, list_namespaces());
  for (const SharedView& view : views) written.emplace(view->name, view->commit_mode);
  return written;
}

// A segment can appear twice, once as a held slot and once through a view, so the result is not a
// set. If the views can't be listed the call fails, rather than return a partial list that would
// make live segments look unused.
Result<std::vector<storage::SegmentRef>> Engine::live_segments() {
  // In this order, a segment that is published meanwhile is found at least once.
  std::vector<storage::SegmentRef> live = parts_->segments.held_slots();
  KORVEL_TRY(views, list_namespaces());
  for (const SharedView& view : views)
    for (const SealedSegment& segment : view->sealed()) live.push_back(segment.record.segment);
  return live;
}

Status Engine::create_namespace(std::string_view name, std::optional<CommitMode> mode,
                                uint32_t analyzer_version) {
  return parts_->namespaces.create_namespace(name, mode, analyzer_version);
}

Status Engine::delete_namespace(std::string_view name, bool confirm) {
  return parts_->namespaces.delete_namespace(name, confirm);
}

Status Engine::branch_namespace(std::string_view source, std::string_view target) {
  return parts_->namespaces.branch_namespace(std::string(source), std::string(target));
}

Result<base::ContentDigest> Engine::set_schema(std::string_view name,
                                               std::string_view proto_source) {
  return parts_->namespaces.set_schema(name, proto_source);
}

Result<std::optional<base::ContentDigest>> Engine::get_schema(std::string_view name) {
  return parts_->namespaces.get_schema(name);
}

Result<uint32_t> Engine::set_retention(std::string_view name, uint64_t ttl_ms,
                                       uint64_t drop_before_ms) {
  return parts_->namespaces.set_retention(name, ttl_ms, drop_before_ms);
}

Result<WriteAck> Engine::write(WriteRequest request) {
  return parts_->writer.write(std::move(request));
}

Status Engine::seal(std::string_view name) { return parts_->seals.seal(std::string(name)); }

bool Engine::is_sealing(std::string_view name) { return parts_->seals.turns().is_taken(name); }

Result<ExportPage> Engine::export_page(std::string_view name, std::string_view cursor,
                                       DocumentParts parts, const base::RequestBudget& budget) {
  KORVEL_TRY(current, view(name));
  // The qualification is needed: inside the class the plain name would find this member, not the
  // free function. The same goes for get_documents.
  return server::export_page(units(), *current, cursor, parts, budget);
}

Result<FetchedDocuments> Engine::get_documents(std::string_view name,
                                               std::span<const std::string> doc_ids,
                                               std::span<const index::DocVersionId> versions,
                                               DocumentParts parts, base::RequestBudget& budget) {
  KORVEL_TRY(current, view(name));
  return server::get_documents(units(), *current, doc_ids, versions, parts, budget);
}

// Yields no figures, only whether the units can serve this view.
Status Engine::namespace_stats(const NamespaceView& view) { return units().check_serveable(view); }

// Collects the figures one after another, so they need not belong to the same instant. An error
// from any of the fallible sources ends the call without a partial result.
Result<std::map<std::string, double>> Engine::stats_snapshot() {
  std::map<std::string, double> gauges;
  const auto set = [&](const char* name, uint64_t value) {
    gauges[name] = static_cast<double>(value);
  };
  KORVEL_TRY(views, list_namespaces());
  uint64_t tail_docs = 0;
  uint64_t sealed_segments = 0;
  for (const SharedView& view : views) {
    // Sums over all views: tails of 3 and 4 documents give 7.
    tail_docs += view->tail.size();
    sealed_segments += view->sealed().size();
  }
  set("namespaces", views.size());
  set("tail_docs", tail_docs);
  set("sealed_segments", sealed_segments);

  KORVEL_TRY(cache, result_cache().stats());
  set("result_cache_entries", cache.entries);
  set("result_cache_bytes", cache.bytes);
  set("result_cache_budget_bytes", cache.budget_bytes);
  KORVEL_TRY(latched, parts_->views.latched_count());
  set("seal_poisoned_namespaces", latched);
  KORVEL_TRY(written, namespace_names());
  set("write_leases_held", written.size());
  const storage::DiskUsage disk = storage().disk_usage();
  set("store_bytes", disk.table_bytes);
  set("compaction_debt_bytes", disk.compaction_debt_max);
  // Without cas state the cluster gauges are left out, not reported as 0.
  if (cas() == nullptr) return gauges;

  set("peers_live", membership()->live_nodes().size());
  // The residency gauges are likewise missing as long as there are no counts.
  if (const std::optional<ResidencyCounts> counts = residency()->counts()) {
    set("segments_owned", counts->segments_owned);
    set("segments_resident", counts->segments_resident);
    set("segments_foreign_resident", counts->segments_foreign_resident);
    set("segments_unhydratable", counts->segments_unhydratable);
  }
  return gauges;
}

Result<uint64_t> Engine::text_elided_segment_count() {
  KORVEL_TRY(views, list_namespaces());
  uint64_t count = 0;
  // Counted view by view, so a segment that two views list adds to the sum twice.
  for (const SharedView& view : views) count += units().text_elided_segment_count(*view);
  return count;
}

// A node without residency has nothing to hydrate and is ready at once.
bool Engine::serving_ready() { return residency() == nullptr || residency()->hydration_ready(); }

uint64_t Engine::refresh_roots() {
  if (!parts_->refresh) return 0;
  const uint64_t refreshed = parts_->refresh->refresh_roots();
  // Runs after the refresh, so that parts are judged stale by the views as they are now. Without a
  // refresher neither step happens, and the result is 0.
  unmount_stale_parts(parts_->mounts.get(), parts_->views, parts_->segments);
  return refreshed;
}

void Engine::hydrator_pass() {
  if (residency() == nullptr) return;
  const Result<std::vector<SharedView>> views = list_namespaces();
  // A failed listing ends the pass quietly. Neither sweep may run on it, since eviction would be
  // working without the segments in use.
  if (!views) return;
  std::vector<NamespaceSegments> listed;
  for (const SharedView& view : *views) {
    // Every view has its parts attached before the first sweep starts. Both sweeps then get the
    // same list, with hydration ahead of eviction.
    attach_parts(parts_->mounts.get(), *view);
    listed.push_back({view->name, view->sealed()});
  }
  residency()->hydrate_sweep(listed);
  residency()->evict_sweep(listed);
}

void Engine::renew_leases() {
  if (!parts_->renewer) return;
  // Existing leases are renewed before new tenures begin.
  parts_->renewer->renew_leases();
  parts_->renewer->begin_tenures();
}

}  // namespace korvel::server
