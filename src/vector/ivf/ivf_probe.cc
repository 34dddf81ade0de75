/*
 * Narrows the vectors of the nearest leaves down to the k best, reading full vectors only for
 * those that the compressed codes rank high or cannot rule out. shortlist() supplies the
 * contenders where the eight-bit stage covers the whole window; otherwise, or when it gives no
 * list, rank_all() ranks candidate by candidate. Both paths hand places to one ExactStage, where a
 * place is a slot in the list of loaded leaves and an entry in that leaf. A load that fails on the
 * way ends the search with false.
 */
#include "vector/ivf/ivf_probe.h"

#include <algorithm>
#include <utility>

#include "base/assert.h"
#include "base/saturating.h"
#include "base/total_order.h"
#include "vector/ivf/ivf_exact_stage.h"
#include "vector/ivf/ivf_query.h"

namespace korvel::vector {
namespace {

struct Candidate {
  ScoreEstimate estimate;
  IvfPlace place;
  uint32_t record_index;
};

// Best estimate first, then by record.
void sort_by_estimate(std::span<Candidate> candidates) {
  std::ranges::stable_sort(candidates, {}, [](const Candidate& candidate) {
    // The complement turns an ascending sort into highest score first, while equal scores keep
    // ascending record order.
    return std::pair(~base::total_order_key(candidate.estimate.score), candidate.record_index);
  });
}

// All candidates by their one-bit codes, the first `head` then by their eight-bit codes.
std::vector<Candidate> rank_all(const CentroidModel& model, const RabitqSpace& space,
                                std::span<const float> query, std::span<const ProbedLeaf> leaves,
                                uint64_t head) {
  const double query_norm = norm(query);
  // Runs parallel to `leaves`, so that a candidate's slot finds its query again in the second
  // pass.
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
  // `head` must not exceed the number of candidates; search() caps it at that count.
  for (Candidate& candidate : std::span(candidates).first(head)) {
    const auto [slot, entry] = candidate.place;
    candidate.estimate = leaf_queries[slot].eight_bit_estimate(*leaves[slot].leaf, entry);
  }
  // Sorts the head alone. The rest keeps its one-bit estimates and stays behind the head even
  // where an estimate there is higher.
  sort_by_estimate(std::span(candidates).first(head));
  return candidates;
}

// The entries that a search may find, ascending.
std::vector<uint32_t> admitted_entries(const IvfLeaf& leaf, ScopeSelector selector,
                                       const std::optional<IvfProber::Filter>& filter) {
  std::vector<uint32_t> admitted;
  for (uint32_t i = 0; i < leaf.size(); ++i) {
    const VectorKey& key = leaf.entries[i].key;
    // The filter is called only for entries whose scope is admitted.
    if (admits(selector, key.scope) && (!filter || (*filter)(key.identity))) admitted.push_back(i);
  }
  return admitted;
}

}  // namespace

IvfProber::IvfProber(CentroidModel model)
    : model_(std::move(model)), space_(model_), rotated_centroids_(model_, space_.rotation) {}

size_t IvfProber::heap_bytes() const {
  constexpr size_t LIST_BYTES = 24;
  // Counts `dim` rows of `dim` floats: for 20 dimensions 20 * (24 + 80) = 2,080 bytes.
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
    // An empty leaf has been counted as probed but gets no slot, so slots number the entries of
    // `leaves`, not of `leaf_ids`.
    if (leaf->size() == 0) continue;
    ProbedLeaf& probed = leaves.emplace_back(id, std::move(leaf), std::nullopt);
    // Without a filter or a scope to check, `admitted` stays unset and the leaf's entries needn't
    // be listed.
    if (filter || selector != ScopeSelector::Any)
      probed.admitted = admitted_entries(*probed.leaf, selector, filter);
    result.candidates += probed.candidates();
  }

  const bool has_eight_bit_stage = params.i8_multiplier != 0 && !params.bound_refine;
  if (has_eight_bit_stage)
    result.i8_rescored =
        std::min(base::saturating_multiply(k, params.i8_multiplier), result.candidates);
  // Saturates so that a huge k can't wrap around to a small window. With k = 2 and a multiplier of
  // 4, the window is 8, or all candidates if there are fewer.
  const uint64_t window =
      std::min(base::saturating_multiply(k, std::max<uint64_t>(params.refine_multiplier, 1)),
               result.candidates);

  ExactStage exact(model_.metric, query, k, leaves, load_record);
  std::optional<std::vector<Contender>> best;
  // A window beyond the eight-bit head would reach candidates known only by their one-bit codes.
  // With k = 2 and multipliers of 16 and 4, the window of 32 exceeds the head of 8, so rank_all()
  // takes over.
  if (has_eight_bit_stage && window <= result.i8_rescored)
    best = shortlist(model_, space_, rotated_centroids_, query, leaves, result.i8_rescored, window);
  if (best) {
    if (!exact.score_best(*best, params.share_scores)) return false;
    result.exact_rescored = exact.size();
    // No LeafQuery is kept on this path, so one is made for each place asked about.
    result.hits = exact.take_best([&](const IvfPlace& place) {
      const ProbedLeaf& probed = leaves[place.leaf_slot];
      LeafQuery leaf_query(space_, query, norm(query), model_.leaf_centroid(probed.id));
      return leaf_query.eight_bit_estimate(*probed.leaf, place.entry_index).score;
    });
    return true;
  }

  const std::vector<Candidate> candidates =
      rank_all(model_, space_, query, leaves, result.i8_rescored);
  std::vector<IvfPlace> places;
  for (const Candidate& candidate : std::span(candidates).first(window))
    places.push_back(candidate.place);
  if (!exact.score(places)) return false;
  // Candidates are left over only if the window holds at least k, so a k-th score exists.
  if (params.bound_refine && window < candidates.size()) {
    const double threshold = exact.kth_score();
    // Can't stop at the first candidate that fails, because bounds differ. Against a threshold of
    // 0.75, an estimate of 0.6 with bound 0.1 is out, but a later 0.5 with bound 0.3 is still in.
    // Equality keeps possible ties.
    for (const Candidate& candidate : std::span(candidates).subspan(window)) {
      if (threshold <= candidate.estimate.score + candidate.estimate.bound &&
          !exact.score({&candidate.place, 1}))
        return false;
    }
  }
  result.exact_rescored = exact.size();
  result.hits = exact.take_best();
  return true;
}

}  // namespace korvel::vector
