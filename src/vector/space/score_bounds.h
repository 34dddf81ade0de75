// Narrows many vectors down to those that may be the best for a query, without their exact scores:
// sums in 32 bits take half the time, and their error has a proven bound. Who wants the best
// works out the exact scores of what is left.
//
// A function without state; any thread may call it.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "vector/space/vector_metric.h"

namespace korvel::vector {

// The numbers, ascending, of vectors among which are the `k` with the highest scores, those of
// equal scores by their numbers. `stored` holds vectors of the query's length end to end. When `k`
// is no small part of them, these are all.
std::vector<uint32_t> possible_best(VectorMetric metric, std::span<const float> query,
                                    std::span<const float> stored, uint64_t k);

}  // namespace korvel::vector
