// What an Engine owns, in the order in which it is built. Each part refers to earlier ones only,
// and the threads come last, so that they have ended before anything that they use is destroyed.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "server/bucket/cas_state.h"
#include "server/bucket/membership.h"
#include "server/query/prober_cache.h"
#include "server/query/result_cache.h"
#include "server/residency/part_mounts.h"
#include "server/residency/residency.h"
#include "server/state/engine.h"
#include "server/state/merges.h"
#include "server/state/namespaces.h"
#include "server/state/root_refresh.h"
#include "server/state/writer.h"
#include "server/view/units.h"

namespace korvel::server {

struct Engine::Parts {
  // `cas` is nullptr without a bucket.
  Parts(EngineOptions options, const base::Clock& clock, std::string node_id,
        std::shared_ptr<storage::StorageDb> storage, std::unique_ptr<CasState> cas,
        uint64_t checkpoint_generation);

  const Bucket* bucket() const { return cas ? &cas->bucket() : nullptr; }

  const EngineOptions options;
  const base::Clock& clock;
  const std::string node_id;
  const std::shared_ptr<storage::StorageDb> storage;
  ServerMetrics metrics;
  ResultCache result_cache;
  ProberCache prober_cache;

  // Every unique_ptr from here on is nullptr without a bucket.
  const std::unique_ptr<CasState> cas;
  const std::unique_ptr<Membership> membership;
  const std::unique_ptr<Residency> residency;
  const std::unique_ptr<PartMounts> mounts;  // and without a shared tier
  Units units;

  TailJournal journal;
  ViewTable views;
  Publisher publisher;
  DedupTable dedup;
  Reconciler reconciler;
  const std::unique_ptr<RootRefresh> refresh;
  const std::unique_ptr<LeaseRenewer> renewer;
  SegmentWriter segments;
  Seals seals;
  Writer writer;
  Namespaces namespaces;
  Merges merges;

  std::vector<JobHandle> jobs;
};

}  // namespace korvel::server
