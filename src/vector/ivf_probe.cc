#include "vector/ivf_probe.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>

#include "base/assert.h"
#include "base/total_order.h"
#include "vector/i8_code.h"

namespace korvel::vector {
namespace {

// Vectors that are loaded before they are scored together.
constexpr size_t SCORING_BATCH = 16;

// `k` and its multipliers come from outside.
uint64_t saturating_product(uint64_t a, uint64_t b) {
  uint64_t product = 0;
  return __builtin_mul_overflow(a, b, &product) ? std::numeric_limits<uint64_t>::max() : product;
}

// A visited leaf that holds vectors, as the query sees it.
struct ProbedLeaf {
  std::shared_ptr<const IvfLeaf> leaf;
  std::vector<float> residual;  // of the query to the centroid
  double query_dot_centroid;
};

struct Candidate {
  ScoreEstimate estimate;
  uint32_t leaf_slot;
  uint32_t entry_index;
  uint32_t record_index;
};

// Best estimate first, then by record.
void rank(std::span<Candidate> candidates) {
  std::ranges::stable_sort(candidates, {}, [](const Candidate& candidate) {
    return std::pair(~base::total_order_key(candidate.estimate.score), candidate.record_index);
  });
}

double dot(std::span<const float> a, std::span<const float> b) {
  double sum = 0;
  for (size_t i = 0; i < a.size(); ++i) sum += double{a[i]} * b[i];
  return sum;
}

double norm(std::span<const float> values) { return std::sqrt(dot(values, values)); }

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

}  // namespace

IvfProber::IvfProber(CentroidModel model) : model_(std::move(model)), space_(model_) {}

size_t IvfProber::heap_bytes() const {
  constexpr size_t LIST_BYTES = 24;
  size_t bytes = model_.dim * (LIST_BYTES + model_.dim * sizeof(float));
  for (const std::vector<float>& level : model_.levels)
    bytes += LIST_BYTES + level.size() / model_.dim * LIST_BYTES + level.size() * sizeof(float);
  return bytes;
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

  const double query_norm = norm(query);
  std::vector<ProbedLeaf> probed;
  std::vector<Candidate> candidates;
  std::vector<float> rotated(query.size());
  for (const uint32_t id : leaf_ids) {
    std::shared_ptr<const IvfLeaf> leaf = load_leaf(id);
    if (leaf == nullptr) return false;
    KORVEL_ASSERT(leaf->dim == model_.dim, "a leaf has the dimension of its model");
    if (leaf->size() == 0) continue;

    const std::span<const float> centroid = model_.leaf_centroid(id);
    std::vector<float> residual(query.size());
    std::ranges::transform(query, centroid, residual.begin(), std::minus());
    space_.rotation.apply(residual, rotated);
    const RotatedQueryResidual rotated_residual{rotated, norm(residual)};
    const double query_dot_centroid = dot(query, centroid);
    for (uint32_t i = 0; i < leaf->size(); ++i) {
      const IvfLeafEntry& entry = leaf->entries[i];
      if (!admits(selector, entry.key.scope) || (filter && !(*filter)(entry.key.identity)))
        continue;
      const RabitqCode code{leaf->rabitq_bits(i), entry.rabitq};
      candidates.push_back(
          {.estimate = code.estimate(space_, rotated_residual, query_dot_centroid, query_norm),
           .leaf_slot = static_cast<uint32_t>(probed.size()),
           .entry_index = i,
           .record_index = entry.record_index});
    }
    probed.push_back({std::move(leaf), std::move(residual), query_dot_centroid});
  }
  result.candidates = candidates.size();
  rank(candidates);

  if (params.i8_multiplier != 0 && !params.bound_refine) {
    result.i8_rescored =
        std::min<uint64_t>(saturating_product(k, params.i8_multiplier), candidates.size());
    const std::span head = std::span(candidates).first(result.i8_rescored);
    for (Candidate& candidate : head) {
      const ProbedLeaf& leaf = probed[candidate.leaf_slot];
      const I8Code code{leaf.leaf->i8_code(candidate.entry_index),
                        leaf.leaf->entries[candidate.entry_index].i8};
      candidate.estimate =
          code.estimate(model_.metric, leaf.residual, leaf.query_dot_centroid, query_norm);
    }
    rank(head);
  }

  std::vector<float> vectors(SCORING_BATCH * query.size());
  std::vector<double> scores(SCORING_BATCH);
  const auto score_exactly = [&](std::span<const Candidate> batch) {
    const size_t dim = query.size();
    for (size_t i = 0; i < batch.size(); ++i) {
      if (!load_record(batch[i].record_index, std::span(vectors).subspan(i * dim, dim)))
        return false;
    }
    score_all(model_.metric, query, std::span(vectors).first(batch.size() * dim),
              std::span(scores).first(batch.size()));
    for (size_t i = 0; i < batch.size(); ++i) {
      const IvfLeaf& leaf = *probed[batch[i].leaf_slot].leaf;
      result.hits.push_back({leaf.entries[batch[i].entry_index].key, scores[i]});
    }
    return true;
  };
  const uint64_t window = std::min<uint64_t>(
      saturating_product(k, std::max<uint64_t>(params.refine_multiplier, 1)), candidates.size());
  for (size_t begin = 0; begin < window; begin += SCORING_BATCH) {
    const size_t count = std::min<size_t>(window - begin, SCORING_BATCH);
    if (!score_exactly(std::span(candidates).subspan(begin, count))) return false;
  }
  if (params.bound_refine && window < candidates.size()) {
    const double threshold = kth_score(result.hits, k);
    for (const Candidate& candidate : std::span(candidates).subspan(window)) {
      if (threshold <= candidate.estimate.score + candidate.estimate.bound &&
          !score_exactly({&candidate, 1}))
        return false;
    }
  }
  result.exact_rescored = result.hits.size();
  std::ranges::stable_sort(result.hits, ranks_before);
  if (result.hits.size() > k) result.hits.resize(k);
  return true;
}

}  // namespace korvel::vector
