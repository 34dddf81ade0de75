// Searches an index without reading most of its vectors. Leaves and vectors come from the caller,
// which reads them from storage or from memory. A search takes these steps:
//
//   1. CentroidModel names the leaves nearest to the query; they are loaded (ivf_leaf.h).
//   2. All their vectors are ranked by their one-bit codes (rabitq_code.h).
//   3. The head of that ranking is ranked again by the eight-bit codes (i8_code.h).
//   4. Of the best of those, the vectors that can still be among the k best are read and scored
//      exactly (ivf_exact_stage.h).
//
// LeafQuery (ivf_query.h) gives the estimates that define both rankings, one candidate at a time.
// Nearly every search gets the outcome of steps 2 and 3 from shortlist() (ivf_shortlist.h), many
// times faster; the others, and those that skip step 3, rank candidate by candidate.
//
// Threads: a prober is immutable; any number of searches may share it, each with its own loaders.
#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <span>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/assert.h"
#include "base/function_ref.h"
#include "index/stored_document.h"
#include "vector/ivf/ivf_leaf.h"
#include "vector/ivf/ivf_shortlist.h"
#include "vector/ivf/rabitq_code.h"
#include "vector/kmeans/centroid_model.h"
#include "vector/space/vector_candidate.h"
#include "vector/space/vector_error.h"

namespace korvel::vector {

struct IvfSearchParams {
  uint64_t nprobe = 8;              // leaves visited, at least 1
  uint64_t refine_multiplier = 16;  // k times as many candidates are scored exactly
  uint64_t i8_multiplier = 64;      // k times as many are ranked by their eight-bit codes; 0: none
  // Scores every further candidate exactly whose one-bit code leaves it a chance, in place of the
  // eight-bit stage.
  bool bound_refine = false;
  // For one of several searches whose hits will be merged and cut to k. It is given the exact
  // scores as they are found, and returns a score that k hits of all these searches have reached:
  // those that can't reach it too may be left out.
  std::optional<base::FunctionRef<double(std::span<const double>)>> share_scores{};
};

struct IvfProbeResult {
  std::vector<VectorCandidate> hits;  // at most k, best first
  uint64_t leaves_probed = 0;
  uint64_t candidates = 0;
  uint64_t i8_rescored = 0;
  uint64_t exact_rescored = 0;  // vectors read; fewer than the window where codes rule some out
};

class IvfProber {
 public:
  explicit IvfProber(CentroidModel model);

  const CentroidModel& model() const { return model_; }
  const RabitqSpace& space() const { return space_; }
  // For the budget of a cache.
  size_t heap_bytes() const;

  using Filter = base::FunctionRef<bool(const index::DocVersionId&)>;

  // load_leaf(leaf id) gives an expected<shared_ptr<const IvfLeaf>, E>, an empty leaf where none is
  // stored; load_record(record index, span<float> to) fills `to` and gives an expected<void, E>.
  // Their first error ends the search. E is made from a VectorError for a query of another length.
  template <typename LoadLeaf, typename LoadRecord>
  auto probe(std::span<const float> query, uint64_t k, ScopeSelector selector,
             const std::optional<Filter>& filter, const IvfSearchParams& params,
             LoadLeaf&& load_leaf, LoadRecord&& load_record) const {
    using Error =
        typename std::invoke_result_t<LoadRecord&, uint32_t, std::span<float>>::error_type;
    using Result = std::expected<IvfProbeResult, Error>;
    if (query.size() != model_.dim)
      return Result(
          std::unexpected(Error(VectorError::dimension_mismatch(model_.dim, query.size()))));
    std::optional<Error> failure;
    IvfProbeResult result;
    const auto leaf = [&](uint32_t id) -> std::shared_ptr<const IvfLeaf> {
      auto loaded = load_leaf(id);
      if (loaded) {
        KORVEL_ASSERT(*loaded != nullptr, "a leaf without vectors is an empty one");
        return std::move(*loaded);
      }
      failure.emplace(std::move(loaded.error()));
      return nullptr;
    };
    const auto record = [&](uint32_t index, std::span<float> to) {
      auto loaded = load_record(index, to);
      if (loaded) return true;
      failure.emplace(std::move(loaded.error()));
      return false;
    };
    if (!search(query, k, selector, filter, params, leaf, record, result))
      return Result(std::unexpected(std::move(*failure)));
    return Result(std::move(result));
  }

 private:
  // The search itself. A loader that failed gives nullptr or false, which ends it with false.
  bool search(std::span<const float> query, uint64_t k, ScopeSelector selector,
              const std::optional<Filter>& filter, const IvfSearchParams& params,
              base::FunctionRef<std::shared_ptr<const IvfLeaf>(uint32_t)> load_leaf,
              base::FunctionRef<bool(uint32_t, std::span<float>)> load_record,
              IvfProbeResult& result) const;

  CentroidModel model_;
  RabitqSpace space_;
  RotatedCentroids rotated_centroids_;
};

}  // namespace korvel::vector
