// The way of a query through the node, behind the handlers: the role check, the model legs, the
// result cache, the run and the reranking. Whatever fails comes back as the status for the client.
//
// Threads: any number of queries at once; each blocks its caller.
#pragma once

#include <string_view>

#include "server/common/error_status.h"
#include "server/common/server_error.h"
#include "server/query/local_run.h"
#include "server/query/query_outcome.h"
#include "server/query/query_params.h"

namespace korvel::server {

class Engine;
class ModelHost;

namespace fanout {
class QueryCoordinator;
}

namespace service {

// Refuses on a node without the query role, and names the nodes that have it.
CallResult<void> require_query_role(Engine& engine);

// Turns `vector_text` into the query's vector, and has a sparse query expanded where the node has a
// model for that.
CallResult<void> apply_model_legs(const ModelHost& models, QueryParams& params,
                                  std::string_view vector_text);

// From the result cache, or else run, reranked and cached. With live peers the run is the
// coordinator's; without, it is this node's alone, under an engine-call permit.
CallResult<QueryOutcome> run_query(Engine& engine, const ModelHost& models,
                                   fanout::QueryCoordinator& coordinator, QueryParams params);

// For run::run_local, with a view of the caller's choice.
RunContext run_context(Engine& engine);

// The ids-only run, which takes no permit; see run::stream_query. Its pairs come in
// run::stream_order(params).
Result<StreamOutcome> stream_query(Engine& engine, const QueryParams& params, IdScoreSink sink);

}  // namespace service
}  // namespace korvel::server
