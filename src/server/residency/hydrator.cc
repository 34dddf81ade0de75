/*
 * Brings listed segments that can't be read back into the local store. `hydrate_segments` first
 * picks candidates without taking their turns, then works through them on several threads: each
 * takes its segment's turn, checks again, asks a peer, and goes to the bucket only if the peer's
 * outcome says so. A download from the bucket waits for a share of the memory budget that it
 * shares with the peer side. A failed install is recorded with a back-off, which keeps the segment
 * out of later rounds until its pause ends.
 */
#include "server/residency/hydrator.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <utility>

#include <fmt/core.h>

#include "base/result.h"
#include "base/side_by_side.h"
#include "base/thread.h"
#include "server/bucket/obj_store_storage.h"
#include "storage/bundle/bundle_install.h"
#include "storage/bundle/bundle_mapping.h"
#include "storage/read/segment_reader.h"

namespace korvel::server {
namespace {

constexpr size_t HYDRATIONS_MAX = 8;
constexpr size_t CPUS_IF_UNKNOWN = 4;
// An install takes a few times the memory of its bundle.
constexpr uint64_t BUNDLE_BYTES_MAX = 256 << 20;

// The lower of CPUs and parallel requests, kept within 1 to 8: 16 CPUs and 4 requests give 4
// threads, and 0 requests still give 1. Without a bucket the default options supply the request
// count.
size_t hydration_threads(const EngineOptions& options) {
  const size_t requests = options.bucket.value_or(CasOptions{}).parallel_requests;
  return std::clamp<size_t>(std::min(base::available_cpus(CPUS_IF_UNKNOWN), requests), 1,
                            HYDRATIONS_MAX);
}

bool is_io_error(const storage::StorageError& error) {
  const auto* engine = error.as<storage::StorageError::Pela>();
  return engine != nullptr && engine->cause.kind() == peladb::DbError::Kind::Io;
}

// The tier of one hydration. A bundle's size is known once it is opened: that is where it waits for
// its share of the budget, which it then has for as long as the tier exists.
class BudgetedTier final : public ObjStoreStorage {
 public:
  BudgetedTier(const Bucket& bucket, BundleBudget& budget)
      : ObjStoreStorage(bucket), budget_(budget) {}

  peladb::Result<std::shared_ptr<peladb::TierReader>> open(const std::string& path) override {
    KORVEL_TRY(reader, ObjStoreStorage::open(path));
    KORVEL_TRY(bytes, reader->len());
    share_.emplace(budget_, bytes);
    return reader;
  }

 private:
  BundleBudget& budget_;
  std::optional<BundleBudget::Share> share_;
};

}  // namespace

// Members are initialised in the order the header declares them, not the order written here.
// `threads_` must stay ahead of `budget_`, and `budget_` ahead of `peers_`, since each is passed
// to the next.
Hydrator::Hydrator(const EngineOptions& options, storage::StorageDb& db, const Bucket& bucket,
                   Membership& membership, SegmentTurns& turns, ServerMetrics& metrics,
                   const base::Clock& clock)
    : options_(options),
      db_(db),
      bucket_(bucket),
      turns_(turns),
      metrics_(metrics),
      clock_(clock),
      threads_(hydration_threads(options)),
      budget_(threads_, BUNDLE_BYTES_MAX),
      peers_(options, db, membership, budget_, metrics, clock),
      failures_(clock) {}

storage::Status Hydrator::check_complete(const SealedSegment& segment) const {
  if (!segment.bundle) return {};
  const storage::SegmentRef& slot = segment.record.segment;
  KORVEL_TRY(mapped, storage::cas::read_bundle_mapping(db_, slot));
  if (mapped == segment.bundle) return {};
  // A mapping that is absent or names another bundle is reported as a missing segment, so callers
  // treat a half-installed one like one that isn't here.
  return std::unexpected(
      storage::StorageError::SegmentNotFound{slot.namespace_name, slot.cluster_key, slot.segment});
}

storage::Status Hydrator::check_readable(const SealedSegment& segment) const {
  KORVEL_TRY_VOID(check_complete(segment));
  KORVEL_TRY_VOID(storage::SegmentReader::open(db_, segment.record.segment));
  return {};
}

uint64_t Hydrator::hydrate_segments(const NamespaceSegments& listed, const Scope& scope) {
  const std::vector<const SealedSegment*> candidates = find_candidates(listed, scope);
  std::atomic<uint64_t> installed = 0;
  std::ignore =
      base::run_side_by_side("korvel-hydrate", candidates.size(), threads_, [&](size_t i) {
        // Checked as each candidate comes up: once the deadline has passed, the remaining ones are
        // skipped without a failure being recorded.
        const bool in_time = !scope.deadline || clock_.monotonic() < *scope.deadline;
        if (in_time && hydrate_with_retry(listed.name, *candidates[i], scope)) ++installed;
        return Status{};  // one that fails holds up no other
      });
  return installed;
}

std::vector<const SealedSegment*> Hydrator::find_candidates(const NamespaceSegments& listed,
                                                            const Scope& scope) const {
  std::vector<const SealedSegment*> candidates;
  for (const SealedSegment& segment : listed.segments) {
    // The limit counts candidates, not installs. An empty optional never equals a number, so
    // without a limit the loop runs to the end.
    if (candidates.size() == scope.limit) break;
    if (!segment.bundle || !scope.placement.is_placed_here(segment.record.base_digest)) continue;
    const storage::SegmentRef& slot = segment.record.segment;
    // The cheap checks come first; only a segment that is neither backing off nor taken is opened
    // to see whether it reads.
    if (failures_.is_backing_off(slot)) {
      metrics_.hydration_backoff_skips_total.add();
    } else if (turns_.is_taken(slot)) {
      candidates.push_back(&segment);  // on its way in or out: judged when that is over
    } else if (const storage::Status readable = check_readable(segment); !readable) {
      fmt::print(stderr, "hydrate: {} segment {} unreadable ({}); rebuilding from bundle\n",
                 listed.name, slot.segment, readable.error().message());
      candidates.push_back(&segment);
    }
  }
  return candidates;
}

bool Hydrator::hydrate_with_retry(std::string_view namespace_name, const SealedSegment& segment,
                                  const Scope& scope) {
  const storage::SegmentRef& slot = segment.record.segment;
  const SegmentTurns::Turn turn(turns_, slot, scope.budget);
  // The candidates were judged without their turns, so another thread may have installed this one
  // or recorded a failure since. A segment that has become readable returns false too, because
  // this call didn't install it.
  if (!turn.is_taken() || failures_.is_backing_off(slot) || check_readable(segment)) return false;
  const PeerHydration::Outcome asked =
      peers_.hydrate_from_peer(namespace_name, segment, scope.urgency, scope.deadline);
  // Waiting is not a failure: nothing is recorded, so no back-off holds up the next round.
  if (asked == PeerHydration::Outcome::Wait) return false;
  bool fetched = false;
  const storage::Status installed = asked == PeerHydration::Outcome::Bucket
                                        ? install_from_bucket(segment, fetched)
                                        : storage::Status();
  if (installed) {
    failures_.clear(slot);
    return true;
  }
  // An I/O error counts as the bucket being away only if the bundle had not arrived. After that,
  // the same kind of error comes from the install and gets the growing pause.
  const auto failure = failures_.record(slot, !fetched && is_io_error(installed.error()));
  fmt::print(stderr, "hydration of {} in {} failed (attempt {}, next retry in {}s): {}\n",
             debug_text(slot), namespace_name, failure.attempts, failure.pause.count(),
             installed.error().message());
  return false;
}

storage::Status Hydrator::install_from_bucket(const SealedSegment& segment, bool& fetched) {
  // The tier must outlive the install below, because it holds the budget share that covers the
  // bundle's bytes.
  BudgetedTier tier(bucket_, budget_);
  KORVEL_TRY(bytes, storage::cas::fetch_bundle_bytes(tier, *segment.bundle));
  fetched = true;
  metrics_.hydration_s3_bytes_total.add(bytes.size());
  KORVEL_TRY_VOID(storage::cas::hydrate_bundle(
      db_, segment.record, *segment.bundle, std::move(bytes), {}, options_.text_locality_bucket));
  db_.await_visible_commits();  // the caller is often another thread
  metrics_.hydrations_s3_total.add();
  return {};
}

}  // namespace korvel::server
