#include "vector/kmeans/initial_centroids.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/fork_join.h"
#include "vector/simd/wide_sums.h"
#include "vector/space/gathered_rows.h"
#include "vector/space/xorshift.h"

namespace korvel::vector {

namespace {

// A point is kept once more in eight bits a component, a quarter of its size: reading all points
// for each new centroid is what takes the time. The coded point lies within `error` of the real
// one, so two real points are at least as far apart as their coded ones less both errors. Sums and
// roots here run in 64 bits: they are off by less than 1e-10 in proportion up to MAX_CODED_DIM, and
// a share of 1e-9 covers that wherever it counts.
struct CodedPoint {
  double scale;    // of the codes
  double squares;  // of the coded point's components
  double error;
  double reach;  // distance to the nearest centroid, and `error`
};

}  // namespace

}  // namespace korvel::vector

#define KORVEL_SIMD_LOOPS "vector/kmeans/initial_centroids_loops.h"
#include "vector/simd/simd_variants.h"

namespace korvel::vector {

namespace {

constexpr double INFINITE = std::numeric_limits<double>::infinity();
constexpr size_t POINTS_PER_TASK = 1024;
constexpr size_t MAX_CODED_DIM = size_t{1} << 17;  // products of longer codes might overflow

class Spread {
 public:
  explicit Spread(const Points& points)
      : points_(points),
        dim_(points.dim()),
        codes_(points.size() * points.dim()),
        coded_(points.size()),
        distances_(points.size()) {
    for_ranges([&](size_t begin, size_t end) {
      for (size_t i = begin; i < end; ++i) encode(i);
    });
  }

  // Squared, from each point to its nearest centroid.
  std::span<const double> distances() const { return distances_; }

  void add_centroid(size_t centroid) {
    const std::vector<int16_t> centre(codes_.begin() + centroid * dim_,
                                      codes_.begin() + (centroid + 1) * dim_);
    for_ranges([&](size_t begin, size_t end) {
      std::vector<uint32_t> nearer(end - begin);
      nearer.resize(KORVEL_SIMD_CALL(list_nearer(codes_.data(), coded_.data(), begin, end, dim_,
                                                 centre.data(), coded_[centroid], nearer.data())));
      measure(nearer, centroid);
    });
    has_centroid_ = true;
  }

 private:
  template <typename Task>
  void for_ranges(const Task& task) {
    base::ForkJoinPool::shared().parallel_ranges(coded_.size(), POINTS_PER_TASK, task);
  }

  void encode(size_t point) {
    int8_t* const codes = codes_.data() + point * dim_;
    float largest = 0;
    float nothing = 0;  // unless a value is infinite or not a number
    for (const float value : points_[point]) {
      nothing += value * 0;
      largest = std::max(largest, std::abs(value));
    }
    CodedPoint& coded = coded_[point];
    coded = {.scale = 0, .squares = 0, .error = INFINITE, .reach = INFINITE};
    if (nothing == 0 && dim_ <= MAX_CODED_DIM) {
      coded.scale = double{largest} / 127;
      const double factor = largest > 0 ? 127 / double{largest} : 0;
      double squares = 0;
      double errors = 0;
      for (size_t i = 0; i < dim_; ++i) {
        const double value = points_[point][i];
        codes[i] = static_cast<int8_t>(value * factor + std::copysign(0.5, value));
        const double difference = value - codes[i] * coded.scale;
        squares += static_cast<double>(codes[i] * codes[i]);
        errors += difference * difference;
      }
      coded.squares = squares * coded.scale * coded.scale;
      // Each difference is rounded as part of the coded value, however small it is.
      coded.error = std::sqrt(errors) * (1 + 1e-9) + std::sqrt(coded.squares) * 1e-12;
    }
  }

  // Measures the distances of some points to a new centroid.
  void measure(std::span<const uint32_t> some, size_t centroid) {
    std::vector<double> found;
    for_gathered_rows(
        points_, some, [&](std::span<const uint32_t> numbers, std::span<const float> rows) {
          found.resize(numbers.size());
          squared_distances(points_[centroid], rows, found);
          for (size_t i = 0; i < numbers.size(); ++i) {
            const uint32_t point = numbers[i];
            if (has_centroid_ && !(found[i] < distances_[point])) continue;
            distances_[point] = found[i];
            coded_[point].reach = std::sqrt(found[i]) * (1 + 1e-9) + coded_[point].error;
          }
        });
  }

  const Points points_;
  const size_t dim_;
  std::vector<int8_t> codes_;
  std::vector<CodedPoint> coded_;
  std::vector<double> distances_;
  bool has_centroid_ = false;
};

uint64_t splitmix(uint64_t seed) {
  uint64_t mixed = seed + 0x9E3779B97F4A7C15;
  mixed = (mixed ^ mixed >> 30) * 0xBF58476D1CE4E5B9;
  mixed = (mixed ^ mixed >> 27) * 0x94D049BB133111EB;
  return mixed ^ mixed >> 31;
}

size_t pick(std::span<const double> distances, double target) {
  for (size_t i = 0; i < distances.size(); ++i) {
    if (distances[i] > target) return i;
    target -= distances[i];
  }
  return distances.size() - 1;
}

}  // namespace

std::vector<uint32_t> choose_initial_centroids(const Points& points, size_t count, uint64_t seed) {
  Spread spread(points);
  Xorshift random(splitmix(seed));
  std::vector<uint32_t> chosen = {static_cast<uint32_t>(random.next() % spread.distances().size())};
  while (chosen.size() < count) {
    spread.add_centroid(chosen.back());
    double total = -0.0;
    for (const double distance : spread.distances()) total += distance;
    if (total <= 0) {
      // Every point lies on a centroid: what is missing are copies of the first.
      chosen.resize(count, 0);
      break;
    }
    const double target = Xorshift::fraction(random.next()) * total;
    chosen.push_back(static_cast<uint32_t>(pick(spread.distances(), target)));
  }
  return chosen;
}

}  // namespace korvel::vector
