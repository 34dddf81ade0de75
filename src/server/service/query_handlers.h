// The four methods of DataService that search. All refuse on a node without the query role.
//
// Threads: any number of calls at once; each blocks its caller.
#pragma once

#include "proto/server/services.h"
#include "server/common/error_status.h"
#include "server/fanout/query_coordinator.h"

namespace korvel::server {

class Engine;
class ModelHost;

class QueryHandlers {
 public:
  using Frames = proto::ResponseStream<v1::QueryStreamResponse>;

  QueryHandlers(Engine& engine, const ModelHost& models)
      : engine_(engine), models_(models), coordinator_(engine) {}

  CallResult<void> query(const v1::QueryRequest& request, v1::QueryResponse& response,
                         base::RequestBudget& budget);
  CallResult<void> query_stream(const v1::QueryStreamRequest& request, Frames& frames,
                                base::RequestBudget& budget);
  // The variants run one after the other; the first that fails ends the call.
  CallResult<void> multi_query(const v1::MultiQueryRequest& request,
                               v1::MultiQueryResponse& response, base::RequestBudget& budget);
  // On this node's own data, under one permit, without the result cache and the models. A query
  // that fails has its error in its place.
  CallResult<void> batch_query(const v1::BatchQueryRequest& request,
                               v1::BatchQueryResponse& response, base::RequestBudget& budget);

 private:
  CallResult<QueryOutcome> run_with_models(const v1::QueryRequest& request,
                                           base::RequestBudget& budget);
  CallResult<void> stream_hits(const v1::QueryRequest& request, Frames& frames,
                               base::RequestBudget& budget);
  CallResult<void> stream_ids(const v1::QueryRequest& request, Frames& frames,
                              base::RequestBudget& budget);

  Engine& engine_;
  const ModelHost& models_;
  fanout::QueryCoordinator coordinator_;
};

}  // namespace korvel::server
