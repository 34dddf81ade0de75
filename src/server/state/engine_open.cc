// Opening a node's state, and starting its threads.
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <utility>

#include <fmt/core.h>

#include "base/file.h"
#include "base/result.h"
#include "base/saturating.h"
#include "base/text.h"
#include "server/bucket/node_id.h"
#include "server/bucket/tombstone.h"
#include "server/residency/shared_tier.h"
#include "server/state/engine_parts.h"
#include "server/state/part_sweep.h"
#include "server/state/writer_role.h"
#include "storage/bundle/bundle_mapping.h"
#include "storage/database/region_manifest.h"

namespace korvel::server {
namespace {

using std::chrono::nanoseconds;

// Opening runs in the caller's thread, so this bounds how long the fetching of segments can delay
// serving. Running out of it is no error.
constexpr std::chrono::seconds STARTUP_HYDRATION_BUDGET{30};
constexpr std::chrono::seconds REFRESH_INTERVAL{5};
constexpr std::chrono::seconds HYDRATOR_INTERVAL{5};
// renew_leases() only collects the names that have no tenure, and begin_tenures() takes them up at
// this pace. A namespace so waits about half a second for its turn, not a whole renewal interval.
constexpr std::chrono::milliseconds TENURES_INTERVAL{500};
// One answer that is lost must cost no other namespace its writer.
constexpr size_t RENEWER_THREADS = 2;
constexpr std::string_view IN_MEMORY = "mem:";  // the URL of a bucket that is new at each start

Result<std::shared_ptr<storage::StorageDb>> open_storage(const std::string& data_dir,
                                                         const EngineOptions& options) {
  // The shared tier has to be set up before the database, which takes it at its opening. The cache
  // budgets can follow later.
  KORVEL_TRY(shared_tier, setup_shared_tier(options));
  KORVEL_TRY(db, storage::StorageDb::open({.directory = data_dir,
                                           .max_open_readers = options.max_open_readers,
                                           .max_open_reader_bytes = options.max_open_reader_bytes,
                                           .block_cache_mb = options.block_cache_mb,
                                           .compression = options.compression,
                                           .data_block_kib = options.data_block_kib,
                                           .shared_tier = std::move(shared_tier)}));
  // 64 MiB gives 67,108,864 bytes. From 2^44 MiB on the product no longer fits in 64 bits:
  // saturating keeps such a budget huge, where wrapping around would make it tiny.
  const auto bytes = [](uint64_t mib) { return base::saturating_multiply(mib, 1 << 20); };
  // An option that isn't set leaves the budget with which the database has opened. A 0 counts as
  // set and is passed on as a budget of zero.
  if (const auto mib = options.segment_base_cache_mb) db->base_cache().set_budget(bytes(*mib));
  if (const auto mib = options.lane_cache_mb) db->lane_cache().set_budget(bytes(*mib));
  return db;
}

// One segment with a bundle mapping is enough. A namespace without segments yields false, and a
// mapping that can't be read counts as none.
bool was_uploaded(const storage::StorageDb& db, const storage::ManifestNamespace& entry) {
  return std::ranges::any_of(entry.segments, [&](const storage::SegmentRecord& record) {
    return storage::cas::read_bundle_mapping(db, record.segment).value_or(std::nullopt).has_value();
  });
}

// A bucket always keeps a trace of what was published to it: a root or, once that is deleted, a
// tombstone. Without this check, a node that finds another bucket under the URL, or the directory
// in which its own is not mounted yet, would seal its journal into that.
Status check_for_own_bucket(CasState& cas, const storage::StorageDb& db,
                            const storage::RegionManifest& manifest) {
  // A bucket that starts out empty has no traces, so the check would refuse each restart of a node
  // that has uploaded a segment.
  if (cas.options().bucket_url == IN_MEMORY) return {};
  return cas.bucket().in_parallel(manifest.namespaces.size(), [&](size_t i) -> Status {
    const storage::ManifestNamespace& entry = manifest.namespaces[i];
    // Without an upload there is no trace to insist on, so the namespace passes and costs no
    // request.
    if (!was_uploaded(db, entry)) return {};
    // In this order, for a deletion puts the tombstone before it removes the root.
    KORVEL_TRY(root_token, cas.root_token(entry.name));
    if (root_token) return {};
    // Read the other way round, a deletion between the two reads could hide both: no tombstone yet
    // at the first, no root any more at the second. The start would then be refused for a bucket
    // that is the right one.
    KORVEL_TRY(tombstone, read_tombstone(cas.bucket(), entry.name));
    if (tombstone) return {};
    // This comes before the views are opened and before the mark is written, so the directory
    // still names its former bucket and can be started with that again.
    return invalid_request(fmt::format(
        "bucket {} (cluster {}, instance {}) has no trace of namespace {}, which this node has "
        "uploaded segments of: it is another bucket, or its volume isn't mounted yet. Nothing was "
        "changed. Start the node again with the bucket that holds the namespace; on any other, "
        "begin with an empty data directory",
        cas.options().bucket_url, cas.options().cluster, cas.options().instance, entry.name));
  });
}

// The file by which a data directory belongs to a bucket: it has the URL of the last one. Whoever
// writes `none` there keeps the data without a bucket, for good.
std::string bucket_mark_path(const std::string& data_dir) {
  return std::filesystem::path(data_dir) / "bucket-url";
}

// Only a missing file means that there is no mark. Any other failure has to end the start: taken
// for a missing mark, it would let a directory that has left its bucket return to one.
Result<std::optional<std::string>> read_bucket_mark(const std::string& data_dir) {
  const std::string path = bucket_mark_path(data_dir);
  auto mark = base::read_file(path);
  if (mark) return std::move(*mark);
  if (mark.error().code == ENOENT) return std::nullopt;
  return internal_failure(fmt::format("reading {}: {}", path, mark.error().message()));
}

// Compares the beginning only, so that a file written by hand with a line break at its end,
// "none\n", counts too.
bool has_left_its_bucket(const std::optional<std::string>& mark) {
  return mark && mark->starts_with("none");
}

Status mark_as_buckets(const std::string& data_dir, const std::optional<std::string>& mark,
                       const std::string& bucket_url) {
  // A start on a bucket in memory leaves an existing mark alone, so a directory of a lasting
  // bucket goes on belonging to that. Without a mark "mem:" is written, which later tells
  // belongs_to_bucket() that uploaded segments bind the node to nothing.
  if (mark && (*mark == bucket_url || bucket_url == IN_MEMORY)) return {};
  const std::string path = bucket_mark_path(data_dir);
  if (const auto written = base::replace_file(path, bucket_url); !written)
    return internal_failure(fmt::format("writing {}: {}", path, written.error().message()));
  return {};
}

// Not to one in memory, which is gone: all that it had is here.
bool belongs_to_bucket(const std::optional<std::string>& mark, const storage::StorageDb& db,
                       const storage::RegionManifest& manifest) {
  // A mark decides alone, whatever the segments say: "mem:" and "none\n" give false, the URL of a
  // lasting bucket gives true. With true and no bucket in the options the node only reads.
  if (mark) return *mark != IN_MEMORY && !has_left_its_bucket(mark);
  // Older versions have left no mark.
  return std::ranges::any_of(manifest.namespaces,
                             [&](const auto& entry) { return was_uploaded(db, entry); });
}

void hydrate_at_open(std::span<const SharedView> views, Residency& residency, PartMounts* mounts,
                     const EngineOptions& options, const base::Clock& clock) {
  const nanoseconds deadline = clock.monotonic() + STARTUP_HYDRATION_BUDGET;
  // Taken once, so that all namespaces are hydrated by the same placement, even if the membership
  // changes meanwhile.
  const PlacementView placement = residency.placement_view();
  for (const SharedView& view : views) {
    // Looked at between namespaces, while the one in progress is handed the same deadline. If the
    // third begins after 29 seconds it has one second left, and the fourth isn't begun once the 30
    // are over.
    if (clock.monotonic() >= deadline) {
      fmt::print(stderr,
                 "open: startup hydration budget ({}) spent; serving now and leaving the rest to "
                 "the background hydrator\n",
                 base::duration_text(nanoseconds(STARTUP_HYDRATION_BUDGET).count()));
      return;
    }
    fmt::print(stderr, "open: {} sealed={} part_buckets={} tail={} shared_tier={}\n", view->name,
               view->sealed().size(), view->buckets().size(), view->tail.size(),
               options.shared_tier);
    attach_parts(mounts, *view);
    residency.hydrate_at_open({view->name, view->sealed()}, placement, deadline);
  }
}

}  // namespace

// The parameters are called given_* so that a plain name means the member: given_options has been
// moved from by the time that the caches read their sizes. Members are built in the order of their
// declaration, and bucket() works here only because `cas` comes before all that call it. A shared
// tier requires a bucket, for `mounts` dereferences `residency` and `cas`.
Engine::Parts::Parts(EngineOptions given_options, const base::Clock& given_clock,
                     std::string given_node_id, std::shared_ptr<storage::StorageDb> given_storage,
                     std::unique_ptr<CasState> given_cas, uint64_t checkpoint_generation)
    : options(std::move(given_options)),
      clock(given_clock),
      node_id(std::move(given_node_id)),
      storage(std::move(given_storage)),
      result_cache(options.result_cache_bytes),
      prober_cache(options.prober_cache_bytes, clock),
      cas(std::move(given_cas)),
      membership(cas ? std::make_unique<Membership>(
                           *bucket(), clock,
                           NodeRecord{node_id, options.roles.names, cas->options().holder},
                           options.heartbeat_interval)
                     : nullptr),
      residency(cas ? std::make_unique<Residency>(options, *storage, *bucket(), *membership,
                                                  metrics, clock)
                    : nullptr),
      mounts(options.shared_tier
                 ? std::make_unique<PartMounts>(*storage, residency->turns(), residency->failures(),
                                                cas->options().parallel_requests)
                 : nullptr),
      units(*storage, options.vector_metric, bucket(), residency.get()),
      journal(*storage),
      views(clock),
      publisher(*storage, cas.get(), options.shared_tier, views, checkpoint_generation),
      dedup(*storage, options.dedup_history),
      reconciler(options, clock, *storage, cas.get(), residency.get(), mounts.get(), journal, views,
                 publisher, dedup),
      refresh(cas ? std::make_unique<RootRefresh>(*cas, views, reconciler) : nullptr),
      renewer(cas ? std::make_unique<LeaseRenewer>(*cas, clock, views, reconciler) : nullptr),
      segments(options, *storage, bucket(), metrics),
      seals(options, clock, *storage, cas.get(), journal, views, publisher, dedup, reconciler,
            segments),
      writer(options, clock, metrics, cas.get(), journal, views, dedup, reconciler, renewer.get(),
             seals),
      namespaces(options, cas.get(), views, publisher, reconciler, seals),
      merges(options, clock, *storage, metrics, cas.get(), units, views, publisher, reconciler,
             renewer.get(), segments) {}

Result<std::unique_ptr<Engine>> Engine::open(const std::string& data_dir, EngineOptions options,
                                             const EngineEnvironment& environment) {
  // The database first: it locks the directory against a second node.
  KORVEL_TRY(db, open_storage(data_dir, options));
  // A new directory has no manifest. The default one has no namespaces, so the check of the bucket
  // and the opening of views then find nothing to do for it.
  KORVEL_TRY(stored, storage::region_manifest::load(*db, NODE_REGION));
  const storage::RegionManifest manifest = std::move(stored).value_or(storage::RegionManifest());
  KORVEL_TRY(id, server::node_id(data_dir));
  KORVEL_TRY(bucket_mark, read_bucket_mark(data_dir));
  std::unique_ptr<CasState> cas;
  if (options.bucket) {
    if (has_left_its_bucket(bucket_mark)) {
      return invalid_request(data_dir +
                             " has left its bucket, which would drop what was written since: "
                             "begin with an empty data directory");
    }
    KORVEL_TRY_ASSIGN(cas, CasState::open(*options.bucket, environment.clock, environment.store));
  } else {
    // This is the last chance to set it: the options are const once they are in Parts. It also
    // needs `db`, which is moved away below.
    options.lacks_its_bucket = belongs_to_bucket(bucket_mark, *db, manifest);
    if (options.lacks_its_bucket)
      fmt::print(stderr, "open: {}\n", ServerError(ServerError::BucketMissing()).message());
  }

  auto parts =
      std::make_unique<Parts>(std::move(options), environment.clock, std::move(id), std::move(db),
                              std::move(cas), manifest.checkpoint_generation);
  // One request that fails for the moment must not end a start that makes thousands.
  if (parts->cas) parts->bucket()->store().set_patient(true);
  // The result is held back, not returned at once, so that patience is switched off after a
  // failure too. The store can be the environment's, which outlives this Engine.
  Status opened;
  if (parts->cas) opened = check_for_own_bucket(*parts->cas, *parts->storage, manifest);
  // Runs only if the check has passed, for it may bring what is in the journal into the bucket.
  if (opened) opened = parts->reconciler.open_views(manifest);
  if (parts->cas) parts->bucket()->store().set_patient(false);
  KORVEL_TRY_VOID(opened);
  if (parts->cas) {
    // Written only after the check and the views have succeeded. A start that was refused must not
    // tie the directory to the wrong bucket.
    KORVEL_TRY_VOID(mark_as_buckets(data_dir, bucket_mark, parts->cas->options().bucket_url));
    KORVEL_TRY(views, parts->views.list());
    // The renewer remembers what it keeps in memory only, so a restart forgets it. Entering the
    // namespaces with an unsealed tail again makes the first renewals find them, and a tenure is
    // then begun for those that have none.
    if (is_writer_node(parts->options))
      for (const SharedView& view : views) parts->renewer->keep_if_unsealed(*view);
    unmount_stale_parts(parts->mounts.get(), parts->views, parts->segments);
    hydrate_at_open(views, *parts->residency, parts->mounts.get(), parts->options, parts->clock);
  }
  // The constructor is private, so std::make_unique can't call it.
  return std::unique_ptr<Engine>(new Engine(std::move(parts)));
}

Engine::Engine(std::unique_ptr<Parts> parts) : parts_(std::move(parts)) {}

// A job calls the Engine, which is no longer whole while its parts are being destroyed.
Engine::~Engine() { parts_->jobs.clear(); }

// Stops at the first job that fails to start. Those already started are in `jobs` by then and run
// on until the Engine is destroyed.
Status Engine::start_jobs() {
  if (!parts_->cas) return {};
  const auto keep = [&](Result<JobHandle> started) -> Status {
    KORVEL_TRY(job, std::move(started));
    parts_->jobs.push_back(std::move(job));
    return {};
  };
  constexpr auto AT_ONCE = JobHandle::FirstPass::AtOnce;
  KORVEL_TRY_VOID(keep(parts_->cas->spawn_wal_flush()));
  KORVEL_TRY_VOID(keep(parts_->membership->start_heartbeat()));
  KORVEL_TRY_VOID(keep(JobHandle::start("korvel-refresh", REFRESH_INTERVAL, AT_ONCE,
                                        [this](const StopFlag&) { refresh_roots(); })));
  // A thread of its own, apart from the refresh: a pass that waits for a silent peer would
  // otherwise hold up the news of other writers' roots.
  KORVEL_TRY_VOID(keep(JobHandle::start("korvel-hydrator", HYDRATOR_INTERVAL, AT_ONCE,
                                        [this](const StopFlag&) { hydrator_pass(); })));
  if (!is_writer_node(parts_->options)) return {};
  // The interval is a third of the lease time, but at least 500 ms: a lease of 30 seconds is
  // renewed every 10, one of a second every half second.
  KORVEL_TRY_VOID(keep(JobHandle::start(
      "korvel-lease-renewer", parts_->renewer->interval(), AT_ONCE,
      [this](const StopFlag&) { parts_->renewer->renew_leases(); }, RENEWER_THREADS)));
  // Beginning a tenure can take longer than renewing one, so it has its own threads and delays no
  // renewal. Each pass takes the whole set of waiting names under the mutex, so two threads never
  // get the same entry.
  return keep(JobHandle::start(
      "korvel-tenures", TENURES_INTERVAL, AT_ONCE,
      [this](const StopFlag&) { parts_->renewer->begin_tenures(); }, RENEWER_THREADS));
}

// Kept out of start_jobs(), which does nothing without a bucket, while seals are needed there too.
Status Engine::start_sealer(uint64_t workers, uint64_t depth) {
  return parts_->seals.start_sealer(workers, depth);
}

}  // namespace korvel::server
