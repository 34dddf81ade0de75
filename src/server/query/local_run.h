// Answers a query from what this node holds of one view of a namespace. Neither the result cache
// nor the models take part: that is the business of the query core.
//
// Threads: any number of runs at once; each blocks its caller.
#pragma once

#include <cstdint>

#include "base/limits.h"
#include "server/common/server_error.h"
#include "server/query/id_stream.h"
#include "server/query/query_outcome.h"
#include "server/query/query_params.h"

namespace korvel::storage {
class StorageDb;
}

namespace korvel::server {

struct NamespaceView;
class ProberCache;
class ResultCache;
class Units;

// What a run needs of its node.
struct RunContext {
  Units& units;
  ProberCache& probers;
  const base::Limits& limits;
  uint64_t default_nprobe;
  // For the figures of `explain`.
  storage::StorageDb& storage;
  const ResultCache& results;
};

namespace run {

// What is refused before the namespace is even looked up. The runs check it again.
Status check_top_k(const QueryParams& params, const base::Limits& limits);
Status check_stream_params(const QueryParams& params, const base::Limits& limits);

Result<QueryOutcome> run_local(const RunContext& node, const NamespaceView& view,
                               const QueryParams& params);

// The ids and scores alone: with a `k` the best so many in one list, else every match of the text
// leg, one list a unit. What the sink was given before an error stays given.
Result<StreamOutcome> stream_query(const RunContext& node, const NamespaceView& view,
                                   const QueryParams& params, IdScoreSink sink);

}  // namespace run
}  // namespace korvel::server
