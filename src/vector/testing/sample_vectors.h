// Vectors of the kind that language models make of texts, for measuring recall and speed.
//
// They gather around 2,000 topics, a few of them much more frequent than most, which run into one
// another: a vector's distance to the middle of its topic is half of that between two middles. Like
// real ones they vary in far fewer directions than they have components, some directions counting
// more than others, share a common part, and differ a little in length. Queries are vectors of
// other numbers than the stored ones.
#pragma once

#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

#include "base/fork_join.h"
#include "vector/space/vector_record.h"

namespace korvel::vector {

// Threads: immutable once made; any number may ask for vectors.
class SampleVectors {
 public:
  explicit SampleVectors(uint32_t dim) : dim_(dim), directions_((DIRECTIONS + 1) * size_t{dim}) {
    Random random(dim);
    for (float& value : directions_) value = random.normal();
  }

  // The vector of this number, always the same.
  void fill(uint64_t number, std::span<float> values) const {
    Random random(number);
    const double uniform = static_cast<double>(random.next() >> 11) * 0x1p-53;
    Random topic(TOPICS_SEED + static_cast<uint64_t>(TOPICS * uniform * uniform));
    const std::span common = std::span(directions_).last(dim_);
    for (size_t i = 0; i < dim_; ++i) values[i] = common[i] + NOISE * random.normal();
    for (size_t direction = 0; direction < DIRECTIONS; ++direction) {
      const float weight = 1 / std::sqrt(1 + static_cast<float>(direction) / 8);
      const float place = weight * (topic.normal() + SPREAD * random.normal());
      const float* const along = &directions_[direction * dim_];
      for (size_t i = 0; i < dim_; ++i) values[i] += place * along[i];
    }
    float square = 0;
    for (const float value : values) square += value * value;
    const float scale = (1 + 0.05F * random.normal()) / std::sqrt(square);
    for (float& value : values) value *= scale;
  }

  std::vector<float> vector(uint64_t number) const {
    std::vector<float> values(dim_);
    fill(number, values);
    return values;
  }

  // The vectors below `count`, each of a document of its own with that number as log position.
  VectorSet records(uint64_t count) const {
    VectorSet records(dim_);
    records.reserve(count);
    std::vector<std::span<float>> places;
    for (uint64_t i = 0; i < count; ++i) places.push_back(records.append({{1, i}, {}}));
    base::parallel_for(count, [&](size_t i) { fill(i, places[i]); });
    return records;
  }

 private:
  static constexpr uint64_t TOPICS = 2'000;
  static constexpr uint64_t TOPICS_SEED = uint64_t{1} << 40;
  static constexpr size_t DIRECTIONS = 32;
  static constexpr float SPREAD = 0.7F;
  static constexpr float NOISE = 0.5F;

  class Random {
   public:
    explicit Random(uint64_t seed) : state_(seed) { state_ = next(); }

    uint64_t next() {
      uint64_t z = state_ += 0x9E3779B97F4A7C15;
      z = (z ^ (z >> 30)) * 0xBF58476D1CE4E5B9;
      z = (z ^ (z >> 27)) * 0x94D049BB133111EB;
      return z ^ (z >> 31);
    }
    // Near enough to a normal distribution, and the same everywhere.
    float normal() {
      const uint64_t drawn = next();
      const uint64_t sum =
          (drawn & 0xFFFF) + ((drawn >> 16) & 0xFFFF) + ((drawn >> 32) & 0xFFFF) + (drawn >> 48);
      return (static_cast<float>(sum) * 0x1p-16F - 2) * 1.7320508F;
    }

   private:
    uint64_t state_;
  };

  uint32_t dim_;
  std::vector<float> directions_;  // the common part last
};

}  // namespace korvel::vector
