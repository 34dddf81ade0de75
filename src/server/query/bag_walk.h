// The best k documents of one unit for a bag of terms. The walk goes through the docnos and passes
// over every range whose block bounds can't reach the k-th best score so far; under proximity
// scoring also over every document whose own frequencies can't. Clients see its counters and its
// bound in the receipt, so each step it takes is part of the contract.
//
// Threads: any.
#pragma once

#include <optional>

#include "coordinator/unit_outcome.h"
#include "coordinator/unit_query.h"
#include "server/query/scoring_terms.h"
#include "server/query/unit_filter.h"

namespace korvel::server::query {

// The hits have no passages. `filter` is nullptr when every document passes; documents that score
// below `floor` are left out.
IndexResult<coordinator::UnitOutcome> collect_bag_hits(const coordinator::UnitQuery& plan,
                                                       const ScoringTerms& terms,
                                                       const QueryUnit& unit,
                                                       const FilterSet* filter,
                                                       std::optional<double> floor);

}  // namespace korvel::server::query
