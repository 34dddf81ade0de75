// The vector leg and the sparse leg on one unit: the tail's indexes in memory, or the generations
// that a segment's record names. A unit without the channel has no hits.
//
// Threads: any number at once.
#pragma once

#include <cstdint>
#include <expected>
#include <span>
#include <string>
#include <vector>

#include "coordinator/unit_outcome.h"
#include "index/impact.h"
#include "server/query/best_hits.h"
#include "server/query/prober_cache.h"
#include "server/query/unit_filter.h"
#include "server/view/query_unit.h"

namespace korvel::server::query {

struct ChannelSearch {
  const QueryUnit& unit;
  const UnitCells& cells;
  const FilterSet* admitted;  // applied before the cut to k; nullptr: all documents
  uint64_t k;
  // For units whose hits are merged and cut to k: what can't be among these may be left out of the
  // vector leg. nullptr: each unit gives its own k best.
  SharedThreshold* vector_threshold = nullptr;
};

// Best first. The error is the text for the unit's failure: the stage, and what went wrong in it.
using ChannelHits = std::expected<std::vector<coordinator::ChannelHit>, std::string>;

// A partitioned index is searched in `nprobe` leaves only, so under a filter it may give fewer than
// k hits though more documents pass.
ChannelHits search_vectors(const ChannelSearch& search, std::span<const float> query,
                           uint64_t nprobe, ProberCache& probers);

ChannelHits search_impacts(const ChannelSearch& search, std::span<const index::SparseTerm> terms);

}  // namespace korvel::server::query
