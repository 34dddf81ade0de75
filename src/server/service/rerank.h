// Has a cross-encoder put the best hits of an answer in a new order. Its scores decide the order
// only: every hit keeps the score that it was found with.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "base/function_ref.h"
#include "server/common/server_error.h"
#include "server/query/query_outcome.h"

namespace korvel::server::service {

// As ModelHost::rerank: one score for each document, the highest the best.
using RerankScorer = base::FunctionRef<Result<std::vector<float>>(
    std::string_view query, std::span<const std::string_view> documents)>;

// Reorders the first `depth` hits, and then cuts the list to `k`. Equal scores keep their order,
// and a hit that scores NaN keeps its place.
Status rerank_outcome(RerankScorer scorer, uint64_t depth, uint64_t k, QueryOutcome& outcome);

}  // namespace korvel::server::service
