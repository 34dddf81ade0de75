#include "vector/ivf/ivf_shortlist.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <tuple>

#include "base/total_order.h"
#include "vector/ivf/ivf_lanes.h"
#include "vector/ivf/open_choice.h"
#include "vector/ivf/rabitq_scan.h"

namespace korvel::vector {
namespace {

// Bounds the relative rounding error of turning a sum into a rank, which takes fewer than 16 float
// operations.
constexpr float RANK_ROUNDING = 16 * ROUNDING;

// Added to every error bound: it covers what underflow to subnormal numbers loses, which no
// relative bound does, and is too small to widen the bound of an ordinary rank.
constexpr float LEAST_UNCERTAINTY = 1e-36F;

// Arrays are padded to whole blocks of codes, so that the loops over them need no remainder step.
constexpr size_t PADDING = OpenChoice::PADDING;
static_assert(PADDING == RabitqCodes::BLOCK);

// What the bounds below are made of, beside ROUNDING. A 64-bit operation is off by 2^-53 of its
// result at most, and products of two floats are exact in 64 bits. So a dot product of `dim` terms
// is off by dim * 2^-53 times the two norms, whatever the order of its sum.

// The inner product with the centroid: its sum here, and the defined one in another order, which is
// 2^-52 in all, and as much again in reserve. The centroid is no longer than query and residual
// together.
constexpr double CENTROID_PRODUCT_ROUNDING = 0x1p-51;
// Each of the `dim` components of a rotated vector is a dot product with a row of length 1. Three
// vectors are rotated: the query, the centroid, and in the defined estimate their difference. Their
// norms add up to no more than 2 (query + residual).
constexpr double ROTATIONS_ROUNDING = 0x1p-52;
// A quotient of floats that is subnormal is off by half of the least float, 2^-149, at most. Four
// times that.
constexpr double SUBNORMAL_QUOTIENT = 0x1p-148;
// The sum of up to 2^16 sizes, which loses 2^-24 of itself with each of them.
constexpr double SUM_OF_SIZES_ROUNDING = 0x1p-8;

// What the ranks within one leaf need of the query and that leaf's centroid.
struct LeafTerms {
  double query_dot_centroid;
  float residual_square;
  float residual_total;  // of the sizes of its components

  // The squares of tiny components underflow to 0; the constant keeps this an upper bound.
  double residual_norm() const { return std::sqrt(double{residual_square} + 1e-30); }
};

// Ranks order candidates as their estimated scores do: they are these scores without what all
// candidates share or what leaves the order alone.
struct RankTerms {
  VectorMetric metric;
  float query_dot_centroid;
  float query_dot_centroid_size;
  float query_square;
  float scale;        // of sums
  float uncertainty;  // of scaled sums
  float least_uncertainty;
};

}  // namespace
}  // namespace korvel::vector

#define KORVEL_SIMD_LOOPS "vector/ivf/ivf_rank_loops.h"
#include "vector/simd/simd_variants.h"

namespace korvel::vector {
namespace {

// One search: run() chooses by the one-bit codes, and among those by the eight-bit codes. Either
// choice ranks all candidates roughly and settles what the ranks make certain. For the few at the
// edge, decide() works out the exact estimates; the one-bit choice first ranks them more closely,
// since its exact estimates take a rotation for each leaf.
//
// Candidates are numbered from leaf to leaf in the order in which they were found.
class Search {
 public:
  Search(const CentroidModel& model, const RabitqSpace& space, const RotatedCentroids& centroids,
         std::span<const float> query, std::span<const ProbedLeaf> leaves)
      : model_(model),
        space_(space),
        centroids_(centroids),
        query_(query),
        dim_(query.size()),
        leaves_(leaves),
        query_norm_(norm(query)),
        rotated_query_(centroids.padded_dim()),
        residual_(centroids.padded_dim()),
        exact_(leaves.size()) {
    space.rotation.apply(query, std::span(rotated_query_).first(query.size()));
    starts_.reserve(leaves.size() + 1);
    starts_.push_back(0);
    for (const ProbedLeaf& leaf : leaves)
      starts_.push_back(starts_.back() + static_cast<uint32_t>(leaf.candidates()));
  }

  std::optional<std::vector<Contender>> run(uint64_t head, uint64_t window) {
    // A zero query has no direction, so its cosines can't be ranked by bounds.
    if (model_.metric == VectorMetric::Cosine && query_norm_ == 0) return std::nullopt;
    std::vector<uint32_t> chosen;
    if (head < starts_.back()) {
      if (!choose_by_one_bit(head, chosen)) return std::nullopt;
    } else {
      chosen.resize(starts_.back());
      std::iota(chosen.begin(), chosen.end(), 0);
    }
    return choose_by_eight_bits(places_of(chosen), window);
  }

 private:
  std::vector<IvfPlace> places_of(std::span<const uint32_t> candidates) const {
    std::vector<IvfPlace> places;
    places.reserve(candidates.size());
    uint32_t slot = 0;
    for (const uint32_t candidate : candidates) {
      while (starts_[slot + 1] <= candidate) ++slot;
      places.push_back({slot, leaves_[slot].entry_of(candidate - starts_[slot])});
    }
    return places;
  }

  RankTerms terms_for(const LeafTerms& leaf) const {
    const double residual_norm = leaf.residual_norm();
    const double products = query_norm_ * (query_norm_ + residual_norm);
    // The quotient of a code's factors is multiplied by a sum that is no larger than this norm.
    const double slope_lost = residual_norm * SUBNORMAL_QUOTIENT;
    return {.metric = model_.metric,
            .query_dot_centroid = static_cast<float>(leaf.query_dot_centroid),
            .query_dot_centroid_size = static_cast<float>(std::abs(leaf.query_dot_centroid)),
            .query_square = static_cast<float>(query_norm_ * query_norm_),
            .scale = 1,
            .uncertainty = LEAST_UNCERTAINTY,
            .least_uncertainty =
                static_cast<float>(products * dim_ * CENTROID_PRODUCT_ROUNDING + slope_lost) +
                LEAST_UNCERTAINTY};
  }

  // Makes the rotated residual of the query and returns what the ranks by one-bit codes need.
  RankTerms enter_leaf(const ProbedLeaf& leaf) {
    LeafTerms leaf_terms;
    const std::span<const float> centroid = model_.leaf_centroid(leaf.id);
    KORVEL_SIMD_CALL(compare_with_centroid(query_.data(), centroid.data(), query_.size(),
                                           residual_.data(), leaf_terms));
    const float sizes = KORVEL_SIMD_CALL(subtract_rotated(
        rotated_query_.data(), centroids_[leaf.id].data(), residual_.size(), residual_.data()));
    // Both vectors were rotated and rounded, and not their rounded difference. What rounding that
    // leaves out is as long after the rotation as before, up to the errors of the matrix, and its
    // components add up to at most the root of the dimension times that.
    const double residual_norm = leaf_terms.residual_norm();
    const double lost = 2 * std::sqrt(dim_) * residual_norm +
                        dim_ * dim_ * ROTATIONS_ROUNDING / ROUNDING * (query_norm_ + residual_norm);
    residual_error_ = 1.01F * ROUNDING * (sizes + static_cast<float>(lost));
    RankTerms terms = terms_for(leaf_terms);
    terms.scale = static_cast<float>(space_.inv_sqrt_dim);
    return terms;
  }

  // Ranks blocks of codes. False if there are no bounds for them.
  static bool rank(std::span<const RabitqCodes::Factors> factors, std::span<const float> sums,
                   const RankTerms& terms, float* ranks, float& error) {
    const float largest =
        KORVEL_SIMD_CALL(rank_codes(factors.data(), factors.size(), sums.data(), terms, ranks));
    error = std::max(error, largest);
    return largest < std::numeric_limits<float>::infinity();
  }

  bool choose_by_one_bit(size_t head, std::vector<uint32_t>& chosen) {
    OpenChoice open{.ranks = {}, .candidates = {}, .missing = head};
    open.ranks.reserve(padded(starts_.back()));
    RabitqScan scan;
    std::vector<float> sums;
    for (size_t slot = 0; slot < leaves_.size(); ++slot) {
      const ProbedLeaf& probed = leaves_[slot];
      const IvfLeaf& leaf = *probed.leaf;
      sums.resize(padded(leaf.size()));
      open.ranks.resize(starts_[slot] + sums.size());
      float* const ranks = &open.ranks[starts_[slot]];
      RankTerms terms = enter_leaf(probed);
      scan.set_query(residual_);
      scan.sum(leaf.rabitq, sums);
      terms.uncertainty += terms.scale * (scan.error() + residual_error_);
      if (!rank(leaf.rabitq.factor_blocks(), sums, terms, ranks, open.error)) return false;
      if (probed.admitted) {
        for (uint32_t i = 0; i < probed.candidates(); ++i) ranks[i] = ranks[probed.entry_of(i)];
      }
    }
    open.number_candidates(starts_.back());
    open.settle(chosen);
    if (open.missing > 0) {
      refine(open);
      open.settle(chosen);
    }
    if (open.missing > 0)
      decide(open, places_of(open.candidates), &LeafQuery::one_bit_estimate, chosen);
    // Most are in order already.
    const auto rest = std::ranges::is_sorted_until(chosen);
    std::sort(rest, chosen.end());
    std::inplace_merge(chosen.begin(), rest, chosen.end());
    return true;
  }

  // Ranks the candidates again by sums of the values themselves, unless these give no bounds.
  void refine(OpenChoice& open) {
    const std::vector<IvfPlace> places = places_of(open.candidates);
    OpenChoice refined{.ranks = {}, .candidates = {}, .missing = open.missing};
    RankTerms terms{};
    for (size_t i = 0; i < places.size(); ++i) {
      const ProbedLeaf& probed = leaves_[places[i].leaf_slot];
      if (i == 0 || places[i].leaf_slot != places[i - 1].leaf_slot) {
        terms = enter_leaf(probed);
        terms.uncertainty += terms.scale * residual_error_;
      }
      const uint32_t entry = places[i].entry_index;
      RabitqCodes::Factors factors;
      factors.set(0, probed.leaf->rabitq.factors(entry));
      const std::vector<uint64_t> signs = probed.leaf->rabitq.words(entry);
      float sums[PADDING] = {};
      sums[0] = static_cast<float>(
          KORVEL_SIMD_CALL(signed_sum(residual_.data(), signs.data(), residual_.size())));
      float ranks[PADDING];
      if (!rank({&factors, 1}, sums, terms, ranks, refined.error)) return;
      refined.push_back(ranks[0], open.candidates[i]);
    }
    open = std::move(refined);
  }

  // Chooses by the exact estimates. `places` are those of the candidates.
  void decide(const OpenChoice& open, std::span<const IvfPlace> places,
              ScoreEstimate (LeafQuery::*estimate)(const IvfLeaf&, size_t),
              std::vector<uint32_t>& chosen) {
    std::vector<std::tuple<int64_t, uint32_t, uint32_t>> order;
    for (size_t i = 0; i < places.size(); ++i) {
      const auto [slot, entry] = places[i];
      const IvfLeaf& leaf = *leaves_[slot].leaf;
      const double score = (exact(slot).*estimate)(leaf, entry).score;
      order.emplace_back(~base::total_order_key(score), leaf.entries[entry].record_index,
                         open.candidates[i]);
    }
    std::ranges::sort(order);
    for (size_t i = 0; i < open.missing; ++i) chosen.push_back(std::get<2>(order[i]));
  }

  LeafQuery& exact(uint32_t slot) {
    if (!exact_[slot])
      exact_[slot].emplace(space_, query_, query_norm_, model_.leaf_centroid(leaves_[slot].id));
    return *exact_[slot];
  }

  std::optional<std::vector<Contender>> choose_by_eight_bits(const std::vector<IvfPlace>& places,
                                                             size_t window) {
    OpenChoice open{.ranks = {}, .candidates = {}, .missing = window};
    std::vector<double> limits;
    if (!rank_by_eight_bits(places, open, limits)) return std::nullopt;
    std::vector<uint32_t> chosen;
    open.settle(chosen);
    if (open.missing > 0) {
      std::vector<IvfPlace> open_places;
      for (const uint32_t number : open.candidates) open_places.push_back(places[number]);
      decide(open, open_places, &LeafQuery::eight_bit_estimate, chosen);
    }
    std::vector<Contender> contenders;
    contenders.reserve(chosen.size());
    for (const uint32_t number : chosen) contenders.push_back({places[number], limits[number]});
    std::ranges::make_heap(contenders, {}, &Contender::limit);
    return contenders;
  }

  // What the exact score of a vector can reach, by its eight-bit code and the rough sum with that.
  // Half a step for each component is what the code leaves out; `sizes` is what that is multiplied
  // by. The factors were narrowed to floats: the product with the centroid, which is no larger than
  // both norms squared, and the vector's norm lose ROUNDING of themselves each, and what is
  // subnormal loses less than the last term.
  double limit_of(const I8Factors& factors, double sum, double query_dot_centroid,
                  double sizes) const {
    const double vector_norm = factors.vector_norm;
    if (!(vector_norm >= 1e-30 && vector_norm <= 1e30))
      return std::numeric_limits<double>::infinity();
    const double norms = query_norm_ + vector_norm;
    const ScoreEstimate limited = to_score_space(
        model_.metric,
        {.score = factors.residual_dot_centroid + query_dot_centroid + factors.scale * sum,
         .bound = 0.5 * factors.scale * sizes + 2 * ROUNDING * norms * norms +
                  SUBNORMAL_LOST * (1 + sizes)},
        query_norm_, vector_norm);
    return limited.score + limited.bound;
  }

  // Numbers the places instead of the candidates. `limits` are those of their exact scores.
  bool rank_by_eight_bits(std::span<const IvfPlace> places, OpenChoice& open,
                          std::vector<double>& limits) {
    std::vector<const int8_t*> codes(places.size());
    std::vector<RabitqCodes::Factors> factors;
    for (size_t i = 0; i < places.size(); ++i) {
      const IvfLeaf& leaf = *leaves_[places[i].leaf_slot].leaf;
      codes[i] = leaf.i8_code(places[i].entry_index).data();
      __builtin_prefetch(&leaf.entries[places[i].entry_index].i8);
    }
    const size_t roundings = KORVEL_SIMD_CALL(code_product_roundings(dim_));
    std::vector<float> sums(places.size() + PADDING);
    open.ranks.resize(places.size() + PADDING);
    limits.resize(places.size());
    for (size_t begin = 0; begin < places.size();) {
      const uint32_t slot = places[begin].leaf_slot;
      size_t end = begin + 1;
      while (end < places.size() && places[end].leaf_slot == slot) ++end;
      LeafTerms leaf_terms;
      KORVEL_SIMD_CALL(compare_with_centroid(query_.data(),
                                             model_.leaf_centroid(leaves_[slot].id).data(), dim_,
                                             residual_.data(), leaf_terms));
      KORVEL_SIMD_CALL(code_products(residual_.data(), dim_, &codes[begin], end - begin,
                                     places.size() - begin, &sums[begin]));
      const float sum_error = 1.01F * ROUNDING * static_cast<float>(roundings) * CODE_SIZE_MAX *
                              leaf_terms.residual_total;
      RankTerms terms = terms_for(leaf_terms);
      terms.uncertainty += sum_error;
      factors.assign(padded(end - begin) / PADDING, {});
      for (size_t i = begin; i < end; ++i) {
        const I8Factors& i8 = leaves_[slot].leaf->entries[places[i].entry_index].i8;
        factors[(i - begin) / PADDING].set((i - begin) % PADDING,
                                           {i8.scale, 1, i8.vector_norm, i8.residual_dot_centroid});
      }
      if (!rank(factors, std::span(sums).subspan(begin), terms, &open.ranks[begin], open.error))
        return false;
      // limit_of() takes half a step for each unit of this. So what is off by whole steps counts
      // twice: the rough sum, and what the step lost when it was narrowed to a float, for a code is
      // no longer than CODE_SIZE_MAX times the root of the dimension. The latter twice again, in
      // reserve.
      const double sizes = (1 + SUM_OF_SIZES_ROUNDING) * leaf_terms.residual_total +
                           2 * double{sum_error} +
                           4 * ROUNDING * CODE_SIZE_MAX * std::sqrt(dim_) *
                               (query_norm_ + leaf_terms.residual_norm());
      for (size_t i = begin; i < end; ++i) {
        const IvfLeaf& leaf = *leaves_[slot].leaf;
        limits[i] = limit_of(leaf.entries[places[i].entry_index].i8, sums[i],
                             leaf_terms.query_dot_centroid, sizes);
      }
      begin = end;
    }
    open.number_candidates(places.size());
    return true;
  }

  static constexpr float CODE_SIZE_MAX = 128;
  static constexpr double SUBNORMAL_LOST = 0x1p-140;

  const CentroidModel& model_;
  const RabitqSpace& space_;
  const RotatedCentroids& centroids_;
  std::span<const float> query_;
  size_t dim_;
  std::span<const ProbedLeaf> leaves_;
  double query_norm_;
  std::vector<float> rotated_query_;
  std::vector<uint32_t> starts_;  // of each leaf's candidates
  std::vector<float> residual_;   // of the query to the leaf at hand
  float residual_error_ = 0;
  std::vector<std::optional<LeafQuery>> exact_;
};

}  // namespace

RotatedCentroids::RotatedCentroids(const CentroidModel& model, const Rotation& rotation)
    : padded_dim_((size_t{model.dim} + 63) / 64 * 64), values_(model.leaf_count() * padded_dim_) {
  for (uint32_t leaf = 0; leaf < model.leaf_count(); ++leaf)
    rotation.apply(model.leaf_centroid(leaf),
                   std::span(values_).subspan(leaf * padded_dim_, model.dim));
}

std::optional<std::vector<Contender>> shortlist(const CentroidModel& model,
                                                const RabitqSpace& space,
                                                const RotatedCentroids& rotated_centroids,
                                                std::span<const float> query,
                                                std::span<const ProbedLeaf> leaves, uint64_t head,
                                                uint64_t window) {
  return Search(model, space, rotated_centroids, query, leaves).run(head, window);
}

}  // namespace korvel::vector
