// What a node does for the coordinator of a query: it runs a plan on units that it holds, tells
// the statistics of segments, and reads the documents of winners. It opens only the units asked
// for and fetches none. A unit or a document that fails is a part of the answer, never an error.
// What is gathered for an answer is charged to the budget first; once that is over, the answer is
// no good.
//
// Threads: any number of calls at once; each blocks its caller and takes no engine-call permit.
#pragma once

#include <optional>
#include <span>

#include "coordinator/unit_query.h"
#include "server/common/server_error.h"
#include "server/fanout/peer_messages.h"
#include "server/view/query_unit.h"

namespace korvel::server {
class Engine;
struct NamespaceView;
namespace wire {
class SchemaCache;
}
}  // namespace korvel::server

namespace korvel::server::exec_service {

struct Work {
  const coordinator::UnitQuery& plan;
  const index::PinnedStats& stats;
  std::span<const coordinator::UnitDigest> units;
  std::optional<double> floor;  // a score that k hits have reached already
};

// An outcome or a failure for each unit of the work, in its order. `opened` are units of `view`. A
// coordinator runs its own share with this too, so a unit answers the same wherever it runs.
Result<wire::ExecuteWorkResponse> run_work(Engine& engine, const NamespaceView& view,
                                           const OpenUnits& opened, const Work& work);

Result<wire::ExecuteWorkResponse> execute_work(
    Engine& engine, wire::SchemaCache& schemas, const wire::ExecuteWorkRequest& request,
    base::RequestBudget& budget = base::RequestBudget::unlimited());
// A segment that can't be read here has no entry.
Result<wire::ResolveStatsResponse> resolve_stats(
    Engine& engine, const wire::ResolveStatsRequest& request,
    base::RequestBudget& budget = base::RequestBudget::unlimited());
Result<wire::MaterializeDocsResponse> materialize_docs(
    Engine& engine, const wire::MaterializeDocsRequest& request,
    base::RequestBudget& budget = base::RequestBudget::unlimited());

}  // namespace korvel::server::exec_service
