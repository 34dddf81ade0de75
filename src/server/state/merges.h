// The node's side of a merge: which segments to merge next, merging them, and putting the result in
// their place. When to do so, and claiming the work among the nodes, is the merge job's business.
//
// Threads: any. A merge holds the write gate only while it installs.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "server/state/lease_renewer.h"
#include "server/state/segment_writer.h"
#include "storage/merge/merge_policy.h"

namespace korvel::storage {
class SegmentReader;
}

namespace korvel::server {

class Units;

class Merges {
 public:
  // `cas` and `renewer` are nullptr without a bucket.
  Merges(const EngineOptions& options, const base::Clock& clock, storage::StorageDb& storage,
         ServerMetrics& metrics, CasState* cas, Units& units, ViewTable& views,
         Publisher& publisher, Reconciler& reconciler, LeaseRenewer* renewer,
         SegmentWriter& segments);

  // None when there is nothing to merge outside the time buckets that are still being sealed into.
  Result<std::optional<storage::MergePlan>> plan_merge(const NamespaceView& view) const;

  // The inputs must be resident. It succeeds without effect when one of them is no longer listed,
  // before or after the work, and when they turn out to be too much for one segment: the next plan
  // is another one then. NotWriter when another node has become the writer meanwhile.
  Status execute_merge(const storage::MergePlan& plan);

  // Around the merges of a namespace that this node does not write; both need a bucket. The first
  // takes its lease and returns the view to plan on. The second gives the lease back, unless the
  // node has come to write the namespace. The renewer may do so sooner: a merge that installs then
  // takes it again.
  Result<SharedView> borrow_lease(const std::string& name);
  Status return_lease(const std::string& name);

  // `claim_key` names the set of inputs.
  void record_merge_failure(const std::string& claim_key, std::chrono::nanoseconds back_off);
  bool merge_backed_off(const std::string& claim_key);

 private:
  using Readers = std::span<const std::unique_ptr<storage::SegmentReader>>;

  // None when the inputs are too much for one segment.
  Result<std::optional<NewSegment>> merge(const NamespaceView& view, const storage::MergePlan& plan,
                                          std::span<const SealedSegment> inputs);
  // None when it is too much for one segment; later plans go by what each input holds then.
  Result<std::optional<storage::SegmentLoad>> load_together(std::span<const SealedSegment> inputs,
                                                            Readers readers);
  Result<vector::VectorSet> vectors_of(std::span<const SealedSegment> inputs) const;
  Result<NewSegment> merge_in_memory(const storage::MergePlan& plan, Readers readers,
                                     vector::VectorSet vectors);
  Result<NewSegment> merge_streaming(const storage::MergePlan& plan, Readers readers,
                                     vector::VectorSet vectors);
  void count_merge(uint64_t doc_count);
  Status install_merged(const storage::MergePlan& plan, const SealedSegment& merged);
  Status release_unless_written(const WriteGate& gate);

  const EngineOptions& options_;
  const base::Clock& clock_;
  storage::StorageDb& storage_;
  ServerMetrics& metrics_;
  CasState* const cas_;
  Units& units_;
  ViewTable& views_;
  Publisher& publisher_;
  Reconciler& reconciler_;
  LeaseRenewer* const renewer_;
  SegmentWriter& segments_;

  // Of segments that were too much for one merge; others are planned as if they held nothing.
  mutable std::mutex loads_mutex_;
  std::unordered_map<storage::SegmentRef, storage::SegmentLoad> known_loads_;

  std::mutex failures_mutex_;
  std::map<std::string, std::chrono::nanoseconds> backed_off_until_;  // by claim key
};

}  // namespace korvel::server
