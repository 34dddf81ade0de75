/*
 * Runs a bucket pass and then a local pass on one background job, each turning its collector's
 * report into log lines and, for the local store, metrics. A failure is logged and goes no further
 * than its own pass, so trouble with the bucket doesn't keep the local store from being collected.
 * Without apply both passes only report what they find.
 */
#include "server/jobs/gc_sweep.h"

#include "base/log.h"
#include "base/result.h"
#include "server/bucket/bucket_gc.h"
#include "server/bucket/cas_state.h"
#include "server/common/server_metrics.h"
#include "server/state/engine.h"
#include "storage/gc/local_gc.h"

namespace korvel::server {
namespace {

using base::log_event;
using base::LogLevel;

// A dry run scrubs instead of collecting, and what it finds unreachable fills newly_quarantined.
// The "flagged" count in the log then means found, not marked.
Result<BucketGcReport> collect_bucket(Engine& engine, const GcOptions& options) {
  const Bucket& bucket = engine.cas()->bucket();
  if (options.apply) return bucket_gc::collect(bucket, engine.clock(), options.grace);
  KORVEL_TRY(found, bucket_gc::scrub(bucket));
  return BucketGcReport{.scanned = found.scanned,
                        .reachable = found.reachable,
                        .newly_quarantined = found.unreachable};
}

Result<storage::gc::LocalGcReport> collect_local(Engine& engine, const GcOptions& options) {
  // The live set has to be known before anything is judged: if it can't be read, the collector
  // isn't run at all.
  KORVEL_TRY(live, engine.live_segments());
  KORVEL_TRY(report, storage::gc::run_local_gc(
                         engine.storage(), {.grace = options.grace, .report_only = !options.apply},
                         live, engine.clock()));
  return report;
}

}  // namespace

void bucket_gc_pass(Engine& engine, const GcOptions& options) {
  // collect_bucket dereferences cas() without a check and relies on this return.
  if (engine.cas() == nullptr) return;
  const Result<BucketGcReport> report = collect_bucket(engine, options);
  if (!report) {
    log_event(LogLevel::Warn, "server", "storage gc pass failed",
              {{"error", report.error().message()}});
    return;
  }
  log_event(LogLevel::Info, "server", "storage gc pass",
            {{"scanned", report->scanned},
             {"reachable", report->reachable},
             {"flagged", report->newly_quarantined},
             {"deleted", report->deleted},
             {"apply", options.apply}});
}

void local_gc_pass(Engine& engine, const GcOptions& options) {
  const Result<storage::gc::LocalGcReport> report = collect_local(engine, options);
  if (!report) {
    log_event(LogLevel::Warn, "server", "local storage gc pass failed",
              {{"error", report.error().message()}});
    return;
  }
  // The counter adds up over passes, while the gauge is overwritten with this pass's candidates
  // and so drops to 0 once none are left.
  engine.metrics().local_gc_swept_total.add(report->swept.size());
  engine.metrics().local_gc_orphans.set(report->candidates.size());
  for (const auto& [artifact, error] : report->could_not_act) {
    log_event(LogLevel::Warn, "server", "local gc could not act",
              {{"artifact", artifact}, {"error", error}});
  }
  log_event(LogLevel::Info, "server", "local storage gc pass",
            {{"candidates", report->candidates.size()},
             {"quarantined", report->quarantined},
             {"in_grace", report->in_grace},
             {"rescued", report->rescued.size()},
             {"swept", report->swept.size()},
             {"apply", options.apply}});
}

Result<JobHandle> start_gc_sweep(Engine& engine, std::chrono::milliseconds interval,
                                 const GcOptions& options) {
  // The job copies options but refers to engine, which must therefore outlive the returned handle.
  return JobHandle::start("korvel-gc", interval, JobHandle::FirstPass::AtOnce,
                          [&engine, options](const StopFlag&) {
                            bucket_gc_pass(engine, options);
                            local_gc_pass(engine, options);
                          });
}

}  // namespace korvel::server
