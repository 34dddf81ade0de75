// The one way to change what a namespace is, beyond its tail: first the root in the bucket, then
// the checkpoint of the local manifest, then the view. In that order a failure or a crash never
// leaves the node with a floor under which it would prune what the bucket does not hold.
//
// A checkpoint names all namespaces, so one is committed at a time, under the manifest gate.
// Whoever gets that gate commits the changes of all who wait for it, in one transaction.
//
// Threads: any, each with the write gate of its namespace. No lock is held across a publication.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/named_mutex.h"
#include "server/bucket/statistics_snapshot.h"
#include "server/state/view_table.h"
#include "storage/database/region_manifest.h"

namespace korvel::index {
struct IndexSegmentStats;
}
namespace korvel::storage {
class StorageDb;
}

namespace korvel::server {

class CasState;

// A node is one region of its database.
inline constexpr uint64_t NODE_REGION = UINT64_MAX;

void add_to_sums(StatsSums& sums, const index::IndexSegmentStats& stats);

class Publisher {
 public:
  // `cas` is nullptr without a bucket. `generation` is that of the stored manifest.
  Publisher(storage::StorageDb& storage, CasState* cas, bool shared_tier, ViewTable& views,
            uint64_t generation)
      : storage_(storage),
        cas_(cas),
        shared_tier_(shared_tier),
        views_(views),
        generation_(generation) {}

  // `next` is a changed copy of the view that Reconciler::writable_view() gave under this gate. Its
  // root pins the statistics `sums`, or else those of its tail. Once the root has moved the view is
  // installed, even if the checkpoint fails. With a shared tier, the time buckets of its new
  // segments are moved there first.
  Status publish(const WriteGate& gate, NamespaceView next,
                 const std::optional<StatsSums>& sums = std::nullopt);
  // For a view of what the bucket holds already.
  Status checkpoint_and_install(const WriteGate& gate, NamespaceView view);
  // Removes the view, once a checkpoint without it has recorded the deletion.
  Status drop(const WriteGate& gate);

  // While the node opens: one checkpoint for all the views that were installed without.
  Status checkpoint_views();

 private:
  struct Change {
    const WriteGate& gate;
    std::optional<NamespaceView> view;  // none: the namespace is dropped
    bool published = false;
    std::optional<Status> outcome{};  // guarded by manifest_gate_
  };

  Status publish_parts(NamespaceView& next);
  Result<RootVersion> publish_root(const NamespaceView& next, const std::optional<StatsSums>& sums);
  Status commit(Change change);
  // These hold the manifest gate.
  void commit_queued();
  Status commit_checkpoint(std::span<const Change* const> changes,
                           std::span<const SharedView> installed_but_new = {});
  Result<storage::ManifestNamespace> manifest_entry(const NamespaceView& view);
  Status apply(Change& change, Status checkpoint);

  storage::StorageDb& storage_;
  CasState* const cas_;
  const bool shared_tier_;
  ViewTable& views_;

  base::NamedMutex manifest_gate_{"manifest gate"};
  uint64_t generation_;  // guarded by manifest_gate_, like the next

  // How the manifest lists each namespace, and the segments that this was made of.
  struct Listed {
    std::shared_ptr<const std::vector<SealedSegment>> segments;
    storage::ManifestNamespace entry;
  };
  std::map<std::string, Listed> listed_;

  std::mutex queue_mutex_;  // taken after the manifest gate, or alone
  std::vector<Change*> queue_;
};

}  // namespace korvel::server
