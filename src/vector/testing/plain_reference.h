// The vector index as plain loops, for the tests that hold the fast code against it, bit for bit.
// Every rule stands here once, its sums and comparisons in the order that fixes their result.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <limits>
#include <numeric>
#include <optional>
#include <set>
#include <span>
#include <tuple>
#include <utility>
#include <vector>

#include "base/logarithm.h"
#include "base/total_order.h"
#include "base/trigonometry.h"
#include "vector/ivf/ivf_leaf.h"
#include "vector/ivf/ivf_probe.h"
#include "vector/kmeans/centroid_model.h"
#include "vector/kmeans/kmeans.h"
#include "vector/space/vector_candidate.h"
#include "vector/space/vector_metric.h"
#include "vector/space/vector_record.h"

namespace korvel::vector::plain {

using Values = std::span<const float>;
using Points = std::vector<std::vector<float>>;

// Sums run over the components that both have. A sum of nothing is -0.0, where no start is given.

inline double dot(Values a, Values b, double sum = -0.0) {
  // A product of two floats is exact in a double, so only the additions round, and their order
  // fixes the result. Starting from -0.0 changes no sum, not even one of negative zeros, which a
  // start of 0.0 would turn positive.
  for (size_t i = 0; i < std::min(a.size(), b.size()); ++i) sum += double{a[i]} * double{b[i]};
  return sum;
}

inline double squared_distance(Values a, Values b) {
  double sum = -0.0;
  for (size_t i = 0; i < std::min(a.size(), b.size()); ++i) {
    const double difference = double{a[i]} - double{b[i]};
    sum += difference * difference;
  }
  return sum;
}

inline double norm(Values a) { return std::sqrt(dot(a, a)); }

inline double score(VectorMetric metric, Values query, Values stored) {
  if (metric == VectorMetric::Dot) return dot(query, stored);
  // Negated so that a higher score is the better one here too: (1, 5) and (4, 1) are 5 apart and
  // score -5.
  if (metric == VectorMetric::Euclidean) return -std::sqrt(squared_distance(query, stored));
  const double query_norm = norm(query);
  const double stored_norm = norm(stored);
  // A zero vector would otherwise divide 0 by 0 and score NaN. The norms take in whole vectors,
  // even where the dot product covers only the shared components.
  if (query_norm == 0 || stored_norm == 0) return 0;
  return dot(query, stored) / (query_norm * stored_norm);
}

inline void keep_best(std::vector<VectorCandidate>& hits, uint64_t k) {
  // The complement turns ascending keys into highest score first; ties go by document, then scope.
  // No scope counts as scope 0 here, so two such hits with the same score keep the order in which
  // they came.
  std::ranges::stable_sort(hits, {}, [](const VectorCandidate& hit) {
    return std::tuple(~base::total_order_key(hit.score), hit.key.identity,
                      hit.key.scope.value_or(0));
  });
  if (k < hits.size()) hits.resize(k);
}

// Does the work of VectorSet::sort on a copy. Records of equal keys keep their input order, and a
// position in the result is what build stores as record_index.
inline VectorSet sorted_by_key(const VectorSet& records) {
  std::vector<size_t> order(records.size());
  std::iota(order.begin(), order.end(), size_t{0});
  std::ranges::stable_sort(order, {}, [&](size_t index) { return records.key(index); });
  VectorSet sorted(records.dimension());
  for (const size_t index : order) {
    std::ranges::copy(records.values(index), sorted.append(records.key(index)).begin());
  }
  return sorted;
}

// Exact search without an index: scores every record that the selector admits. Going through them
// in key order settles what keep_best finds equal, such as no scope and scope 0 of one document:
// the one without scope comes first.
inline std::vector<VectorCandidate> search(const VectorSet& records, VectorMetric metric,
                                           Values query, uint64_t k, ScopeSelector selector) {
  const VectorSet sorted = sorted_by_key(records);
  std::vector<VectorCandidate> hits;
  for (size_t i = 0; i < sorted.size(); ++i) {
    if (!admits(selector, sorted.key(i).scope)) continue;
    // The plain:: matters: without it, argument-dependent lookup would also find the score of
    // korvel::vector through VectorMetric.
    hits.push_back({sorted.key(i), plain::score(metric, query, sorted.values(i))});
  }
  keep_best(hits, k);
  return hits;
}

// Both random sources shift this way and return the new state.
inline uint64_t draw(uint64_t& state) {
  // A state of 0 would stay 0 for ever, so rotation and spread_centroids both set the lowest bit
  // before the first draw.
  state ^= state << 13;
  state ^= state >> 7;
  state ^= state << 17;
  return state;
}

// Keeps the upper 53 bits, which a double holds exactly, so the result runs from 0 to 1 - 2^-53.
inline double fraction(uint64_t drawn) { return static_cast<double>(drawn >> 11) * 0x1p-53; }

// Normal samples, made in pairs, then each row orthogonal to those before it and of length 1.
inline Points rotation(uint32_t dim, uint64_t seed) {
  Points rows(dim, std::vector<float>(dim));
  uint64_t state = seed | 1;
  double radius = 0;
  base::SineCosine direction{};
  for (size_t i = 0; i < size_t{dim} * dim; ++i) {
    const bool is_first = i % 2 == 0;
    if (is_first) {
      // The Box-Muller method: one draw for the radius, the next for the angle, in this order.
      // Pairs run on across row ends: with dim 3, samples 2 and 3 fill the end of row 0 and the
      // start of row 1. The floor of 1e-12 keeps the logarithm finite and the radius below 7.44.
      radius = std::sqrt(-2 * base::natural_log(std::max(fraction(draw(state)), 1e-12)));
      direction = base::sine_cosine(fraction(draw(state)) * 6.283185307179586);
    }
    rows[i / dim][i % dim] =
        static_cast<float>(radius * (is_first ? direction.cosine : direction.sine));
  }
  // Rounding to float leaves a little of the earlier rows in the later ones after one pass of
  // Gram-Schmidt; the second pass removes most of it.
  for (int pass = 0; pass < 2; ++pass) {
    for (size_t k = 0; k < dim; ++k) {
      std::vector<float>& row = rows[k];
      for (size_t j = 0; j < k; ++j) {
        // Measured on the row as the rows before j have already changed it, so the loops cannot be
        // reordered without changing bits.
        const auto projection = static_cast<float>(dot(rows[j], row));
        for (size_t i = 0; i < dim; ++i) row[i] -= rows[j][i] * projection;
      }
      const double square = dot(row, row);
      // A row of which nothing is left becomes all zeros instead of being divided by 0.
      const float scale = square > 0 ? static_cast<float>(1 / std::sqrt(square)) : 0;
      for (float& value : row) value *= scale;
    }
  }
  return rows;
}

inline std::vector<float> rotate(const Points& rotation, Values values) {
  std::vector<float> rotated;
  for (const std::vector<float>& row : rotation) {
    // Summed in double and rounded to float once per component.
    rotated.push_back(static_cast<float>(dot(row, values)));
  }
  return rotated;
}

// Only a strictly smaller distance replaces the current one, so the lowest index wins among
// equals. The result is 0 if no distance is below infinity, as with NaN components or no centroids
// at all.
inline uint32_t nearest(const Points& centroids, Values point) {
  uint32_t nearest = 0;
  double least = std::numeric_limits<double>::infinity();
  for (uint32_t i = 0; i < centroids.size(); ++i) {
    const double distance = squared_distance(centroids[i], point);
    if (distance < least) {
      least = distance;
      nearest = i;
    }
  }
  return nearest;
}

// Mixes all bits of the seed, so that neighbouring seeds give unrelated draws. The arithmetic
// wraps modulo 2^64 by design.
inline uint64_t split_mix(uint64_t seed) {
  uint64_t z = seed + 0x9E3779B97F4A7C15;
  z = (z ^ (z >> 30)) * 0xBF58476D1CE4E5B9;
  z = (z ^ (z >> 27)) * 0x94D049BB133111EB;
  return z ^ (z >> 31);
}

inline Points sample_of(const Points& points, uint64_t max_sample) {
  const uint64_t most = std::max<uint64_t>(max_sample, 1);
  // Division rounded up, so the sample never exceeds `most` but may fall short of it: with at most
  // 4, 10 points give stride 3 and points 0, 3, 6, 9, while 9 points give only 0, 3, 6. Without
  // points the stride is 0, but then the loop below does not run.
  const uint64_t stride = points.size() / most + (points.size() % most != 0);
  Points sample;
  for (size_t i = 0; i < points.size(); i += stride) sample.push_back(points[i]);
  return sample;
}

// Picks centroids far apart: a point's chance grows with its distance to those picked before it.
inline Points spread_centroids(const Points& sample, uint64_t k, uint64_t seed) {
  uint64_t state = split_mix(seed) | 1;
  Points centroids = {sample[draw(state) % sample.size()]};
  std::vector<double> distances;
  for (const std::vector<float>& point : sample) {
    distances.push_back(squared_distance(point, centroids[0]));
  }
  while (centroids.size() < k) {
    const double total = std::accumulate(distances.begin(), distances.end(), -0.0);
    size_t pick = 0;
    // With a total of 0 there is nothing to weigh by. The first sample point not yet among the
    // centroids is taken, or else point 0 again, so that the loop still reaches k centroids.
    if (total <= 0) {
      const auto is_new = [&](const std::vector<float>& point) {
        return std::ranges::find(centroids, point) == centroids.end();
      };
      const auto found = std::ranges::find_if(sample, is_new);
      if (found != sample.end()) pick = static_cast<size_t>(found - sample.begin());
    } else {
      // Walks along the distances until the target falls within one. Distances 1, 0, 3 and a
      // fraction of 0.5 give target 2; point 0 lowers it to 1, point 1 leaves it, and point 2 is
      // picked. The strict comparison passes over points at distance 0, and the bound on pick
      // stops at the last point if rounding uses up the distances.
      double target = fraction(draw(state)) * total;
      while (pick + 1 < sample.size() && !(distances[pick] > target)) target -= distances[pick++];
    }
    centroids.push_back(sample[pick]);
    // Each entry holds the least distance to any centroid so far, so only the newest has to be
    // measured. The point just picked drops to 0 and loses its weight.
    for (size_t i = 0; i < sample.size(); ++i) {
      const double distance = squared_distance(sample[i], centroids.back());
      if (distance < distances[i]) distances[i] = distance;
    }
  }
  return centroids;
}

// Moves each centroid in place to the mean of its sample points, then gives those without points a
// far-off sample point. Needs a sample that is not empty and, for each of its points, an index
// below centroids.size() in `assigned`.
inline void move_to_means(Points& centroids, const Points& sample,
                          const std::vector<uint32_t>& assigned) {
  const size_t dim = sample[0].size();
  std::vector<std::vector<double>> sums(centroids.size(), std::vector<double>(dim));
  std::vector<uint64_t> counts(centroids.size());
  for (size_t i = 0; i < sample.size(); ++i) {
    ++counts[assigned[i]];
    for (size_t j = 0; j < dim; ++j) sums[assigned[i]][j] += double{sample[i][j]};
  }
  for (size_t c = 0; c < centroids.size(); ++c) {
    // The check on the count leaves a centroid without points where it was, rather than dividing
    // by 0; the loop below deals with it.
    for (size_t j = 0; j < dim && counts[c] > 0; ++j) {
      centroids[c][j] = static_cast<float>(sums[c][j] / static_cast<double>(counts[c]));
    }
  }

  std::set<size_t> used;
  for (size_t c = 0; c < centroids.size(); ++c) {
    if (counts[c] > 0) continue;
    std::optional<size_t> farthest;
    double most = 0;
    for (size_t i = 0; i < sample.size(); ++i) {
      if (used.contains(i)) continue;
      // Measured against the means just computed. An assigned centroid has at least one point, so
      // it is never one of those replaced in this loop, and the distances hold throughout.
      const double distance = squared_distance(sample[i], centroids[assigned[i]]);
      // The first candidate is taken even at distance 0; after it only a larger distance counts,
      // so the earliest point wins a tie. `used` keeps two empty centroids from landing on the
      // same point.
      if (!farthest || distance > most) {
        farthest = i;
        most = distance;
      }
    }
    if (!farthest) continue;
    used.insert(*farthest);
    centroids[c] = sample[*farthest];
  }
}

// Returns at most k centroids, fewer if the sample is smaller. With 0 iterations they are the
// spread ones, unmoved.
inline Points train(const Points& points, uint64_t k, uint64_t seed, const KmeansConfig& config) {
  if (points.empty() || k == 0) return {};
  const Points sample = sample_of(points, config.max_sample);
  Points centroids = spread_centroids(sample, std::min<uint64_t>(k, sample.size()), seed);
  std::vector<uint32_t> assigned;
  for (uint64_t iteration = 0; iteration < config.iterations; ++iteration) {
    std::vector<uint32_t> now;
    for (const std::vector<float>& point : sample) now.push_back(nearest(centroids, point));
    // The same assignment would give the same means again. In the first round `assigned` is empty
    // while `now` is not, so at least one move is made.
    if (now == assigned) break;
    assigned = std::move(now);
    move_to_means(centroids, sample, assigned);
  }
  return centroids;
}

// What coding and estimating share.
struct CodeSpace {
  CodeSpace(uint32_t dim, uint64_t seed)
      : rotation(plain::rotation(dim, seed)),
        inverse_sqrt_dim(1 / std::sqrt(static_cast<double>(dim))) {}

  // Codes and queries must be turned by the same rotation, or the bits would stand for other
  // directions than those the query is measured along.
  Points rotation;
  // The size of each component of a one-bit code read as a vector of length 1: for dim 4,
  // components of plus or minus 0.5.
  double inverse_sqrt_dim;
};

inline void append_one_bit_code(const CodeSpace& space, Values values, Values centroid,
                                IvfLeaf& leaf) {
  const size_t dim = values.size();
  std::vector<float> residual(dim);
  // Subtracted as floats, as probe does for the query; append_eight_bit_code subtracts as doubles.
  // Merging the two would change bits.
  for (size_t i = 0; i < dim; ++i) residual[i] = values[i] - centroid[i];
  RabitqFactors factors;
  factors.vector_norm = static_cast<float>(norm(values));
  factors.residual_dot_centroid = static_cast<float>(dot(residual, centroid, 0));
  factors.code_dot = 1;
  // One bit per component, rounded up to whole words: dim 65 takes two.
  std::vector<uint64_t> words((dim + 63) / 64);
  const double residual_norm = norm(residual);
  // A vector that lies on its centroid has no direction to code, and scaling by its length would
  // divide by 0. It still takes its place in rabitq, so that entries and codes stay aligned.
  if (residual_norm == 0) return leaf.rabitq.push_back(factors, words);

  factors.residual_norm = static_cast<float>(residual_norm);
  for (float& value : residual) value = static_cast<float>(double{value} / residual_norm);
  const std::vector<float> rotated = rotate(space.rotation, residual);
  double code_dot = 0;
  for (size_t i = 0; i < dim; ++i) {
    if (rotated[i] >= 0) words[i / 64] |= uint64_t{1} << (i % 64);
    // Sums up the dot product of the unit residual and its own code; each sign matches its bit,
    // hence the absolute value. A rotated residual of (0.6, -0.8) sets only bit 0 and gives 1.4 /
    // sqrt(2), about 0.99, where 1 would mean that the code points exactly the same way.
    code_dot += std::abs(double{rotated[i]}) * space.inverse_sqrt_dim;
  }
  factors.code_dot = static_cast<float>(code_dot);
  leaf.rabitq.push_back(factors, words);
}

inline void append_eight_bit_code(Values values, Values centroid, IvfLeaf& leaf) {
  double largest = 0;
  double residual_dot_centroid = 0;
  for (size_t i = 0; i < values.size(); ++i) {
    const double residual = double{values[i]} - double{centroid[i]};
    if (std::abs(residual) > largest) largest = std::abs(residual);
    residual_dot_centroid += double{centroid[i]} * residual;
  }
  // The largest residual gets code 127 or -127. If it is 31.75, the scale is 0.25, and a residual
  // of -1.125 becomes -4.5, rounded away from zero to -5.
  const double scale = largest / 127;
  // Writes to the last entry, so the caller must have added the entry of this vector already, as
  // build does.
  leaf.entries.back().i8 = {.scale = static_cast<float>(scale),
                            .vector_norm = static_cast<float>(norm(values)),
                            .residual_dot_centroid = static_cast<float>(residual_dot_centroid)};
  for (size_t i = 0; i < values.size(); ++i) {
    const double code = std::round((double{values[i]} - double{centroid[i]}) / scale);
    // Where all residuals are 0 the division gives NaN, and converting NaN to an integer is
    // undefined; such components are coded 0.
    const bool is_number = largest > 0 && !std::isnan(code);
    leaf.i8_codes.push_back(is_number ? static_cast<int8_t>(std::clamp(code, -127.0, 127.0))
                                      : int8_t{0});
  }
}

// Leaf i belongs to centroid i of the model's last level, and record_index in its entries counts
// into `records`, which is sorted by key. The space must be made from the model's dim and seed.
struct Index {
  CentroidModel model;
  CodeSpace space;
  VectorSet records;
  std::vector<IvfLeaf> leaves;
};

inline Points points_of(std::span<const float> values, uint32_t dim) {
  Points points;
  // Expects whole points: 6 values of dim 3 make two.
  for (size_t at = 0; at < values.size(); at += dim) {
    points.emplace_back(values.begin() + at, values.begin() + at + dim);
  }
  return points;
}

inline Index build(const VectorSet& unsorted, VectorMetric metric, uint64_t nlist, uint64_t seed,
                   const KmeansConfig& config) {
  const uint32_t dim = unsorted.dimension();
  Index index{.model = {.dim = dim, .metric = metric, .seed = seed, .levels = {{}}},
              .space = CodeSpace(dim, seed),
              .records = sorted_by_key(unsorted),
              .leaves = {}};
  Points points;
  for (size_t i = 0; i < index.records.size(); ++i) {
    points.emplace_back(index.records.values(i).begin(), index.records.values(i).end());
  }
  const Points centroids = train(points, nlist, seed, config);
  for (const std::vector<float>& centroid : centroids) {
    index.model.levels[0].insert(index.model.levels[0].end(), centroid.begin(), centroid.end());
    index.leaves.emplace_back(dim);
  }
  // Each turn adds an entry, its one-bit code and its eight-bit code to the same leaf, because the
  // estimates use one entry number for all three.
  for (uint32_t i = 0; i < points.size(); ++i) {
    // Assigned anew, since training saw only a sample and may have moved the centroids after its
    // last assignment.
    const uint32_t leaf = nearest(centroids, points[i]);
    IvfLeafEntry& entry = index.leaves[leaf].entries.emplace_back();
    entry.key = index.records.key(i);
    entry.record_index = i;
    append_one_bit_code(index.space, points[i], centroids[leaf], index.leaves[leaf]);
    append_eight_bit_code(points[i], centroids[leaf], index.leaves[leaf]);
  }
  return index;
}

// Returns all leaves, nearest first, and probe cuts the list. Equally near leaves keep the order
// of their numbers.
inline std::vector<uint32_t> nearest_leaves(const CentroidModel& model, Values query) {
  if (model.levels.empty()) return {};
  const Points centroids = points_of(model.levels.back(), model.dim);
  std::vector<uint32_t> leaves(centroids.size());
  std::iota(leaves.begin(), leaves.end(), 0);
  std::ranges::stable_sort(leaves, {}, [&](uint32_t leaf) {
    return base::total_order_key(squared_distance(centroids[leaf], query));
  });
  return leaves;
}

// A score guessed from a code, and by how much it may be off.
struct Estimate {
  double score;
  double bound;
};

// From a guessed dot product to a guessed score.
inline Estimate in_metric(VectorMetric metric, Estimate dot, double query_norm,
                          double vector_norm) {
  const auto at_least_0 = [](double value) { return value > 0 ? value : 0; };
  if (metric == VectorMetric::Dot) return dot;
  if (metric == VectorMetric::Cosine) {
    // The exact score is 0 in this case too, so the estimate is not off at all.
    if (query_norm == 0 || vector_norm == 0) return {0, 0};
    return {dot.score / (query_norm * vector_norm), dot.bound / (query_norm * vector_norm)};
  }
  // The squared distance is the sum of both squared norms minus twice the dot product. The root
  // makes the error lopsided, so the larger side is the bound: squares of 25, a dot product of 8
  // and a bound of 4.5 give distance 3, between 0 and 4.24, hence a bound of 3. Estimates can push
  // the difference below 0, which must not reach the root.
  const double squares = query_norm * query_norm + vector_norm * vector_norm;
  const double distance = std::sqrt(at_least_0(squares - 2 * dot.score));
  const double least = std::sqrt(at_least_0(squares - 2 * (dot.score + dot.bound)));
  const double most = std::sqrt(at_least_0(squares - 2 * (dot.score - dot.bound)));
  const double bound = distance - least;
  return {-distance, most - distance > bound ? most - distance : bound};
}

// A leaf as a query sees it.
struct ProbedLeaf {
  const IvfLeaf* leaf;
  std::vector<float> residual;  // query minus centroid
  // Query times centroid, the part of the dot product that all entries of the leaf share.
  double centroid_dot;
  double query_norm;
};

inline Estimate one_bit_estimate(const CodeSpace& space, VectorMetric metric,
                                 const ProbedLeaf& probed, Values rotated_residual, size_t entry) {
  const RabitqFactors factors = probed.leaf->rabitq.factors(entry);
  // With both vectors split into centroid plus residual, their dot product is query times
  // centroid, plus centroid times the stored residual, plus residual times residual. The first two
  // parts are known; only the last has to be estimated from the code.
  Estimate estimate{double{factors.residual_dot_centroid} + probed.centroid_dot, 0};
  if (factors.residual_norm != 0) {
    const std::vector<uint64_t> bits = probed.leaf->rabitq.words(entry);
    double sum = 0;
    for (size_t i = 0; i < rotated_residual.size(); ++i) {
      const bool is_set = (bits[i / 64] >> (i % 64)) & 1;
      sum += is_set ? double{rotated_residual[i]} : -double{rotated_residual[i]};
    }
    const double length = factors.residual_norm;
    const double query_length = norm(probed.residual);
    // Keeps the divisions below away from 0.
    const double code_dot = std::clamp(double{factors.code_dot}, 1e-6, 1.0);
    // `off` is the sine to the cosine code_dot, so it grows as the code points further away from
    // the residual. A code_dot of 0.8 gives 0.6, and the second term of the bound becomes 1.4 *
    // 0.6 / 0.8 = 1.05 times the query length, before scaling by `length`.
    const double rest = 1 - code_dot * code_dot;
    const double off = std::sqrt(rest > 0 ? rest : 0);
    estimate.score += length * (sum * space.inverse_sqrt_dim / code_dot);
    estimate.bound =
        length * (query_length * 1e-4 + (off + code_dot) * query_length * off / code_dot);
  }
  return in_metric(metric, estimate, probed.query_norm, factors.vector_norm);
}

inline Estimate eight_bit_estimate(VectorMetric metric, const ProbedLeaf& probed, size_t entry) {
  const I8Factors& factors = probed.leaf->entries[entry].i8;
  Estimate estimate{double{factors.residual_dot_centroid} + probed.centroid_dot, 0};
  // Scale 0 means that the residual was 0, and the known parts are the whole dot product.
  if (factors.scale != 0) {
    const std::span<const int8_t> codes = probed.leaf->i8_code(entry);
    const double scale = factors.scale;
    double sizes = 0;
    double sum = 0;
    for (size_t i = 0; i < codes.size(); ++i) {
      sizes += std::abs(double{probed.residual[i]});
      sum += static_cast<double>(codes[i]) * double{probed.residual[i]};
    }
    // Rounding moves a component by at most half a scale, so the error is at most that times the
    // summed sizes of the query residual. The small second term grows with the result and stays
    // above 0.
    estimate.bound = 0.5 * scale * sizes + (std::abs(scale * sum) + 1) * 1e-9;
    estimate.score += scale * sum;
  }
  return in_metric(metric, estimate, probed.query_norm, factors.vector_norm);
}

inline uint64_t saturating_product(uint64_t a, uint64_t b) {
  uint64_t product;
  // Wrapping would turn a huge request into a tiny one: 2^63 times 2 would be 0, and probe would
  // look at no candidates.
  return __builtin_mul_overflow(a, b, &product) ? std::numeric_limits<uint64_t>::max() : product;
}

inline IvfProbeResult probe(const Index& index, Values query, uint64_t k, ScopeSelector selector,
                            const std::function<bool(const index::DocVersionId&)>& filter,
                            const IvfSearchParams& params) {
  // Works in stages: one-bit estimates rank the admitted entries of the nearest leaves, eight-bit
  // codes may reorder the front, and exact scores decide among those left. The query must have the
  // dimension of the index, and an empty filter admits every document.
  const VectorMetric metric = index.model.metric;
  struct Candidate {
    Estimate estimate;
    size_t leaf_slot;
    size_t entry;
    uint32_t record_index;
  };
  const auto rank = [](const Candidate& candidate) {
    // The sign of a NaN differs from compiler to compiler, so all of them rank last.
    const double score = candidate.estimate.score;
    const double ranked = std::isnan(score) ? -std::numeric_limits<double>::quiet_NaN() : score;
    // Ties go to the lower record_index, thus to the key order of the records, whichever leaf they
    // lie in.
    return std::pair(~base::total_order_key(ranked), candidate.record_index);
  };
  IvfProbeResult result;
  if (k == 0) return result;

  std::vector<uint32_t> leaf_ids = plain::nearest_leaves(index.model, query);
  // Takes at least one leaf, even for nprobe 0, and no more than there are. Empty leaves are
  // skipped only later, so they count as probed.
  leaf_ids.resize(std::min<uint64_t>(std::max<uint64_t>(params.nprobe, 1), leaf_ids.size()));
  result.leaves_probed = leaf_ids.size();
  std::vector<ProbedLeaf> probed;
  std::vector<Candidate> candidates;
  for (const uint32_t id : leaf_ids) {
    const IvfLeaf& leaf = index.leaves[id];
    if (leaf.entries.empty()) continue;
    const Values centroid = index.model.leaf_centroid(id);
    std::vector<float> residual(query.size());
    for (size_t i = 0; i < query.size(); ++i) residual[i] = query[i] - centroid[i];
    const std::vector<float> rotated = rotate(index.space.rotation, residual);
    // Candidates refer to this element by its number, since a later push_back may move it.
    probed.push_back({&leaf, residual, dot(query, centroid, 0), norm(query)});
    for (size_t i = 0; i < leaf.entries.size(); ++i) {
      const IvfLeafEntry& entry = leaf.entries[i];
      // Filtering before ranking keeps refused entries from using up places in the windows below.
      if (!admits(selector, entry.key.scope) || (filter && !filter(entry.key.identity))) continue;
      candidates.push_back({one_bit_estimate(index.space, metric, probed.back(), rotated, i),
                            probed.size() - 1, i, entry.record_index});
    }
  }
  result.candidates = candidates.size();
  std::ranges::stable_sort(candidates, {}, rank);

  if (params.i8_multiplier != 0 && !params.bound_refine) {
    // Only this front part is estimated again and sorted, within itself; the rest keeps its
    // one-bit estimates and its places. With k 10, a multiplier of 4 and 30 candidates, all 30 are
    // taken.
    result.i8_rescored =
        std::min<uint64_t>(saturating_product(k, params.i8_multiplier), candidates.size());
    const std::span head = std::span(candidates).first(result.i8_rescored);
    for (Candidate& candidate : head) {
      candidate.estimate = eight_bit_estimate(metric, probed[candidate.leaf_slot], candidate.entry);
    }
    std::ranges::stable_sort(head, {}, rank);
  }

  const auto score_exactly = [&](const Candidate& candidate) {
    const VectorKey& key = probed[candidate.leaf_slot].leaf->entries[candidate.entry].key;
    result.hits.push_back(
        {key, plain::score(metric, query, index.records.values(candidate.record_index))});
  };
  const uint64_t window = std::min<uint64_t>(
      saturating_product(k, std::max<uint64_t>(params.refine_multiplier, 1)), candidates.size());
  for (const Candidate& candidate : std::span(candidates).first(window)) score_exactly(candidate);
  if (params.bound_refine) {
    double threshold = -std::numeric_limits<double>::infinity();
    // Fewer than k hits mean that the window already took all candidates, so none is left to
    // compare with the threshold.
    if (k <= result.hits.size()) {
      // A copy, because keep_best cuts its argument while all hits are still needed for the count
      // and the final ranking.
      std::vector<VectorCandidate> best = result.hits;
      keep_best(best, k);
      threshold = best.back().score;
    }
    for (const Candidate& candidate : std::span(candidates).subspan(window)) {
      // Scores whatever could still reach the k-th best score. Equality passes, since a tie may be
      // won by key. The threshold stays fixed as hits are added.
      if (threshold <= candidate.estimate.score + candidate.estimate.bound) {
        score_exactly(candidate);
      }
    }
  }
  // Counted before keep_best cuts the hits to k.
  result.exact_rescored = result.hits.size();
  keep_best(result.hits, k);
  return result;
}

}  // namespace korvel::vector::plain
