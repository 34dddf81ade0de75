// Queries between their wire messages and the node's own records. No conversion fails: an unknown
// number in a request stands for the default.
//
// Functions without state; any thread may call them.
#pragma once

#include "korvel/v1/query.pb.h"
#include "server/query/query_outcome.h"
#include "server/query/query_params.h"

namespace korvel::server::service {

// `vector_text` and `ids_only` are left to the handlers.
QueryParams to_query_params(const v1::QueryRequest& request, base::RequestBudget& budget);
// The variant's text and scoring, with all else from the request.
QueryParams to_query_params(const v1::MultiQueryRequest& request, const v1::QueryVariant& variant,
                            base::RequestBudget& budget);

void fill_version(const index::DocVersionId& version, v1::DocVersionId& wire);
void fill_hit(MaterializedHit hit, v1::Hit& wire);
// Of the pairs in a stream, so never unspecified.
v1::IdOrder to_wire_order(IdOrder order);
v1::Receipt to_wire_receipt(const Receipt& receipt);
v1::QueryResponse to_query_response(QueryOutcome outcome);

}  // namespace korvel::server::service
