// Answers a query together with the other live nodes: pins the statistics, has every unit searched,
// merges the hits, and fetches the winners' documents. docs/cluster.md tells the whole story.
//
// Threads: any number of queries at once. Each blocks its caller, on whose thread all its calls to
// peers are made and waited for. Lifetime: the engine outlives it.
#pragma once

#include <memory>

#include "server/fanout/late_hydrations.h"
#include "server/fanout/segment_stats_cache.h"
#include "server/query/query_outcome.h"

namespace korvel::server {
class Engine;
}

namespace korvel::server::fanout {

class Peers;
struct PreparedQuery;

class QueryCoordinator {
 public:
  // Reaches the peers over the network.
  explicit QueryCoordinator(Engine& engine);
  QueryCoordinator(Engine& engine, std::shared_ptr<Peers> peers);

  // A peer that fails is no error: its units go to others, and the receipt counts those that nobody
  // searched.
  Result<QueryOutcome> run_distributed(PreparedQuery query);

 private:
  Result<QueryOutcome> run(PreparedQuery query);

  Engine& engine_;
  const std::shared_ptr<Peers> peers_;
  SegmentStatsCache segment_stats_;
  LateHydrations hydrations_;
};

}  // namespace korvel::server::fanout
