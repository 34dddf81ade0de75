/*
 * Runs Lloyd's k-means on an evenly spaced sample. Training picks initial centroids, then repeats
 * three steps in a fixed order: assign the points, move centroids to the means, refill those left
 * without points. Parallel tasks share their input and write separate slices of the output.
 * Centroids move after the last assignment, so assign_nearest is the way to get assignments that
 * match the returned ones.
 */
#include "vector/kmeans/kmeans.h"

#include <algorithm>
#include <cmath>

#include "base/assert.h"
#include "base/fork_join.h"
#include "vector/kmeans/clusters.h"
#include "vector/kmeans/initial_centroids.h"
#include "vector/kmeans/nearest_centroid.h"
#include "vector/simd/wide_sums.h"
#include "vector/space/vector_candidate.h"

namespace korvel::vector {

namespace {

// Differs from the number of any centroid, so the first round cannot pass for a repeated
// assignment.
constexpr uint32_t UNASSIGNED = UINT32_MAX;
constexpr size_t POINTS_PER_TASK = 96;

void assign(const Points& points, std::span<const float> centroids, std::span<uint32_t> nearest) {
  const NearestCentroid index(centroids, static_cast<uint32_t>(points.dim()));
  base::ForkJoinPool::shared().parallel_ranges(
      nearest.size(), POINTS_PER_TASK, [&](size_t begin, size_t end) {
        index.find(points, begin, nearest.subspan(begin, end - begin));
      });
}

// Moves each centroid to the mean of its points.
void move_to_means(const Points& points, const Clusters& clusters, std::span<float> centroids) {
  const size_t dim = points.dim();
  base::parallel_for(centroids.size() / dim, [&](size_t centroid) {
    const std::span<const uint32_t> members = clusters[centroid];
    // Stays where it is until refill_empty moves it; going on would divide 0 by 0.
    if (members.empty()) return;
    // Sums run in 64 bits over members in ascending order, so rounding is the same however the
    // tasks are scheduled.
    std::vector<double> sums(dim);
    for (const uint32_t member : members) {
      const float* const values = points[member].data();
      for (size_t i = 0; i < dim; ++i) sums[i] += values[i];
    }
    const auto count = static_cast<double>(members.size());
    for (size_t i = 0; i < dim; ++i)
      centroids[centroid * dim + i] = static_cast<float>(sums[i] / count);
  });
}

// Moves centroids without points to the points farthest from their centroids, each to another one.
void refill_empty(const Points& points, std::span<const uint32_t> assigned,
                  const Clusters& clusters, std::span<float> centroids) {
  const size_t dim = points.dim();
  std::vector<uint32_t> empty;
  for (uint32_t i = 0; i < centroids.size() / dim; ++i) {
    if (clusters[i].empty()) empty.push_back(i);
  }
  if (empty.empty()) return;
  // No point belongs to a centroid that moves here, so the distances hold for all of them.
  std::vector<double> distances(points.size());
  base::parallel_for(points.size(), [&](size_t i) {
    squared_distances(points[i], centroids.subspan(size_t{assigned[i]} * dim, dim),
                      std::span(distances).subspan(i, 1));
  });
  BestScores farthest(empty.size());
  for (uint32_t i = 0; i < distances.size(); ++i) {
    if (!std::isnan(distances[i])) farthest.offer(distances[i], i);
  }
  const std::vector<BestScores::Entry> ranking = std::move(farthest).take();
  std::vector<bool> used(points.size());
  // Entries of the ranking are taken in turn, and none is a NaN, so the next one is never a used
  // point. With distances NaN, 1 and 9 and two empty centroids, the first takes point 0 and the
  // second point 2.
  auto next = ranking.begin();
  size_t first_unused = 0;
  for (const uint32_t centroid : empty) {
    while (first_unused < used.size() && used[first_unused]) ++first_unused;
    if (first_unused == used.size()) return;
    // No distance counts as greater than one that is not a number.
    const size_t chosen = std::isnan(distances[first_unused]) ? first_unused : (next++)->number;
    used[chosen] = true;
    std::ranges::copy(points[chosen], centroids.begin() + size_t{centroid} * dim);
  }
}

}  // namespace

std::vector<float> kmeans::train(std::span<const float> points, uint32_t dim, uint64_t k,
                                 uint64_t seed, const KmeansConfig& config) {
  if (points.empty() || k == 0) return {};
  const size_t count = points.size() / dim;
  const uint64_t most = std::max<uint64_t>(config.max_sample, 1);
  // The step is rounded up to keep the sample within `most`: 31 points and a limit of 10 give a
  // step of 4. Adding most - 1 before dividing could overflow for a huge max_sample.
  const Points sample(points, dim, count / most + (count % most != 0));

  std::vector<float> centroids;
  for (const uint32_t point :
       choose_initial_centroids(sample, std::min<uint64_t>(k, sample.size()), seed))
    centroids.insert(centroids.end(), sample[point].begin(), sample[point].end());
  std::vector<uint32_t> assigned(sample.size(), UNASSIGNED);
  std::vector<uint32_t> nearest(sample.size());
  for (uint64_t i = 0; i < config.iterations; ++i) {
    assign(sample, centroids, nearest);
    // The means of this assignment are already in place, so another round would change nothing.
    if (nearest == assigned) break;
    assigned.swap(nearest);
    const Clusters clusters(assigned, centroids.size() / dim);
    move_to_means(sample, clusters, centroids);
    // Must follow move_to_means: distances are measured to the moved centroids, while `clusters`
    // still tells which ones are empty.
    refill_empty(sample, assigned, clusters, centroids);
  }
  return centroids;
}

void kmeans::assign_nearest(std::span<const float> points, std::span<const float> centroids,
                            uint32_t dim, std::span<uint32_t> nearest) {
  KORVEL_ASSERT(points.size() == nearest.size() * dim, "one centroid is found for each point");
  // With one centroid or none, each point gets 0.
  if (!nearest.empty()) assign(Points(points, dim), centroids, nearest);
}

}  // namespace korvel::vector
