// The last phase of a distributed query. Units answer with scores and identities; only now are the
// documents read, and only those of the winners: here if this node holds the segment, else on the
// node that found the hit, else on the segment's other holders.
//
// Threads: any number of queries at once; each blocks its caller.
#pragma once

#include <vector>

#include "server/fanout/gathered.h"
#include "server/fanout/prepared_query.h"
#include "server/query/query_outcome.h"

namespace korvel::server::fanout {

class Peers;

// Adds to the gathered documents those that peers have of the winners. No failure is an error.
void fetch_winner_documents(PreparedQuery& query, std::span<const index::ScoredHit> winners,
                            Peers& peers, Gathered& gathered);

// A hit for every winner. One whose document was not shipped and can't be read here goes without
// id, text and fields, and is counted in the receipt. Fails only when the query's budget is over.
Result<std::vector<MaterializedHit>> materialize_winners(const PreparedQuery& query,
                                                         std::vector<index::ScoredHit> winners,
                                                         ShippedDocuments& shipped,
                                                         storage::TextSource* texts,
                                                         Receipt& receipt);

}  // namespace korvel::server::fanout
