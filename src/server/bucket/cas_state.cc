#include "server/bucket/cas_state.h"

#include "base/log.h"
#include "base/result.h"
#include "server/bucket/bucket_url.h"
#include "server/lease/k8s_leases.h"
#include "server/lease/s3_cas_leases.h"

namespace korvel::server {
namespace {

using objstore::WriterMode;

constexpr std::chrono::milliseconds FLUSH_CHECK_INTERVAL{100};
// One upload that isn't answered must hold up no other namespace.
constexpr size_t FLUSH_THREADS = 2;
constexpr int BYSTANDER_READS_MAX = 4;

std::optional<std::string> token_of(const BucketNamespace& found) {
  return found.root ? std::optional(found.root->version.token) : std::nullopt;
}

}  // namespace

Result<std::unique_ptr<CasState>> CasState::open(CasOptions options, const base::Clock& clock,
                                                 std::shared_ptr<objstore::ObjectStore> store) {
  const bool contended = options.bucket_url.starts_with("s3://") && !options.kubernetes;
  if (!store) {
    KORVEL_TRY_ASSIGN(store, open_bucket(options.bucket_url));
    const auto probed =
        store->probe(contended ? WriterMode::MultiWriter : WriterMode::SingleWriter);
    if (!probed) return internal_failure(probed.error().message());
  }
  Bucket bucket(store, {options.cluster, options.instance}, options.parallel_requests);
  KORVEL_TRY(leases, options.kubernetes
                         ? K8sLeases::from_settings(*options.kubernetes, bucket.root(), clock)
                         : std::make_unique<S3CasLeases>(store, bucket.root(), clock));
  base::log_event(base::LogLevel::Info, "server", "mutual exclusion (QX-067)",
                  {{"lease_backend", leases->is_kubernetes() ? "k8s-lease" : "s3-cas"},
                   {"coordinator", leases->describe()},
                   {"store_probe", contended ? "MultiWriter" : "SingleWriter"}});
  return std::make_unique<CasState>(std::move(options), clock, std::move(bucket),
                                    std::move(leases));
}

CasState::CasState(CasOptions options, const base::Clock& clock, Bucket bucket,
                   std::unique_ptr<LeaseBackend> leases)
    : options_(std::move(options)),
      bucket_(std::move(bucket)),
      leases_(std::move(leases)),
      holders_(*leases_, clock, options_.lease_time / 2),
      tenures_(options_, bucket_, *leases_, clock),
      wal_reader_(bucket_),
      wal_writer_(options_, bucket_, tenures_, wal_reader_, clock),
      roots_(bucket_, tenures_, clock) {}

Result<JobHandle> CasState::spawn_wal_flush() {
  return JobHandle::start(
      "korvel-wal-flush", FLUSH_CHECK_INTERVAL, JobHandle::FirstPass::AtOnce,
      [this](const StopFlag&) { flush_due(); }, FLUSH_THREADS);
}

Result<BucketNamespace> CasState::read_namespace(const std::string& name,
                                                 std::optional<uint64_t> writer_epoch) {
  KORVEL_TRY(reading, writer_epoch ? read_as_writer(name, *writer_epoch) : read_as_bystander(name));
  BucketNamespace& found = reading.found;
  if (found.deleted()) reading.wal.clear();
  KORVEL_TRY_ASSIGN(found.wal_docs,
                    wal_reader_.replay_wal(name, std::move(reading.wal),
                                           found.root ? found.root->next_position : 0));
  return std::move(found);
}

Result<CasState::Reading> CasState::read_in_order(const std::string& name) const {
  Reading reading;
  KORVEL_TRY(lease, leases_->read(name));
  std::optional<Fence> fence;
  if (lease) {
    fence = lease->prior_fence;
    reading.found.lease_commit_mode = commit_mode_of_tag(lease->commit_mode);
    reading.found.written_elsewhere = lease->names_writer() && lease->holder != options_.holder;
  }
  KORVEL_TRY_ASSIGN(reading.wal, fetch_wal(bucket_, name, fence));
  KORVEL_TRY_ASSIGN(reading.found.root, resolve_root(bucket_, name));
  KORVEL_TRY_ASSIGN(reading.found.tombstone, read_tombstone(bucket_, name));
  return reading;
}

Result<CasState::Reading> CasState::read_as_writer(const std::string& name, uint64_t epoch) {
  KORVEL_TRY(claimed, roots_.claim_root(name, epoch));
  KORVEL_TRY(reading, read_in_order(name));
  if (token_of(reading.found) == claimed) return reading;
  tenures_.end_tenure(name, epoch);
  return std::unexpected(ServerError::RootRaced{name});
}

// Between the log and the root, the namespace can be deleted and created anew: the objects would be
// the former one's. They can also be those of a namespace whose deletion failed. So objects as old
// as the tombstone count only if the root was the same before they were listed.
Result<CasState::Reading> CasState::read_as_bystander(const std::string& name) const {
  std::optional<std::string> token_before;
  for (int attempt = 0; attempt < BYSTANDER_READS_MAX; ++attempt) {
    KORVEL_TRY(reading, read_in_order(name));
    const BucketNamespace& found = reading.found;
    const bool doubtful = found.root && found.tombstone && !reading.wal.empty() &&
                          reading.wal.front().name.epoch <= found.tombstone->incarnation;
    if (!doubtful || token_of(found) == token_before) return reading;
    token_before = token_of(found);
  }
  return std::unexpected(ServerError::RootRaced{name});
}

Result<std::optional<std::string>> CasState::root_token(const std::string& name) const {
  KORVEL_TRY(stored, load_root(bucket_, name));
  return stored ? std::optional(std::move(stored->version)) : std::nullopt;
}

Status CasState::finish_deletion(const std::string& name, uint64_t epoch) {
  tenures_.end_tenure(name, epoch);
  Status cleared = wal_writer_.discard(name);
  if (cleared) cleared = remove_wal_through(bucket_, name, epoch);
  wal_reader_.forget(name);
  holders_.forget_holder(name);
  const Status released = tenures_.release_writer(name);
  return cleared ? released : cleared;
}

}  // namespace korvel::server
