// A node's dealings with the namespaces in its bucket: who writes them, their logs, their roots.
//
// No acknowledged write is lost as long as these hold. What this class sees to:
//  - An epoch is used by the process that began it and by no other, and ends at the first doubt: a
//    put in s3 mode, a swap of the root or a deletion that failed. Epochs never fall, and lie above
//    every epoch of which the bucket shows a trace under the name.
//  - Whatever takes an `epoch` refuses with NotWriter once that tenure has ended.
//  - No put of the log begins once another epoch has; append_wal() in s3 mode and flush_namespace()
//    ask for the lease again after theirs.
//  - What a lease's fence shuts out of the log is removed before the next tenure begins, for its
//    lease has another fence.
//  - A root carries its publisher's epoch, and a former writer's swap fails from the moment that
//    read_namespace() has run in the new tenure.
//  - Truncation and deletion remove log objects of epochs up to their own only.
// What its caller must see to, holding the namespace's write gate:
//  - Call ensure_writer() before judging or storing any change. If it gives another epoch than the
//    view's, first rebuild the view from read_namespace() with that epoch, and from nothing older.
//  - Ask for the lease of an unknown name only to create it, or to branch to it.
//  - Call end_tenure() when something fails between append_wal() and the view that shows the batch.
//  - Keep a RootVersion with the view of that root and with no other.
//  - Leave no document in the tail that is numbered below the next_position being published.
//  - Publish first, then checkpoint and prune the journal, again only up to the own epoch.
//
// Threads: any. It starts none that outlives a call, but for those that read leases for holders();
// the owner runs flush_due() as a job.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "server/bucket/bucket.h"
#include "server/bucket/holder_cache.h"
#include "server/bucket/root_publisher.h"
#include "server/bucket/tenures.h"
#include "server/bucket/tombstone.h"
#include "server/bucket/wal_reader.h"
#include "server/bucket/wal_writer.h"
#include "server/common/cas_options.h"
#include "server/common/job_handle.h"

namespace korvel::server {

// All that the bucket holds of one namespace.
struct BucketNamespace {
  std::optional<ResolvedRoot> root;
  std::optional<Tombstone> tombstone;  // beside a root: of a former namespace, or a failed deletion
  // Those at or above the root's next_position, in order of identity, each once.
  std::vector<TailDoc> wal_docs;
  std::optional<CommitMode> lease_commit_mode;  // for a namespace without a root
  bool written_elsewhere = false;               // the lease names another writer, live or not

  bool deleted() const { return tombstone && !root; }
};

class CasState {
 public:
  // Opens the bucket of the options' URL and proves that it honours conditional puts. A `store`
  // that is given is used in its place, untried.
  static Result<std::unique_ptr<CasState>> open(
      CasOptions options, const base::Clock& clock,
      std::shared_ptr<objstore::ObjectStore> store = nullptr);

  CasState(CasOptions options, const base::Clock& clock, Bucket bucket,
           std::unique_ptr<LeaseBackend> leases);
  CasState(const CasState&) = delete;
  CasState& operator=(const CasState&) = delete;

  const CasOptions& options() const { return options_; }
  const Bucket& bucket() const { return bucket_; }
  LeaseBackend& leases() const { return *leases_; }

  // Makes or keeps this process the writer and returns its epoch, which is at least `epoch_floor`.
  // No request while the lease is fresh. NotWriter names the holder of a live lease.
  Result<uint64_t> ensure_writer(const std::string& name, CommitMode mode, uint64_t epoch_floor) {
    return tenures_.ensure_writer(name, mode, epoch_floor);
  }
  // Succeeds if the tenure still lasts: then every successor will see what was put before the call.
  Status confirm_writer(const std::string& name, uint64_t epoch) {
    return tenures_.confirm_writer(name, epoch);
  }
  // Keeps the lease alive. Waits for nobody who is asking for it just now, and succeeds then too.
  Status renew_writer(const std::string& name, uint64_t epoch) {
    return tenures_.renew_writer(name, epoch);
  }
  // Gives up the epoch but not the lease: the next ensure_writer() begins a new one.
  void end_tenure(const std::string& name, uint64_t epoch) { tenures_.end_tenure(name, epoch); }
  // Gives up both, and with them what has not been flushed.
  Status release_writer(const std::string& name) { return tenures_.release_writer(name); }

  // These two make no request and wait for none.
  bool holds_lease(const std::string& name) const { return tenures_.holds_lease(name); }
  std::vector<LeasedNamespace> leased_namespaces() const { return tenures_.leased_namespaces(); }

  // As read within the last half of a lease time.
  HolderCache& holders() { return holders_; }

  // `batch` is a tail record whose documents carry `epoch`. In s3 mode success means that they are
  // safe, and any failure ends the tenure. In memory mode the batch is buffered.
  Status append_wal(const std::string& name, uint64_t epoch, CommitMode mode, std::string batch) {
    return wal_writer_.append_wal(name, epoch, mode, std::move(batch));
  }
  // Success means that every batch appended under `epoch` before the call is safe. Needs no gate.
  Status flush_namespace(const std::string& name, uint64_t epoch) {
    return wal_writer_.flush_namespace(name, epoch);
  }
  // One pass of the job below: uploads the buffers that have waited for the flush interval.
  void flush_due() { wal_writer_.flush_due(); }
  Result<JobHandle> spawn_wal_flush();
  // Overloaded while a full buffer keeps failing to upload.
  Status flush_tuning(const std::string& name) { return wal_writer_.flush_tuning(name); }
  // Removes the objects whose documents all lie below a published next_position. Needs no gate.
  Status truncate_wal(const std::string& name, uint64_t epoch, uint64_t watermark) {
    return wal_reader_.truncate_wal(name, epoch, watermark);
  }

  // Reads the log first and the root after it, so that a seal elsewhere hides nothing. A writer
  // gives its epoch: the root is then made its own first, and RootRaced ends the tenure if it turns
  // out to be somebody else's.
  Result<BucketNamespace> read_namespace(const std::string& name,
                                         std::optional<uint64_t> writer_epoch);
  // The token of the root as it is now, in one request; none if there is no root.
  Result<std::optional<std::string>> root_token(const std::string& name) const;
  Result<std::optional<std::string>> read_ancestry(const std::string& name) const {
    return server::read_ancestry(bucket_, name);
  }
  // Ascending; deleted namespaces and bare leases are among them.
  Result<std::vector<std::string>> list_namespaces() const { return bucket_.list_namespaces(); }

  // RootRaced when the root is not the one to be replaced. Before the first root of a name with a
  // tombstone, the log objects of all earlier epochs are removed.
  Result<RootVersion> publish_root(const std::string& name, const RootPublication& publication) {
    return roots_.publish_root(name, publication);
  }
  // Gives `target` a first root with all that `source`, whose writer this process is, has
  // published. Take the target's lease with the source's epoch + 1 as floor, and build its view
  // from read_namespace() afterwards.
  Status branch(const std::string& source, const std::string& target, uint64_t target_epoch) {
    return roots_.branch(source, target, target_epoch);
  }

  // A deletion in two steps, between which the caller removes its local state. After the first the
  // namespace is deleted for everybody; if it fails, the namespace may or may not be.
  Status publish_tombstone(const std::string& name, uint64_t epoch) {
    return roots_.publish_tombstone(name, epoch);
  }
  // Removes the log and releases the lease.
  Status finish_deletion(const std::string& name, uint64_t epoch);

 private:
  // A namespace whose log is not decoded yet.
  struct Reading {
    BucketNamespace found;
    std::vector<FetchedWalObject> wal;
  };

  Result<Reading> read_in_order(const std::string& name) const;
  Result<Reading> read_as_writer(const std::string& name, uint64_t epoch);
  Result<Reading> read_as_bystander(const std::string& name) const;

  const CasOptions options_;
  const Bucket bucket_;
  const std::unique_ptr<LeaseBackend> leases_;
  HolderCache holders_;
  Tenures tenures_;
  WalReader wal_reader_;
  WalWriter wal_writer_;
  RootPublisher roots_;
};

}  // namespace korvel::server
