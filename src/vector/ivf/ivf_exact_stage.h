// The last step of a search: reads the vectors that their codes leave a chance, scores them exactly
// and keeps the k best.
//
// Threads: one at a time; lives no longer than what it was made from.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <limits>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "base/function_ref.h"
#include "base/total_order.h"
#include "vector/ivf/ivf_query.h"
#include "vector/ivf/ivf_shortlist.h"
#include "vector/space/vector_candidate.h"
#include "vector/space/vector_metric.h"

namespace korvel::vector {

class ExactStage {
 public:
  using LoadRecord = base::FunctionRef<bool(uint32_t, std::span<float>)>;
  using ShareScores = base::FunctionRef<double(std::span<const double>)>;

  ExactStage(VectorMetric metric, std::span<const float> query, uint64_t k,
             std::span<const ProbedLeaf> leaves, LoadRecord load_record)
      : metric_(metric),
        query_(query),
        k_(k),
        leaves_(leaves),
        load_record_(load_record),
        vectors_(std::make_unique_for_overwrite<float[]>(BATCH * query.size())) {}

  size_t size() const { return found_.size(); }

  // Scores contenders, a heap by their limits, until none of the rest can be among the k best: of
  // this search or, with `share_scores`, of its whole run.
  bool score_best(std::span<Contender> contenders, const std::optional<ShareScores>& share_scores) {
    double least = share_scores ? (*share_scores)({}) : -std::numeric_limits<double>::infinity();
    size_t asked = 0;
    while (true) {
      const uint64_t wanted = std::max<uint64_t>(size() < k_ ? k_ - size() : size() / 8, 4);
      std::vector<IvfPlace> next;
      while (next.size() < wanted && !contenders.empty() && !(contenders.front().limit < least)) {
        std::ranges::pop_heap(contenders, {}, &Contender::limit);
        next.push_back(contenders.back().place);
        contenders = contenders.first(contenders.size() - 1);
      }
      if (next.empty()) return true;
      if (!score(next)) return false;
      if (share_scores) {
        std::vector<double> scores;
        for (const Found& found : std::span(found_).last(next.size())) {
          scores.push_back(found.hit.score);
        }
        least = std::max(least, (*share_scores)(scores));
      }
      if (size() >= k_ && size() > asked + asked / 8) {
        least = std::max(least, kth_score());
        asked = size();
      }
    }
  }

  // False once a vector can't be read.
  bool score(std::span<const IvfPlace> places) {
    const size_t dim = query_.size();
    while (!places.empty()) {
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
    if (size() < k_) return -std::numeric_limits<double>::infinity();
    std::vector<double> scores;
    scores.reserve(size());
    for (const Found& found : found_) scores.push_back(found.hit.score);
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
  std::unique_ptr<float[]> vectors_;
  std::vector<Found> found_;
};

}  // namespace korvel::vector
