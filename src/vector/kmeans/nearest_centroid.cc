#include "vector/kmeans/nearest_centroid.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "vector/simd/wide_sums.h"

namespace korvel::vector {

namespace {

constexpr size_t PANEL = 32;   // centroids that are multiplied side by side
constexpr size_t POINTS = 12;  // and points

}  // namespace

}  // namespace korvel::vector

#define KORVEL_SIMD_LOOPS "vector/kmeans/nearest_centroid_loops.h"
#include "vector/simd/simd_variants.h"

namespace korvel::vector {

namespace {

constexpr float NEVER = -std::numeric_limits<float>::infinity();
constexpr size_t RANK_BYTES = size_t{256} << 10;  // worked out at a time: stays in the cache
constexpr size_t MAX_GROUPS = 8;
// More centroids than this are measured together with all others instead of one by one.
constexpr size_t MAX_CLOSE = 16;

double squared_distance(std::span<const float> a, std::span<const float> b) {
  double sum = -0.0;
  for (size_t i = 0; i < a.size(); ++i) {
    const double difference = double{a[i]} - double{b[i]};
    sum += difference * difference;
  }
  return sum;
}

// The place of the least distance, the first of those equally near.
uint32_t place_of_least(std::span<const double> distances) {
  uint32_t place = 0;
  double least = std::numeric_limits<double>::infinity();
  for (uint32_t i = 0; i < distances.size(); ++i) {
    if (distances[i] < least) {
      least = distances[i];
      place = i;
    }
  }
  return place;
}

}  // namespace

// What one search reuses from point to point.
struct NearestCentroid::Scratch {
  std::vector<float> points;  // in groups of POINTS, component by component
  std::vector<float> ranks;   // of each point for all centroids
  std::vector<double> distances;
};

NearestCentroid::NearestCentroid(std::span<const float> centroids, uint32_t dim)
    : centroids_(centroids), dim_(dim), count_(centroids.size() / dim) {
  const size_t panels = (count_ + PANEL - 1) / PANEL;
  panels_.resize(panels * PANEL * dim);
  offsets_.resize(panels * PANEL, NEVER);
  for (size_t i = 0; i < count_; ++i) {
    const std::span<const float> centroid = centroids.subspan(i * dim, dim);
    float* const to = panels_.data() + i / PANEL * PANEL * dim + i % PANEL;
    for (size_t j = 0; j < dim; ++j) to[j * PANEL] = centroid[j];
    const double squares = KORVEL_SIMD_CALL(rough_squared_norm(centroid.data(), dim));
    offsets_[i] = static_cast<float>(-squares / 2);
    longest_ = std::isfinite(squares) ? std::max(longest_, std::sqrt(squares))
                                      : std::numeric_limits<double>::infinity();
  }
}

void NearestCentroid::find(const Points& points, size_t first, std::span<uint32_t> nearest) const {
  std::ranges::fill(nearest, 0);
  if (count_ <= 1) return;
  const size_t stride = offsets_.size();
  const size_t most_groups =
      std::clamp<size_t>(RANK_BYTES / (stride * POINTS * sizeof(float)), 1, MAX_GROUPS);
  const size_t groups_wanted = (nearest.size() + POINTS - 1) / POINTS;
  Scratch scratch;
  scratch.points.resize(std::min(groups_wanted, most_groups) * POINTS * dim_);
  scratch.ranks.resize(std::min(groups_wanted, most_groups) * POINTS * stride);

  for (size_t begin = 0; begin < nearest.size(); begin += most_groups * POINTS) {
    const size_t count = std::min(most_groups * POINTS, nearest.size() - begin);
    const size_t groups = (count + POINTS - 1) / POINTS;
    // What earlier points left in the last group does no harm.
    for (size_t i = 0; i < count; ++i) {
      float* const to = scratch.points.data() + i / POINTS * POINTS * dim_ + i % POINTS;
      const float* const from = points[first + begin + i].data();
      for (size_t j = 0; j < dim_; ++j) to[j * POINTS] = from[j];
    }
    for (size_t panel = 0; panel < stride; panel += PANEL) {
      for (size_t group = 0; group < groups; ++group) {
        KORVEL_SIMD_CALL(rank_group(panels_.data() + panel * dim_, offsets_.data() + panel,
                                    scratch.points.data() + group * POINTS * dim_, dim_, stride,
                                    scratch.ranks.data() + group * POINTS * stride + panel));
      }
    }
    for (size_t i = 0; i < count; ++i) {
      nearest[begin + i] = settle(points[first + begin + i],
                                  std::span(scratch.ranks).subspan(i * stride, stride), scratch);
    }
  }
}

uint32_t NearestCentroid::settle(std::span<const float> point, std::span<const float> ranks,
                                 Scratch& scratch) const {
  // With p the point and c a centroid, a rank is p·c - c²/2, which grows as the distance falls:
  // (p - c)² = p² - 2 rank. A share of it goes through at most dim + 1 roundings, those of its
  // product or of c²/2 and of all additions, each off by 2⁻²⁴; the sizes of all shares come to at
  // most |p| |c| + c²/2. The exact distances are rounded too, to 64 bits.
  const double norm = std::sqrt(KORVEL_SIMD_CALL(rough_squared_norm(point.data(), dim_)));
  const double sizes = longest_ * longest_ / 2 + norm * longest_;
  const double roundings = static_cast<double>(dim_ + 2) * 0x1p-24;
  if (!(sizes < 1e37) || roundings > 0.5) return find_exactly(point, scratch);
  const double reach = norm + longest_;
  const double error = 1.001 * roundings / (1 - roundings) * sizes +
                       reach * reach * static_cast<double>(dim_ + 4) * 0x1p-53 +
                       // Bounds the loss to underflow, also when subnormals are flushed to 0.
                       static_cast<double>(dim_ + 4) * 0x1p-125;

  const double highest = KORVEL_SIMD_CALL(highest_of(ranks.data(), ranks.size()));
  const float least =
      std::nextafter(static_cast<float>(highest - 2 * error), -std::numeric_limits<float>::max());
  std::array<uint32_t, MAX_CLOSE + 1> close;
  const size_t found = KORVEL_SIMD_CALL(
      list_at_least(ranks.data(), ranks.size(), least, close.size(), close.data()));
  if (found == 1) return close[0];
  if (found > MAX_CLOSE) return find_exactly(point, scratch);

  std::array<double, MAX_CLOSE> distances;
  for (size_t i = 0; i < found; ++i)
    distances[i] = squared_distance(centroids_.subspan(close[i] * dim_, dim_), point);
  return close[place_of_least(std::span(distances).first(found))];
}

uint32_t NearestCentroid::find_exactly(std::span<const float> point, Scratch& scratch) const {
  scratch.distances.resize(count_);
  squared_distances(point, centroids_, scratch.distances);
  return place_of_least(scratch.distances);
}

}  // namespace korvel::vector
