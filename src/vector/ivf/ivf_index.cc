/*
 * Builds an index from loose vectors, or puts one together from stored parts after checking that
 * they agree. A build sorts the records, trains centroids, gives each record to a leaf and groups
 * the records by leaf; then it sizes the arrays of the leaves and fills them in parallel. The
 * sizes must be final before the filling starts, because threads write by slot and may work on the
 * same leaf. Reassembly trains and encodes nothing: it returns the first disagreement as an error.
 */
#include "vector/ivf/ivf_index.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "base/assert.h"
#include "base/fork_join.h"
#include "base/result.h"
#include "vector/ivf/i8_code.h"
#include "vector/ivf/leaf_claims.h"
#include "vector/ivf/rabitq_code.h"
#include "vector/kmeans/clusters.h"
#include "vector/kmeans/kmeans.h"

namespace korvel::vector {
namespace {

constexpr double LEAVES_MAX = 65'536;

// Vectors whose residuals are rotated in one call.
constexpr size_t ENCODING_BATCH = 64;

// The leaf of each vector.
std::vector<uint32_t> assign_leaves(const VectorSet& records, const CentroidModel& model) {
  std::vector<uint32_t> leaf_of(records.size());
  // A model trained on no vectors may have no leaves, so an empty set must return before the
  // assertion.
  if (leaf_of.empty()) return leaf_of;
  KORVEL_ASSERT(model.leaf_count() > 0, "an index has room for at least one leaf");
  kmeans::assign_nearest(records.values(), model.levels.back(), model.dim, leaf_of);
  return leaf_of;
}

// Encodes the vectors at `begin` to `end` of the clusters' members.
void encode_members(const VectorSet& records, const CentroidModel& model, const RabitqSpace& space,
                    std::span<const uint32_t> leaf_of, const Clusters& clusters, size_t begin,
                    size_t end, std::vector<IvfLeaf>& leaves) {
  const size_t dim = model.dim;
  std::vector<float> units(ENCODING_BATCH * dim);
  std::vector<float> rotated(ENCODING_BATCH * dim);
  std::vector<RabitqFactors> factors(ENCODING_BATCH);
  // One word for each 64 dimensions begun: 64 take one word, 65 take two.
  std::vector<uint64_t> bits((dim + 63) / 64);
  for (; begin < end; begin += ENCODING_BATCH) {
    const size_t count = std::min(end - begin, ENCODING_BATCH);
    // Both passes visit the same members in the same order, so `at / dim` finds in the second the
    // factors that the first stored. A batch may span several leaves, so each member looks up its
    // own. The slot is its distance from the start of its leaf: with a leaf starting at 100,
    // position 130 fills slot 30.
    const auto for_each_member = [&](auto&& encode) {
      for (size_t i = 0; i < count; ++i) {
        const uint32_t record = clusters.members[begin + i];
        const uint32_t leaf = leaf_of[record];
        encode(i * dim, record, leaf, begin + i - clusters.starts[leaf]);
      }
    };
    for_each_member([&](size_t at, uint32_t record, uint32_t leaf, size_t slot) {
      const std::span<const float> vector = records.values(record);
      const std::span<const float> centroid = model.leaf_centroid(leaf);
      factors[at / dim] =
          RabitqCode::begin_encoding(vector, centroid, std::span(units).subspan(at, dim));
      leaves[leaf].entries[slot] = {
          .key = records.key(record),
          .record_index = record,
          .i8 = I8Code::encode(vector, centroid,
                               std::span(leaves[leaf].i8_codes).subspan(slot * dim, dim))};
    });
    // Takes only `count` vectors, since a short last batch leaves stale values behind them.
    space.rotation.apply(std::span(units).first(count * dim),
                         std::span(rotated).first(count * dim));
    for_each_member([&](size_t at, uint32_t, uint32_t leaf, size_t slot) {
      RabitqCode::finish_encoding(space, std::span(rotated).subspan(at, dim), factors[at / dim],
                                  bits);
      leaves[leaf].rabitq.set(slot, factors[at / dim], bits);
    });
  }
}

}  // namespace

uint64_t leaf_count_for(uint64_t vectors, uint64_t min_vectors) {
  // Strictly fewer: a segment of exactly `min_vectors` gets leaves.
  if (vectors < min_vectors) return 0;
  // The root is rounded up and then clamped before the cast: 4,097 vectors give 64.008 and so 65
  // leaves.
  const double root = std::ceil(std::sqrt(static_cast<double>(vectors)));
  return static_cast<uint64_t>(std::clamp(root, 1.0, LEAVES_MAX));
}

std::expected<IvfIndex, VectorError> IvfIndex::build(VectorSet records, VectorMetric metric,
                                                     uint64_t nlist, uint64_t seed,
                                                     const KmeansConfig& config) {
  // Leaves refer to records by position, so the final order must stand before any position is
  // handed out.
  records.sort();
  KORVEL_TRY(model, CentroidModel::train(records, metric, nlist, seed, config));
  const RabitqSpace space(model);
  const std::vector<uint32_t> leaf_of = assign_leaves(records, model);
  const Clusters clusters(leaf_of, model.leaf_count());

  std::vector<IvfLeaf> leaves(model.leaf_count(), IvfLeaf(model.dim));
  base::parallel_for(leaves.size(), [&](size_t leaf) {
    const size_t size = clusters[leaf].size();
    leaves[leaf].entries.resize(size);
    leaves[leaf].rabitq.resize(size);
    leaves[leaf].i8_codes.resize(size * model.dim);
  });
  // Ranges count positions in the clusters' members, not leaves, so that one large leaf can be
  // shared among threads.
  base::ForkJoinPool::shared().parallel_ranges(
      records.size(), ENCODING_BATCH, [&](size_t begin, size_t end) {
        encode_members(records, model, space, leaf_of, clusters, begin, end, leaves);
      });
  return IvfIndex(std::move(model), std::move(records), std::move(leaves));
}

std::expected<IvfIndex, VectorError> IvfIndex::from_parts(CentroidModel model, VectorSet records,
                                                          std::vector<IvfLeaf> leaves) {
  const auto corrupt = [](const char* reason) {
    return std::unexpected(VectorError::corrupt_index(reason));
  };
  // An empty set passes whatever its dimension, as it has no vector to disagree.
  if (records.size() > 0 && records.dimension() != model.dim)
    return std::unexpected(VectorError::dimension_mismatch(model.dim, records.dimension()));
  for (size_t i = 1; i < records.size(); ++i) {
    // Equal neighbours are allowed, as several vectors may share one key.
    if (records.key(i) < records.key(i - 1)) return corrupt("records not in (id, scope) order");
  }
  if (leaves.size() != model.leaf_count()) return corrupt("leaf count does not match the model");

  LeafClaims claims(records.size());
  for (const IvfLeaf& leaf : leaves)
    KORVEL_TRY_VOID(claims.claim(leaf, [&](size_t record) { return records.key(record); }));
  // Must follow the claims of all leaves: only then is it known that a record was left without
  // one.
  KORVEL_TRY_VOID(claims.finish());
  return IvfIndex(std::move(model), std::move(records), std::move(leaves));
}

}  // namespace korvel::vector
