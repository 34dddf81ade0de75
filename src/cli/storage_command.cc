/*
 * Runs one pass of the bucket's garbage collection from the command line. Both commands open the
 * bucket from their arguments, hand it to the collector and print its counts; a failure to open or
 * to collect ends the command before anything is printed.
 */
#include "cli/storage_command.h"

#include <algorithm>
#include <chrono>

#include <fmt/core.h>

#include "base/result.h"
#include "base/saturating.h"
#include "cli/bucket_store.h"
#include "server/bucket/bucket_gc.h"
#include "server/common/cas_options.h"

namespace korvel::cli {
namespace {

// One day, used when no grace period is given. An explicit 0 is kept as 0.
constexpr uint64_t DEFAULT_GRACE_SECS = 86'400;

template <typename Arguments>
server::Result<server::Bucket> open_named_bucket(const Arguments& arguments) {
  KORVEL_TRY(opened, open_bucket_store(arguments.bucket, arguments.cluster, arguments.instance));
  // No settings are read here, so the number of parallel requests is the default of CasOptions.
  return server::Bucket(opened.store, opened.root, server::CasOptions{}.parallel_requests);
}

std::chrono::milliseconds grace_of(const StorageGc& arguments) {
  // The default of 86,400 seconds becomes 86,400,000 ms. A product too large for 64 bits stays at
  // the maximum instead of wrapping round to a short grace period.
  const uint64_t grace_ms =
      base::saturating_multiply(arguments.grace_secs.value_or(DEFAULT_GRACE_SECS), 1000);
  // The count of milliseconds is signed, so a larger unsigned number could turn negative without
  // this bound.
  return std::chrono::milliseconds(
      std::min<uint64_t>(grace_ms, std::chrono::milliseconds::max().count()));
}

}  // namespace

CommandResult run_storage_scrub(const StorageScrub& arguments) {
  KORVEL_TRY(bucket, open_named_bucket(arguments));
  KORVEL_TRY(report, server::bucket_gc::scrub(bucket));
  fmt::print(
      "namespaces={} scanned={} reachable={} unreachable={} unreachable_bytes={} quarantined={}\n",
      report.namespaces, report.scanned, report.reachable, report.unreachable,
      report.unreachable_bytes, report.quarantined);
  return {};
}

CommandResult run_storage_gc(const StorageGc& arguments) {
  KORVEL_TRY(bucket, open_named_bucket(arguments));
  KORVEL_TRY(report,
             server::bucket_gc::collect(bucket, base::Clock::system(), grace_of(arguments)));
  fmt::print(
      "scanned={} reachable={} newly_quarantined={} rescued={} deleted={} deleted_bytes={} "
      "waiting={}\n",
      report.scanned, report.reachable, report.newly_quarantined, report.rescued, report.deleted,
      report.deleted_bytes, report.waiting);
  return {};
}

}  // namespace korvel::cli
