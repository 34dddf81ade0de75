/*
 * Selects the k best of a stream with a bounded heap whose front is the worst entry kept, so that
 * one comparison decides whether a newcomer gets in. BestHits keeps whole hits this way and
 * SharedThreshold bare scores. Both raise their threshold only once k entries are held, since
 * until then any number may still enter.
 */
#include "server/query/best_hits.h"

#include <algorithm>
#include <functional>
#include <tuple>
#include <utility>

#include "base/total_order.h"

namespace korvel::server::query {
namespace {

// Room that is taken at once, so that the usual k takes one allocation.
constexpr uint64_t USUAL_K_MAX = 16;

// Compares integer keys, which have a strict order even where a score is NaN, as heap and sort
// require. Equal scores go to the lower identity, then the lower docno.
struct RanksBefore {
  bool operator()(const BestHits::Hit& a, const BestHits::Hit& b) const {
    const int64_t score_a = base::total_order_key(a.score);
    const int64_t score_b = base::total_order_key(b.score);
    if (score_a != score_b) return score_a > score_b;
    return std::tie(a.identity, a.docno) < std::tie(b.identity, b.docno);
  }
};

// Keeps the first `k` of all that are offered, the last of them on top. Returns the one left out.
template <typename T, typename Before>
std::optional<T> keep_first(std::vector<T>& heap, uint64_t k, const T& offered, Before before) {
  if (heap.size() < k) {
    if (heap.empty()) heap.reserve(std::min(k, USUAL_K_MAX));
    heap.push_back(offered);
    std::ranges::push_heap(heap, before);
    return std::nullopt;
  }
  // Tests k first: with k == 0 the heap is empty and has no front.
  if (k == 0 || !before(offered, heap.front())) return offered;
  std::ranges::pop_heap(heap, before);
  const T displaced = std::exchange(heap.back(), offered);
  std::ranges::push_heap(heap, before);
  return displaced;
}

}  // namespace

// With k == 0 the threshold is plus infinity, as no hit can enter.
BestHits::BestHits(uint64_t k) : k_(k), threshold_(k == 0 ? -NO_THRESHOLD : NO_THRESHOLD) {}

std::optional<double> BestHits::offer(const Hit& hit) {
  const std::optional<Hit> left_out = keep_first(heap_, k_, hit, RanksBefore());
  if (k_ != 0 && heap_.size() == k_) threshold_ = heap_.front().score;
  return left_out ? std::optional(left_out->score) : std::nullopt;
}

std::vector<index::ScoredHit> BestHits::take(double floor) && {
  std::erase_if(heap_, [&](const Hit& hit) { return hit.score < floor; });
  std::ranges::sort(heap_, RanksBefore());
  std::vector<index::ScoredHit> hits;
  hits.reserve(heap_.size());
  for (const Hit& hit : heap_) {
    hits.push_back(
        {.passages = {}, .identity = hit.identity, .score = hit.score, .docno = hit.docno});
  }
  return hits;
}

void SharedThreshold::offer(double score) {
  // Spares the lock. The value only rises, so a stale read at worst lets through a score that
  // keep_first() turns away.
  if (score <= value()) return;
  const std::lock_guard lock(mutex_);
  keep_first(scores_, k_, score, std::greater<>());
  if (k_ != 0 && scores_.size() == k_) value_.store(scores_.front(), std::memory_order_relaxed);
}

}  // namespace korvel::server::query
