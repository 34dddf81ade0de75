#include "vector/space/score_bounds.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <limits>
#include <numeric>

#include "base/fork_join.h"
#include "vector/space/vector_candidate.h"

namespace korvel::vector {

namespace {

// A lower and an upper bound of a score, or of a number that orders vectors as the score does.
struct Bounds {
  float low;
  float high;
};

constexpr float INFINITE = std::numeric_limits<float>::infinity();

// Within these, products of squared norms neither overflow nor lose digits.
constexpr float LEAST_SQUARES = 1e-12F;
constexpr float MOST_SQUARES = 1e12F;

}  // namespace

}  // namespace korvel::vector

#define KORVEL_SIMD_LOOPS "vector/space/score_bounds_loops.h"
#include "vector/simd/simd_variants.h"

namespace korvel::vector {

namespace {

constexpr size_t CHUNK = 256;
// A thread gets no fewer values than this: less is done before another one has woken up.
constexpr size_t VALUES_PER_TASK = size_t{1} << 20;

bool are_safe(double squares) { return squares >= LEAST_SQUARES && squares <= MOST_SQUARES; }

// Bounds for at most CHUNK vectors.
//
// The share of a component goes through at most dim / 4 + 10 roundings on its way into a sum, each
// off by at most u = 2⁻²⁴: at least four sums run side by side in each vector, up to 7 components
// are left over, and the rest are those of its product and of adding the sums up. The sum is
// therefore off by at most e / (1 - e) of its terms' sizes, `error_` being e, and 22 u are left for
// rounding the bounds. Since e <= 0.01, a little more than e for each sum will do. The exact scores
// are rounded too, in 64 bits, which is nothing beside that.
class Bounder {
 public:
  Bounder(VectorMetric metric, std::span<const float> query)
      : metric_(metric),
        query_(query),
        error_(static_cast<double>(query.size() / 4 + 32) * 0x1p-24) {
    for (const double value : query) query_squares_ += value * value;
  }

  void bound(std::span<const float> rows, std::span<Bounds> bounds) const {
    const size_t count = bounds.size();
    std::array<float, CHUNK> sums;
    if (error_ > 0.01) return give_up(bounds);
    if (metric_ != VectorMetric::Cosine && metric_ != VectorMetric::Dot) {
      KORVEL_SIMD_CALL(
          add_up_distances(query_.data(), rows.data(), query_.size(), count, sums.data()));
      // All terms have one sign, so the error is relative to the sum itself.
      KORVEL_SIMD_CALL(
          bound_distances(sums.data(), count, static_cast<float>(1.1 * error_), bounds.data()));
      return;
    }
    if (!are_safe(query_squares_)) return give_up(bounds);
    std::array<float, CHUNK> squares;
    KORVEL_SIMD_CALL(add_up_products(query_.data(), rows.data(), query_.size(), count, sums.data(),
                                     squares.data()));
    if (metric_ == VectorMetric::Cosine) {
      // The sizes of a dot product's terms come to |q| |v| at most. Its error counts twice, that of
      // the vector's squared norm once; the rest is for products of errors.
      KORVEL_SIMD_CALL(bound_cosines(sums.data(), squares.data(), count,
                                     static_cast<float>(4 * error_ * query_squares_),
                                     bounds.data()));
      return;
    }
    float most = 0;
    for (const float square : std::span(squares).first(count)) {
      if (!(square <= MOST_SQUARES)) return give_up(bounds);
      most = std::max(most, square);
    }
    if (!are_safe(most)) return give_up(bounds);
    KORVEL_SIMD_CALL(bound_dot_products(
        sums.data(), count, static_cast<float>(1.2 * error_ * std::sqrt(query_squares_ * most)),
        bounds.data()));
  }

 private:
  static void give_up(std::span<Bounds> bounds) {
    std::ranges::fill(bounds, Bounds{-INFINITE, INFINITE});
  }

  VectorMetric metric_;
  std::span<const float> query_;
  double error_;
  double query_squares_ = 0;
};

}  // namespace

std::vector<uint32_t> possible_best(VectorMetric metric, std::span<const float> query,
                                    std::span<const float> stored, uint64_t k) {
  if (k == 0) return {};
  const size_t dim = query.size();
  const size_t count = stored.size() / dim;
  std::vector<uint32_t> left;
  if (k >= count / 8) {  // exact scores of all take no longer
    left.resize(count);
    std::iota(left.begin(), left.end(), 0);
    return left;
  }

  std::vector<Bounds> bounds(count);
  const Bounder bounder(metric, query);
  base::ForkJoinPool::shared().parallel_ranges(
      bounds.size(), VALUES_PER_TASK / dim + 1, [&](size_t begin, size_t end) {
        for (; begin < end; begin += CHUNK) {
          const size_t some = std::min(CHUNK, end - begin);
          bounder.bound(stored.subspan(begin * dim, some * dim),
                        std::span(bounds).subspan(begin, some));
        }
      });

  // At least k vectors reach the k-th highest of the lower bounds.
  BestScores surest(k);
  for (uint32_t i = 0; i < bounds.size(); ++i) surest.offer(bounds[i].low, i);
  const double least = std::move(surest).take().back().score();
  for (uint32_t i = 0; i < count; ++i) {
    if (!(bounds[i].high < least)) left.push_back(i);
  }
  return left;
}

}  // namespace korvel::vector
