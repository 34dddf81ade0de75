// The second phase of a distributed query: runs the plan on every unit. A segment goes to its
// holders one a round until one of them answers for it, and last of all to this node. The tail goes
// to the writer. What nobody answers for is left out, which is no error.
//
// Threads: any number of queries at once; each blocks its caller.
#pragma once

#include "index/score.h"
#include "server/fanout/gathered.h"
#include "server/fanout/prepared_query.h"

namespace korvel::server::fanout {

class LateHydrations;
class Peers;

Result<Gathered> run_rounds(Engine& engine, PreparedQuery& query, const index::PinnedStats& stats,
                            Peers& peers, LateHydrations& hydrations);

}  // namespace korvel::server::fanout
