// The first phase of a distributed query: one set of statistics over all sealed segments, for all
// nodes to score with. What this node doesn't hold comes from the cache, or else from the peers.
//
// Threads: any number of queries at once; each blocks its caller.
#pragma once

#include "index/score.h"
#include "server/fanout/prepared_query.h"

namespace korvel::server::fanout {

class LateHydrations;
class Peers;
class SegmentStatsCache;

// StatsUnresolved when nobody can tell of some segment: scores from a part would differ in silence.
// If those are few, they are fetched for the next query.
Result<index::PinnedStats> pin_statistics(PreparedQuery& query, Peers& peers,
                                          SegmentStatsCache& cache, LateHydrations& hydrations);

}  // namespace korvel::server::fanout
