#include "vector/ivf_probe.h"

#include <algorithm>
#include <array>
#include <limits>
#include <memory>
#include <utility>

#include "base/assert.h"
#include "base/total_order.h"
#include "vector/ivf_query.h"

namespace korvel::vector {
namespace {

// Vectors that are loaded before they are scored together.
constexpr size_t SCORING_BATCH_MIN = 4;
constexpr size_t SCORING_BATCH_MAX = 32;

// `k` and its multipliers come from outside.
uint64_t saturating_product(uint64_t a, uint64_t b) {
  uint64_t product = 0;
  return __builtin_mul_overflow(a, b, &product) ? std::numeric_limits<uint64_t>::max() : product;
}

struct Candidate {
  ScoreEstimate estimate;
  IvfPlace place;
  uint32_t record_index;
};

// Best estimate first, then by record.
void sort_by_estimate(std::span<Candidate> candidates) {
  std::ranges::stable_sort(candidates, {}, [](const Candidate& candidate) {
    return std::pair(~base::total_order_key(candidate.estimate.score), candidate.record_index);
  });
}

// All candidates by their one-bit codes, the first `head` then by their eight-bit codes.
std::vector<Candidate> rank_all(const CentroidModel& model, const RabitqSpace& space,
                                std::span<const float> query, std::span<const ProbedLeaf> leaves,
                                uint64_t head) {
  const double query_norm = norm(query);
  std::vector<LeafQuery> leaf_queries;
  std::vector<Candidate> candidates;
  for (uint32_t slot = 0; slot < leaves.size(); ++slot) {
    const ProbedLeaf& probed = leaves[slot];
    LeafQuery& leaf_query =
        leaf_queries.emplace_back(space, query, query_norm, model.leaf_centroid(probed.id));
    for (uint32_t i = 0; i < probed.candidates(); ++i) {
      const uint32_t entry = probed.entry_of(i);
      candidates.push_back({.estimate = leaf_query.one_bit_estimate(*probed.leaf, entry),
                            .place = {slot, entry},
                            .record_index = probed.leaf->entries[entry].record_index});
    }
  }
  sort_by_estimate(candidates);
  for (Candidate& candidate : std::span(candidates).first(head)) {
    const auto [slot, entry] = candidate.place;
    candidate.estimate = leaf_queries[slot].eight_bit_estimate(*leaves[slot].leaf, entry);
  }
  sort_by_estimate(std::span(candidates).first(head));
  return candidates;
}

// The k-th best exact score: what a further candidate must be able to reach.
double kth_score(std::span<const VectorCandidate> hits, uint64_t k) {
  if (hits.size() < k) return -std::numeric_limits<double>::infinity();
  std::vector<double> scores;
  scores.reserve(hits.size());
  for (const VectorCandidate& hit : hits) scores.push_back(hit.score);
  const auto kth = scores.begin() + static_cast<ptrdiff_t>(k - 1);
  std::ranges::nth_element(scores, kth,
                           [](double a, double b) { return base::total_order_less(b, a); });
  return *kth;
}

// Whether there are hits that only the order in which they were found could tell apart.
bool has_equals(std::vector<VectorCandidate>& hits) {
  std::ranges::sort(hits, ranks_before);
  return std::ranges::adjacent_find(hits, [](const VectorCandidate& a, const VectorCandidate& b) {
           return !ranks_before(a, b) && a.key != b.key;
         }) != hits.end();
}

}  // namespace

IvfProber::IvfProber(CentroidModel model)
    : model_(std::move(model)), space_(model_), rotated_centroids_(model_, space_.rotation) {}

size_t IvfProber::heap_bytes() const {
  constexpr size_t LIST_BYTES = 24;
  size_t bytes = model_.dim * (LIST_BYTES + model_.dim * sizeof(float));
  for (const std::vector<float>& level : model_.levels)
    bytes += LIST_BYTES + level.size() / model_.dim * LIST_BYTES + level.size() * sizeof(float);
  return bytes + rotated_centroids_.heap_bytes();
}

bool IvfProber::search(std::span<const float> query, uint64_t k, ScopeSelector selector,
                       const std::optional<Filter>& filter, const IvfSearchParams& params,
                       base::FunctionRef<std::shared_ptr<const IvfLeaf>(uint32_t)> load_leaf,
                       base::FunctionRef<bool(uint32_t, std::span<float>)> load_record,
                       IvfProbeResult& result) const {
  if (k == 0) return true;
  const std::vector<uint32_t> leaf_ids =
      model_.nearest_leaves(query, std::max<uint64_t>(params.nprobe, 1));
  result.leaves_probed = leaf_ids.size();
  std::vector<ProbedLeaf> leaves;
  leaves.reserve(leaf_ids.size());
  for (const uint32_t id : leaf_ids) {
    std::shared_ptr<const IvfLeaf> leaf = load_leaf(id);
    if (leaf == nullptr) return false;
    KORVEL_ASSERT(leaf->dim == model_.dim, "a leaf has the dimension of its model");
    if (leaf->size() == 0) continue;
    ProbedLeaf& probed = leaves.emplace_back(id, std::move(leaf), std::nullopt);
    if (filter || selector != ScopeSelector::Any) {
      std::vector<uint32_t>& admitted = probed.admitted.emplace();
      for (uint32_t i = 0; i < probed.leaf->size(); ++i) {
        const VectorKey& key = probed.leaf->entries[i].key;
        if (admits(selector, key.scope) && (!filter || (*filter)(key.identity)))
          admitted.push_back(i);
      }
    }
    result.candidates += probed.candidates();
  }

  const bool has_eight_bit_stage = params.i8_multiplier != 0 && !params.bound_refine;
  if (has_eight_bit_stage)
    result.i8_rescored = std::min(saturating_product(k, params.i8_multiplier), result.candidates);
  const uint64_t window = std::min(
      saturating_product(k, std::max<uint64_t>(params.refine_multiplier, 1)), result.candidates);

  const size_t dim = query.size();
  const auto vectors = std::make_unique_for_overwrite<float[]>(SCORING_BATCH_MAX * dim);
  // At most SCORING_BATCH_MAX of them.
  const auto score_exactly = [&](std::span<const Contender> contenders) {
    for (size_t i = 0; i < contenders.size(); ++i) {
      const auto [slot, entry] = contenders[i].place;
      if (!load_record(leaves[slot].leaf->entries[entry].record_index, {&vectors[i * dim], dim}))
        return false;
    }
    std::array<double, SCORING_BATCH_MAX> scores;
    score_all(model_.metric, query, {vectors.get(), contenders.size() * dim},
              std::span(scores).first(contenders.size()));
    for (size_t i = 0; i < contenders.size(); ++i) {
      const auto [slot, entry] = contenders[i].place;
      result.hits.push_back({leaves[slot].leaf->entries[entry].key, scores[i]});
    }
    return true;
  };
  // The highest limits come first: scoring ends where none can be among the k best any more.
  const auto score_best = [&](std::span<const Contender> contenders) {
    while (!contenders.empty()) {
      const size_t found = result.hits.size();
      if (found >= k && contenders.front().limit < kth_score(result.hits, k)) break;
      const size_t wanted = found < k ? k - found : found / 8;
      const size_t count =
          std::min(std::clamp(wanted, SCORING_BATCH_MIN, SCORING_BATCH_MAX), contenders.size());
      if (!score_exactly(contenders.first(count))) return false;
      contenders = contenders.subspan(count);
    }
    return true;
  };

  bool is_found = false;
  if (has_eight_bit_stage && window <= result.i8_rescored) {
    const auto best =
        shortlist(model_, space_, rotated_centroids_, query, leaves, result.i8_rescored, window);
    if (best && !score_best(*best)) return false;
    is_found = best && !has_equals(result.hits);
  }
  if (!is_found) {
    result.hits.clear();
    const std::vector<Candidate> candidates =
        rank_all(model_, space_, query, leaves, result.i8_rescored);
    std::vector<Contender> contenders;
    for (const Candidate& candidate : std::span(candidates).first(window))
      contenders.push_back({candidate.place, std::numeric_limits<double>::infinity()});
    if (!score_best(contenders)) return false;
    if (params.bound_refine && window < candidates.size()) {
      const double threshold = kth_score(result.hits, k);
      for (const Candidate& candidate : std::span(candidates).subspan(window)) {
        const double limit = candidate.estimate.score + candidate.estimate.bound;
        if (threshold <= limit && !score_exactly(std::array{Contender{candidate.place, limit}}))
          return false;
      }
    }
  }
  result.exact_rescored = result.hits.size();
  std::ranges::stable_sort(result.hits, ranks_before);
  if (result.hits.size() > k) result.hits.resize(k);
  return true;
}

}  // namespace korvel::vector
