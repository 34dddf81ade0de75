// The documents of a unit that hold any term of a query, found a block of postings at a time.
//
// Threads: any, each with a ranker or terms of its own.
#pragma once

#include <cstdint>
#include <vector>

#include "server/query/match_ranker.h"

namespace korvel::server::query {

// Ascending.
IndexResult<std::vector<uint32_t>> union_docnos(const ScoringTerms& terms, const QueryUnit& unit);

// Counts them all, and offers the ranker those that a rough bound leaves a chance. The terms must
// be bounded by their frequencies.
IndexResult<uint64_t> rank_union(MatchRanker& ranker);

}  // namespace korvel::server::query
