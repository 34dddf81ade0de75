// Merges several rankings of documents into one: the legs of a hybrid query, or the variants of a
// MultiQuery.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "index/score.h"
#include "index/stored_document.h"

namespace korvel::coordinator {
struct MergedHits;
struct UnitQuery;
}  // namespace korvel::coordinator

namespace korvel::server::fusion {

enum class FusionMode : uint8_t {
  Rrf,     // sums reciprocal ranks; scores play no part
  Dbsf,    // sums the scores, each list's scaled to lie between 0 and 1
  Convex,  // the same with a weight for each list
};

// From the number in a request; unknown ones mean Rrf.
constexpr FusionMode fusion_mode_of(int32_t wire) {
  return wire == 2 ? FusionMode::Dbsf : wire == 3 ? FusionMode::Convex : FusionMode::Rrf;
}

struct RankedDocument {
  index::DocVersionId id;
  double score = 0;

  friend bool operator==(const RankedDocument&, const RankedDocument&) = default;
};

// Best first.
using RankedList = std::vector<RankedDocument>;

// At most `limit` documents; equal sums go by identity. `weights` count only when there is one for
// each list.
RankedList fuse(std::span<const RankedList> lists, FusionMode mode, std::span<const double> weights,
                uint64_t limit);

struct Winner {
  index::ScoredHit hit;  // as the text leg has it, but for its final score
  bool matches_text;     // else it has neither passages nor a docno
};

// The final ranking of a query, from the best hits of each of its legs. A single leg keeps its own
// scores.
std::vector<Winner> rank_winners(const coordinator::UnitQuery& plan, coordinator::MergedHits merged,
                                 FusionMode mode);

// The lowest becomes 0 and the highest 1. All become 1 when they are equal or one is infinite.
std::vector<double> min_max_normalize(std::vector<double> scores);

}  // namespace korvel::server::fusion
