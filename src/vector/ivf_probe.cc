/*
 * Finds the k best vectors for a query by scoring ever fewer candidates ever more precisely. A
 * search loads the nearest leaves, lists the entries that scope and filter admit, and narrows them
 * down by their compressed codes, through shortlist if that has an answer and through rank_all if
 * not. ExactStage then reads the vectors that are left and scores them, and its scores alone
 * decide the hits. All stages name an entry by its slot in the list of probed leaves, so that list
 * must stay as it is once they have begun.
 */
#include "vector/ivf_probe.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <memory>
#include <utility>

#include "base/assert.h"
#include "base/total_order.h"
#include "vector/ivf_query.h"

namespace korvel::vector {
namespace {

// `k` and its multipliers come from outside.
uint64_t saturating_product(uint64_t a, uint64_t b) {
  uint64_t product = 0;
  // On overflow the greatest number stands in, which the caller cuts down to the number of
  // candidates.
  return __builtin_mul_overflow(a, b, &product) ? std::numeric_limits<uint64_t>::max() : product;
}

struct Candidate {
  ScoreEstimate estimate;
  // The slot counts probed leaves; it is not the leaf's id.
  IvfPlace place;
  uint32_t record_index;
};

// Best estimate first, then by record.
void sort_by_estimate(std::span<Candidate> candidates) {
  std::ranges::stable_sort(candidates, {}, [](const Candidate& candidate) {
    // The complement turns the ascending sort into one from the highest score down, while equal
    // scores still go by ascending record.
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
    // The reference holds for this round only, as the next emplace_back may move the elements. The
    // queries themselves are kept for the eight-bit stage, which finds them by slot.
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
  // `head` must not exceed the number of candidates. Those behind it keep their one-bit estimates
  // and their places, even where such an estimate is higher than an eight-bit one before it.
  for (Candidate& candidate : std::span(candidates).first(head)) {
    const auto [slot, entry] = candidate.place;
    candidate.estimate = leaf_queries[slot].eight_bit_estimate(*leaves[slot].leaf, entry);
  }
  sort_by_estimate(std::span(candidates).first(head));
  return candidates;
}

// The vectors that a search has read and scored.
class ExactStage {
 public:
  using LoadRecord = base::FunctionRef<bool(uint32_t, std::span<float>)>;

  ExactStage(VectorMetric metric, std::span<const float> query, uint64_t k,
             std::span<const ProbedLeaf> leaves, LoadRecord load_record)
      : metric_(metric),
        query_(query),
        k_(k),
        leaves_(leaves),
        load_record_(load_record),
        vectors_(std::make_unique_for_overwrite<float[]>(BATCH * query.size())) {}

  size_t size() const { return found_.size(); }

  // Scores contenders, a heap by their limits, until none of the rest can be among the k best.
  // False once a vector can't be read.
  bool score_best(std::span<Contender> contenders) {
    // Stays a lower bound of the k-th best score, as more vectors can only raise that.
    double least = -std::numeric_limits<double>::infinity();
    for (size_t asked = 0; !contenders.empty();) {
      // Finding the k-th score goes through all scores, so it is done again only after growth by
      // more than an eighth: after 80 vectors, not before 91. An older value is at most too low,
      // which costs reads but loses no hit.
      if (size() >= k_ && size() > asked + asked / 8) {
        least = kth_score();
        asked = size();
      }
      // The front has the highest limit, so the rest can't do better. A limit equal to `least` is
      // still read, because it may tie. This holds only if no exact score exceeds its contender's
      // limit.
      if (contenders.front().limit < least) break;
      // Reads what is missing to k, later an eighth of what was read, but at least 4 if there are
      // as many. With k = 10 that is 10 vectors first, then 4, as 10 / 8 is only 1.
      std::vector<IvfPlace> next(std::min<uint64_t>(
          std::max<uint64_t>(size() < k_ ? k_ - size() : size() / 8, 4), contenders.size()));
      for (IvfPlace& place : next) {
        // Moves the top behind the rest, and the shorter span then leaves it out. The caller's
        // contenders are reordered by this.
        std::ranges::pop_heap(contenders, {}, &Contender::limit);
        place = contenders.back().place;
        contenders = contenders.first(contenders.size() - 1);
      }
      if (!score(next)) return false;
    }
    return true;
  }

  bool score(std::span<const IvfPlace> places) {
    const size_t dim = query_.size();
    while (!places.empty()) {
      // 40 places are read as 16, 16 and 8. If a read fails, the batches before it stay in found_,
      // but nothing of its own batch is added.
      const auto some = places.first(std::min(BATCH, places.size()));
      for (size_t i = 0; i < some.size(); ++i) {
        if (!load_record_(entry_at(some[i]).record_index, {&vectors_[i * dim], dim})) return false;
      }
      std::array<double, BATCH> scores;
      score_all(metric_, query_, {vectors_.get(), some.size() * dim},
                std::span(scores).first(some.size()));
      for (size_t i = 0; i < some.size(); ++i)
        found_.push_back({{entry_at(some[i]).key, scores[i]}, some[i]});
      places = places.subspan(some.size());
    }
    return true;
  }

  // What a further vector must be able to reach.
  double kth_score() const {
    // With fewer than k scores nothing may be ruled out yet.
    if (size() < k_) return -std::numeric_limits<double>::infinity();
    // A copy, because nth_element would disturb the order in found_, by which take_best settles
    // ties.
    std::vector<double> scores;
    scores.reserve(size());
    for (const Found& found : found_) scores.push_back(found.hit.score);
    // k must not be 0 here, which search sees to by returning early. For k = 3 this is the score
    // at index 2 from the top.
    const auto kth = scores.begin() + static_cast<ptrdiff_t>(k_ - 1);
    std::ranges::nth_element(scores, kth,
                             [](double a, double b) { return base::total_order_less(b, a); });
    return *kth;
  }

  // The k best. Equals keep the order in which they were scored.
  std::vector<VectorCandidate> take_best() {
    std::ranges::stable_sort(found_, ranks_before, &Found::hit);
    const size_t count = std::min<uint64_t>(k_, size());
    std::vector<VectorCandidate> hits;
    hits.reserve(count);
    for (const Found& found : std::span(found_).first(count)) hits.push_back(found.hit);
    return hits;
  }

  // The same, but equals stand by `estimate` and then by their records.
  template <typename Estimate>
  std::vector<VectorCandidate> take_best(const Estimate& estimate) {
    std::ranges::sort(found_, ranks_before, &Found::hit);
    // Only runs of equals that begin among the first k matter, but such a run is sorted whole,
    // since its order decides who gets in: with k = 3 and a run at positions 1 to 4, all four are
    // put in order.
    for (auto begin = found_.begin();
         begin < found_.end() && static_cast<uint64_t>(begin - found_.begin()) < k_;) {
      const auto end =
          std::ranges::upper_bound(begin, found_.end(), begin->hit, ranks_before, &Found::hit);
      if (end - begin > 1) {
        std::ranges::sort(begin, end, {}, [&](const Found& found) {
          return std::pair(~base::total_order_key(estimate(found.place)),
                           entry_at(found.place).record_index);
        });
      }
      begin = end;
    }
    // The stable sort in there keeps the order just given to equals.
    return take_best();
  }

 private:
  struct Found {
    VectorCandidate hit;
    IvfPlace place;
  };

  // Vectors that are read before they are scored together.
  static constexpr size_t BATCH = 16;

  const IvfLeafEntry& entry_at(const IvfPlace& place) const {
    return leaves_[place.leaf_slot].leaf->entries[place.entry_index];
  }

  VectorMetric metric_;
  std::span<const float> query_;
  uint64_t k_;
  std::span<const ProbedLeaf> leaves_;
  LoadRecord load_record_;
  // Room for one batch, end to end. It starts uninitialised and is reused, so load_record must
  // write every value of a vector that it reports as read.
  std::unique_ptr<float[]> vectors_;
  std::vector<Found> found_;
};

}  // namespace

// Members are initialised in the order of their declaration, so the class must declare model_
// before space_ and both before rotated_centroids_.
IvfProber::IvfProber(CentroidModel model)
    : model_(std::move(model)), space_(model_), rotated_centroids_(model_, space_.rotation) {}

size_t IvfProber::heap_bytes() const {
  constexpr size_t LIST_BYTES = 24;
  size_t bytes = model_.dim * (LIST_BYTES + model_.dim * sizeof(float));
  for (const std::vector<float>& level : model_.levels)
    bytes += LIST_BYTES + level.size() / model_.dim * LIST_BYTES + level.size() * sizeof(float);
  return bytes + rotated_centroids_.heap_bytes();
}

// Returns false if a leaf or a vector can't be loaded; counts in `result` may be set by then, but
// not the hits. `result` must come with zero counts: candidates are added up in it, and
// i8_rescored is read even when no eight-bit stage sets it.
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
    // Empty leaves count as probed but get no slot. Shortlist relies on this when it takes the
    // address of a leaf's first entry.
    if (leaf->size() == 0) continue;
    ProbedLeaf& probed = leaves.emplace_back(id, std::move(leaf), std::nullopt);
    if (filter || selector != ScopeSelector::Any) {
      // Set only if something may be excluded; otherwise all entries of the leaf are candidates.
      // The indices ascend.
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
  // With k = 10, multipliers of 20 and 5 and 150 candidates, 150 are rescored by eight bits and
  // the window is 50.
  const uint64_t window = std::min(
      saturating_product(k, std::max<uint64_t>(params.refine_multiplier, 1)), result.candidates);

  ExactStage exact(model_.metric, query, k, leaves, load_record);
  std::optional<std::vector<Contender>> best;
  // The window is chosen from the rescored candidates, so it can't be larger than their number.
  // Shortlist may decline, as for cosine with a query of length zero, and then the path below does
  // the work.
  if (has_eight_bit_stage && window <= result.i8_rescored)
    best = shortlist(model_, space_, rotated_centroids_, query, leaves, result.i8_rescored, window);
  if (best) {
    if (!exact.score_best(*best)) return false;
    result.exact_rescored = exact.size();
    result.hits = exact.take_best([&](const IvfPlace& place) {
      const ProbedLeaf& probed = leaves[place.leaf_slot];
      // Made anew on each call, which only hits that tie ask for.
      LeafQuery leaf_query(space_, query, norm(query), model_.leaf_centroid(probed.id));
      return leaf_query.eight_bit_estimate(*probed.leaf, place.entry_index).score;
    });
    return true;
  }

  const std::vector<Candidate> candidates =
      rank_all(model_, space_, query, leaves, result.i8_rescored);
  std::vector<IvfPlace> places;
  // The order of the estimates is kept, as it settles ties between exact scores in the end.
  for (const Candidate& candidate : std::span(candidates).first(window))
    places.push_back(candidate.place);
  if (!exact.score(places)) return false;
  if (params.bound_refine && window < candidates.size()) {
    // The window holds at least k vectors if candidates are left over, so this is a real score. It
    // isn't raised during the loop, which may cost reads but loses no hit.
    const double threshold = exact.kth_score();
    for (const Candidate& candidate : std::span(candidates).subspan(window)) {
      // With a threshold of 0.80, an estimate of 0.75 is read if its bound is 0.06 and passed over
      // if it is 0.04. The loop can't stop at the first miss, because a later candidate may have a
      // wider bound.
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
