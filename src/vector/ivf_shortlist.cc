#include "vector/ivf_shortlist.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <tuple>

#include "base/total_order.h"
#include "vector/ivf_lanes.h"
#include "vector/rabitq_scan.h"

namespace korvel::vector {
namespace {

// How far a 32-bit operation may be off, in proportion to its result.
constexpr float ROUNDING = 0x1p-24F;

// More than all operations together that make a rank of a sum.
constexpr float RANK_ROUNDING = 16 * ROUNDING;

// Above what the smallest numbers lose by it, below what makes a difference.
constexpr float LEAST_UNCERTAINTY = 1e-36F;

// Arrays end with a whole vector of any processor.
constexpr size_t PADDING = 16;

constexpr float NEVER = -std::numeric_limits<float>::infinity();

constexpr size_t padded(size_t count) { return (count + PADDING - 1) / PADDING * PADDING; }

// A query and a centroid.
struct LeafTerms {
  double query_dot_centroid;
  float residual_square;
  float residual_total;  // of the sizes of its components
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

#define KORVEL_SIMD_LOOPS "vector/ivf_rank_loops.h"
#include "vector/simd_variants.h"

namespace korvel::vector {
namespace {

// Two ranks that are more than this many times their greatest error apart stand in their true
// order: twice, and some room for rounding the limits themselves.
constexpr float APART = 2.25F;

// Ranks and the candidates that have them, ascending.
class RankedCandidates {
 public:
  size_t size() const { return candidates_.size(); }
  float rank(size_t i) const { return ranks_[i]; }
  std::span<const uint32_t> candidates() const { return candidates_; }

  void push_back(float rank, uint32_t candidate) {
    ranks_.resize(candidates_.size());
    ranks_.push_back(rank);
    candidates_.push_back(candidate);
  }

  // Those of one leaf, whose first candidate has the number `first`.
  void append(std::span<const float> ranks, std::span<const uint32_t> chosen, uint32_t first) {
    const size_t before = size();
    ranks_.resize(before + chosen.size());
    candidates_.resize(before + chosen.size());
    for (size_t i = 0; i < chosen.size(); ++i) {
      ranks_[before + i] = ranks[chosen[i]];
      candidates_[before + i] = first + chosen[i];
    }
  }

  // The highest number that `count` ranks reach, at most as many as there are.
  float reached_by(size_t count) {
    ranks_.resize(padded(size()), NEVER);
    float low = 0;
    float high = 0;
    KORVEL_SIMD_CALL(find_range(ranks_.data(), size(), low, high));
    if (count_at_least(high) >= count) return high;
    // From here on `count` ranks reach `low`, and fewer reach `high`.
    for (;;) {
      const auto middle = static_cast<float>((double{low} + high) / 2);
      if (middle <= low || middle >= high) return low;
      const size_t reached = count_at_least(middle);
      (reached >= count ? low : high) = middle;
      if (reached == count) return low;
    }
  }

  void drop_below(float limit) {
    size_t kept = 0;
    for (size_t i = 0; i < size(); ++i) {
      ranks_[kept] = ranks_[i];
      candidates_[kept] = candidates_[i];
      kept += ranks_[i] >= limit ? 1 : 0;
    }
    ranks_.resize(kept);
    candidates_.resize(kept);
  }

 private:
  size_t count_at_least(float limit) const {
    return KORVEL_SIMD_CALL(count_at_least(ranks_.data(), ranks_.size(), limit));
  }

  std::vector<float> ranks_;
  std::vector<uint32_t> candidates_;
};

// Candidates are numbered from leaf to leaf in the order in which they were found.
class Search {
 public:
  Search(const CentroidModel& model, const RabitqSpace& space, const RotatedCentroids& centroids,
         std::span<const float> query, std::span<const ProbedLeaf> leaves)
      : model_(model),
        space_(space),
        centroids_(centroids),
        query_(query),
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

  std::optional<std::vector<IvfPlace>> run(uint64_t head, uint64_t window) {
    // Nothing has a direction in common with a query that has none.
    if (model_.metric == VectorMetric::Cosine && query_norm_ == 0) return std::nullopt;
    std::vector<uint32_t> chosen;
    if (head < starts_.back()) {
      if (!choose_by_one_bit(head, chosen)) return std::nullopt;
    } else {
      chosen.resize(starts_.back());
      std::iota(chosen.begin(), chosen.end(), 0);
    }
    return order_by_eight_bits(places_of(chosen), window);
  }

 private:
  // What is still open of a choice: so many of these candidates, whose ranks may be off by `error`.
  struct OpenChoice {
    RankedCandidates candidates;
    size_t missing;
    float error;
  };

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
    const auto residual_norm = std::sqrt(double{leaf.residual_square});
    const double products = query_norm_ * (query_norm_ + residual_norm);
    return {.metric = model_.metric,
            .query_dot_centroid = static_cast<float>(leaf.query_dot_centroid),
            .query_dot_centroid_size = static_cast<float>(std::abs(leaf.query_dot_centroid)),
            .query_square = static_cast<float>(query_norm_ * query_norm_),
            .scale = 1,
            .uncertainty = LEAST_UNCERTAINTY,
            .least_uncertainty =
                static_cast<float>(products * query_.size() * 0x1p-51) + LEAST_UNCERTAINTY};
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
    const double lost = 2 * std::sqrt(query_.size() * double{leaf_terms.residual_square});
    residual_error_ = 1.01F * ROUNDING * (sizes + static_cast<float>(lost));
    RankTerms terms = terms_for(leaf_terms);
    terms.scale = static_cast<float>(space_.inv_sqrt_dim);
    return terms;
  }

  // Ranks codes whose factors lie `stride` numbers apart. False if there are no bounds for them.
  static bool rank(const float* factors, size_t stride, std::span<const float> sums,
                   const RankTerms& terms, float* ranks, float& error) {
    const float largest =
        KORVEL_SIMD_CALL(rank_codes(factors, stride, sums.size(), sums.data(), terms, ranks));
    error = std::max(error, largest);
    return largest < std::numeric_limits<float>::infinity();
  }

  bool choose_by_one_bit(size_t head, std::vector<uint32_t>& chosen) {
    OpenChoice open{.candidates = {}, .missing = head, .error = 0};
    RabitqScan scan(query_.size());
    std::vector<float> sums;
    std::vector<float> ranks;
    std::vector<uint32_t> found;
    float reached = NEVER;  // by as many candidates as are missing
    for (size_t slot = 0; slot < leaves_.size(); ++slot) {
      const ProbedLeaf& probed = leaves_[slot];
      const IvfLeaf& leaf = *probed.leaf;
      if (slot + 1 < leaves_.size()) {
        const IvfLeaf& next = *leaves_[slot + 1].leaf;
        prefetch(next.rabitq_words.data(), std::span(next.rabitq_words).size_bytes());
        prefetch(next.entries.data(), std::span(next.entries).size_bytes());
      }
      sums.resize(leaf.size());
      ranks.resize(padded(leaf.size()));
      found.resize(padded(leaf.size()));
      RankTerms terms = enter_leaf(probed);
      scan.set_query(std::span(residual_).first(query_.size()));
      scan.sum(leaf.rabitq_words, sums);
      terms.uncertainty += terms.scale * (scan.error() + residual_error_);
      if (!rank(&leaf.entries[0].rabitq.residual_norm, ENTRY_STRIDE, sums, terms, ranks.data(),
                open.error))
        return false;
      if (probed.admitted) {
        for (size_t i = 0; i < probed.admitted->size(); ++i)
          ranks[i] = ranks[(*probed.admitted)[i]];
      }
      std::fill(ranks.begin() + static_cast<ptrdiff_t>(probed.candidates()), ranks.end(), NEVER);

      const float limit = std::max(reached - APART * open.error, LOWEST);
      const size_t count =
          KORVEL_SIMD_CALL(find_at_least(ranks.data(), ranks.size(), limit, found.data()));
      open.candidates.append(ranks, std::span(found).first(count), starts_[slot]);
      if (open.candidates.size() >= 2 * head + CONTENDERS_MIN) {
        reached = open.candidates.reached_by(head);
        open.candidates.drop_below(reached - APART * open.error);
      }
    }
    settle(open, chosen);
    if (open.missing > 0) refine(open);
    settle(open, chosen);
    if (open.missing > 0) decide(open, chosen);
    // Most are in order already.
    const auto rest = std::ranges::is_sorted_until(chosen);
    std::sort(rest, chosen.end());
    std::inplace_merge(chosen.begin(), rest, chosen.end());
    return true;
  }

  // Chooses what certainly belongs to the best, and leaves what may.
  static void settle(OpenChoice& open, std::vector<uint32_t>& chosen) {
    if (open.missing == 0) return;
    const float reached = open.candidates.reached_by(open.missing);
    RankedCandidates left;
    for (size_t i = 0; i < open.candidates.size(); ++i) {
      const float rank = open.candidates.rank(i);
      if (rank > reached + APART * open.error) {
        chosen.push_back(open.candidates.candidates()[i]);
        --open.missing;
      } else if (rank >= reached - APART * open.error) {
        left.push_back(rank, open.candidates.candidates()[i]);
      }
    }
    if (left.size() == open.missing) {
      chosen.insert(chosen.end(), left.candidates().begin(), left.candidates().end());
      open.missing = 0;
    }
    open.candidates = std::move(left);
  }

  // Ranks the candidates again by sums of the values themselves.
  void refine(OpenChoice& open) {
    const std::span<const uint32_t> candidates = open.candidates.candidates();
    const std::vector<IvfPlace> places = places_of(candidates);
    OpenChoice refined{.candidates = {}, .missing = open.missing, .error = 0};
    RankTerms terms{};
    for (size_t i = 0; i < places.size(); ++i) {
      const ProbedLeaf& probed = leaves_[places[i].leaf_slot];
      if (i == 0 || places[i].leaf_slot != places[i - 1].leaf_slot) {
        terms = enter_leaf(probed);
        terms.uncertainty += terms.scale * residual_error_;
      }
      const uint32_t entry = places[i].entry_index;
      const float sum = KORVEL_SIMD_CALL(
          signed_sum(residual_.data(), probed.leaf->rabitq_bits(entry).data(), residual_.size()));
      float ranks[PADDING];
      // The ranks were finite before.
      rank(&probed.leaf->entries[entry].rabitq.residual_norm, ENTRY_STRIDE, {&sum, 1}, terms, ranks,
           refined.error);
      refined.candidates.push_back(ranks[0], candidates[i]);
    }
    open = std::move(refined);
  }

  // Chooses by the exact estimates.
  void decide(const OpenChoice& open, std::vector<uint32_t>& chosen) {
    const std::span<const uint32_t> candidates = open.candidates.candidates();
    const std::vector<IvfPlace> places = places_of(candidates);
    std::vector<std::tuple<int64_t, uint32_t, uint32_t>> order;
    for (size_t i = 0; i < places.size(); ++i) {
      const IvfLeaf& leaf = *leaves_[places[i].leaf_slot].leaf;
      const double score =
          exact(places[i].leaf_slot).one_bit_estimate(leaf, places[i].entry_index).score;
      order.emplace_back(~base::total_order_key(score),
                         leaf.entries[places[i].entry_index].record_index, candidates[i]);
    }
    std::ranges::sort(order);
    for (size_t i = 0; i < open.missing; ++i) chosen.push_back(std::get<2>(order[i]));
  }

  LeafQuery& exact(uint32_t slot) {
    if (!exact_[slot])
      exact_[slot].emplace(space_, query_, query_norm_, model_.leaf_centroid(leaves_[slot].id));
    return *exact_[slot];
  }

  std::optional<std::vector<IvfPlace>> order_by_eight_bits(const std::vector<IvfPlace>& places,
                                                           size_t window) {
    RankedCandidates ranked;
    float error = 0;
    if (!rank_by_eight_bits(places, ranked, error)) return std::nullopt;
    if (window == 0) return std::vector<IvfPlace>();
    const float apart = APART * error;
    ranked.drop_below(ranked.reached_by(window) - apart);
    std::vector<std::pair<float, uint32_t>> order;
    order.reserve(ranked.size());
    for (size_t i = 0; i < ranked.size(); ++i)
      order.emplace_back(-ranked.rank(i), ranked.candidates()[i]);
    std::ranges::sort(order);

    std::vector<IvfPlace> result;
    result.reserve(order.size());
    std::vector<std::tuple<int64_t, uint32_t, uint32_t>> close;
    for (size_t begin = 0; result.size() < window;) {
      size_t end = begin + 1;
      while (end < order.size() && order[end].first - order[end - 1].first <= apart) ++end;
      if (end - begin == 1) {
        result.push_back(places[order[begin].second]);
      } else {
        close.clear();
        for (const auto& [rank, number] : std::span(order).subspan(begin, end - begin)) {
          const auto [slot, entry] = places[number];
          const IvfLeaf& leaf = *leaves_[slot].leaf;
          const double score = exact(slot).eight_bit_estimate(leaf, entry).score;
          close.emplace_back(~base::total_order_key(score), leaf.entries[entry].record_index,
                             number);
        }
        std::ranges::sort(close);
        for (size_t i = 0; i < close.size(); ++i) {
          // Two entries for one record, which only a damaged index has, keep their earlier order.
          if (i > 0 && std::get<0>(close[i]) == std::get<0>(close[i - 1]) &&
              std::get<1>(close[i]) == std::get<1>(close[i - 1]))
            return std::nullopt;
          result.push_back(places[std::get<2>(close[i])]);
        }
      }
      begin = end;
    }
    result.resize(window);
    return result;
  }

  // The processor reads ahead by itself, but only once it has seen the beginning of a page.
  static void prefetch(const void* begin, size_t bytes) {
    constexpr size_t PAGE = 4096;
    constexpr size_t CACHE_LINE = 64;
    const char* const from = static_cast<const char*>(begin);
    for (size_t page = 0; page < bytes; page += PAGE) {
      for (size_t line = 0; line < 4; ++line) __builtin_prefetch(from + page + line * CACHE_LINE);
    }
  }

  // Numbers the places instead of the candidates.
  bool rank_by_eight_bits(std::span<const IvfPlace> places, RankedCandidates& ranked,
                          float& error) {
    const size_t dim = query_.size();
    std::vector<const int8_t*> codes(places.size());
    std::vector<RabitqFactors> factors(places.size());
    for (size_t i = 0; i < places.size(); ++i) {
      const IvfLeaf& leaf = *leaves_[places[i].leaf_slot].leaf;
      const I8Factors& i8 = leaf.entries[places[i].entry_index].i8;
      codes[i] = leaf.i8_code(places[i].entry_index).data();
      factors[i] = {i8.scale, 1, i8.vector_norm, i8.residual_dot_centroid};
    }
    const size_t roundings = KORVEL_SIMD_CALL(code_product_roundings(dim));
    std::vector<float> sums(places.size());
    std::vector<float> ranks(places.size() + PADDING);
    for (size_t begin = 0; begin < places.size();) {
      size_t end = begin + 1;
      while (end < places.size() && places[end].leaf_slot == places[begin].leaf_slot) ++end;
      const std::span<const float> centroid =
          model_.leaf_centroid(leaves_[places[begin].leaf_slot].id);
      LeafTerms leaf_terms;
      KORVEL_SIMD_CALL(
          compare_with_centroid(query_.data(), centroid.data(), dim, residual_.data(), leaf_terms));
      KORVEL_SIMD_CALL(code_products(residual_.data(), dim, &codes[begin], end - begin,
                                     places.size() - begin, &sums[begin]));
      RankTerms terms = terms_for(leaf_terms);
      terms.uncertainty += 1.01F * ROUNDING * static_cast<float>(roundings) * CODE_SIZE_MAX *
                           leaf_terms.residual_total;
      if (!rank(&factors[begin].residual_norm, sizeof(RabitqFactors) / sizeof(float),
                std::span(sums).subspan(begin, end - begin), terms, &ranks[begin], error))
        return false;
      begin = end;
    }
    std::vector<uint32_t> numbers(places.size());
    std::iota(numbers.begin(), numbers.end(), 0);
    ranked.append(ranks, numbers, 0);
    return true;
  }

  static constexpr float LOWEST = std::numeric_limits<float>::lowest();
  static constexpr size_t ENTRY_STRIDE = sizeof(IvfLeafEntry) / sizeof(float);
  static constexpr size_t CONTENDERS_MIN = 512;
  static constexpr float CODE_SIZE_MAX = 128;

  const CentroidModel& model_;
  const RabitqSpace& space_;
  const RotatedCentroids& centroids_;
  std::span<const float> query_;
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
    : padded_dim_(padded(model.dim)), values_(model.leaf_count() * padded_dim_) {
  for (uint32_t leaf = 0; leaf < model.leaf_count(); ++leaf)
    rotation.apply(model.leaf_centroid(leaf),
                   std::span(values_).subspan(leaf * padded_dim_, model.dim));
}

std::optional<std::vector<IvfPlace>> shortlist(const CentroidModel& model, const RabitqSpace& space,
                                               const RotatedCentroids& rotated_centroids,
                                               std::span<const float> query,
                                               std::span<const ProbedLeaf> leaves, uint64_t head,
                                               uint64_t window) {
  return Search(model, space, rotated_centroids, query, leaves).run(head, window);
}

}  // namespace korvel::vector
