// The bulk path: the ids and scores of all matches of a query, unit by unit. Nothing is ranked, no
// text is read, and no more than one unit's pairs are held at a time.
//
// Threads: a stream runs on its caller's.
#pragma once

#include <string>
#include <vector>

#include "base/function_ref.h"
#include "server/common/server_error.h"
#include "server/query/query_outcome.h"
#include "server/query/query_params.h"

namespace korvel::server {

struct SearchTarget;

struct IdScore {
  std::string doc_id;  // empty for a document without one
  float score = 0;

  friend bool operator==(const IdScore&, const IdScore&) = default;
};

// Takes the next pairs, which may be none. False: the receiver wants no more.
using IdScoreSink = base::FunctionRef<bool(std::vector<IdScore> pairs)>;

struct StreamOutcome {
  IdOrder order = IdOrder::DocnoAscending;
  Receipt receipt{};
};

namespace run {

// The order that the pairs of this query come in, if it is not refused.
constexpr IdOrder stream_order(const QueryParams& params) {
  return params.k == 0 || params.id_order == IdOrder::DocnoAscending ? IdOrder::DocnoAscending
                                                                     : IdOrder::ScoreDescending;
}

// Each unit's matches in docno order. The vector leg and the sparse leg play no part.
Result<Receipt> stream_matches(const SearchTarget& target, const QueryParams& params,
                               IdScoreSink sink);

}  // namespace run
}  // namespace korvel::server
