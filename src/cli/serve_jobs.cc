/*
 * Starts the node's background work in the order the settings call for: the engine's own jobs, the
 * sealer, then the periodic sweeps. A part that is switched off yields an empty handle or a plain
 * success, so the caller needn't tell it from a running one. Each configured part announces itself
 * on standard error just before it starts.
 */
#include "cli/serve_jobs.h"

#include <chrono>
#include <cstdio>

#include <fmt/core.h>
#include <malloc.h>

#include "base/result.h"
#include "server/jobs/gc_sweep.h"
#include "server/jobs/merge_sweep.h"
#include "server/jobs/seal_sweep.h"
#include "server/state/engine.h"

namespace korvel::cli {
namespace {

using config::Settings;
using server::Engine;
using server::JobHandle;
using server::Roles;

// Without the setting there are no workers and nothing is started; the queue depth then isn't
// read.
server::Status start_sealer(Engine& engine, const Settings& settings) {
  const uint64_t workers = settings.get_u64("write.seal_workers").value_or(0);
  if (workers == 0) return {};
  const uint64_t depth = settings.get_u64("write.seal_queue_depth").value_or(64);
  fmt::print(stderr, "async sealer: {} worker(s), queue depth {}\n", workers, depth);
  return engine.start_sealer(workers, depth);
}

server::Result<JobHandle> spawn_seal_sweep(Engine& engine, const Settings& settings) {
  // Off by default, as a missing interval counts as 0.
  const uint64_t interval_ms = settings.get_u64("write.seal_sweep_interval_ms").value_or(0);
  if (interval_ms == 0) return JobHandle();
  fmt::print(stderr, "seal sweep: every {} ms\n", interval_ms);
  return server::start_seal_sweep(engine, std::chrono::milliseconds(interval_ms));
}

server::Result<JobHandle> spawn_merge_sweep(Engine& engine, const Settings& settings) {
  const Roles& roles = engine.options().roles;
  const uint64_t interval_ms = settings.get_u64("merge.sweep_interval_ms").value_or(30'000);
  // Merging needs an explicit true, since an unset option differs from true as well. The interval
  // has a default of 30 seconds, so enabling is enough; an interval of 0 still turns the sweep
  // off.
  if (settings.get_bool("merge.enabled") != true || interval_ms == 0 ||
      !(roles.has(Roles::WRITER) || roles.has(Roles::INDEXER))) {
    return JobHandle();
  }
  fmt::print(stderr, "merge sweep: every {} ms (merge.enabled=true)\n", interval_ms);
  return server::start_merge_sweep(engine, std::chrono::milliseconds(interval_ms));
}

server::Result<JobHandle> spawn_storage_gc(Engine& engine, const Settings& settings) {
  const uint64_t interval_ms = settings.get_u64("storage.gc.interval_ms").value_or(0);
  // Needs the indexer role alone, whereas the merge sweep also accepts a writer.
  if (interval_ms == 0 || !engine.options().roles.has(Roles::INDEXER)) return JobHandle();
  // The default grace of 3,600,000 ms is one hour.
  const uint64_t grace_ms = settings.get_u64("storage.gc.grace_ms").value_or(3'600'000);
  // Unless this is explicitly true, the sweep only reports, so setting an interval alone doesn't
  // apply anything.
  const bool apply = settings.get_bool("storage.gc.apply") == true;
  fmt::print(stderr, "storage gc: every {} ms, grace {} ms, apply={}{}\n", interval_ms, grace_ms,
             apply, apply ? "" : " (report only)");
  return server::start_gc_sweep(engine, std::chrono::milliseconds(interval_ms),
                                {.grace = std::chrono::milliseconds(grace_ms), .apply = apply});
}

// Every arena of the allocator keeps what its threads have freed. With dozens of arenas that comes
// to as much as the node uses, and grows for as long as it runs. Most of it is soon needed again,
// so it isn't given back more often.
server::Result<JobHandle> start_memory_sweep() {
  // The first trim comes after five minutes, not at the start.
  return JobHandle::start("korvel-memory", std::chrono::minutes(5),
                          JobHandle::FirstPass::AfterInterval,
                          [](const server::StopFlag&) { malloc_trim(0); });
}

}  // namespace

// The sweeps work on the engine by reference, so it must outlive the handles returned here. If a
// later step fails, the handles gathered so far are destroyed on return.
server::Result<Sweeps> start_background_work(Engine& engine, const Settings& settings) {
  KORVEL_TRY_VOID(engine.start_jobs());
  KORVEL_TRY_VOID(start_sealer(engine, settings));
  Sweeps sweeps;
  KORVEL_TRY_ASSIGN(sweeps.seal, spawn_seal_sweep(engine, settings));
  KORVEL_TRY_ASSIGN(sweeps.merge, spawn_merge_sweep(engine, settings));
  KORVEL_TRY_ASSIGN(sweeps.gc, spawn_storage_gc(engine, settings));
  KORVEL_TRY_ASSIGN(sweeps.memory, start_memory_sweep());
  return sweeps;
}

}  // namespace korvel::cli
