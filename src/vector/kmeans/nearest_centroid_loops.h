// The loops behind vector/kmeans/nearest_centroid.h.

using Floats = Lanes::Floats;

// Ranks of POINTS points, which lie component by component, for the centroids of one panel.
void rank_group(const float* panel, const float* offsets, const float* points, size_t dim,
                size_t stride, float* ranks) {
  // As many sums as there are registers for.
  constexpr size_t TOGETHER = Lanes::FLOATS == 16 ? 12 : 6;
  for (size_t lane = 0; lane < PANEL; lane += 2 * Lanes::FLOATS) {
    for (size_t first = 0; first < POINTS; first += TOGETHER) {
      Floats sums[TOGETHER][2];
      for (auto& sum : sums) {
        sum[0] = Lanes::load(offsets + lane);
        sum[1] = Lanes::load(offsets + lane + Lanes::FLOATS);
      }
      for (size_t i = 0; i < dim; ++i) {
        const Floats left = Lanes::load(panel + i * PANEL + lane);
        const Floats right = Lanes::load(panel + i * PANEL + lane + Lanes::FLOATS);
#pragma GCC unroll 12
        for (size_t point = 0; point < TOGETHER; ++point) {
          const Floats value = Lanes::all(points[i * POINTS + first + point]);
          sums[point][0] = Lanes::multiply_add(value, left, sums[point][0]);
          sums[point][1] = Lanes::multiply_add(value, right, sums[point][1]);
        }
      }
      for (size_t point = 0; point < TOGETHER; ++point) {
        float* const to = ranks + (first + point) * stride + lane;
        Lanes::store(to, sums[point][0]);
        Lanes::store(to + Lanes::FLOATS, sums[point][1]);
      }
    }
  }
}

// `count` is a multiple of PANEL here and below.
float highest_of(const float* ranks, size_t count) {
  Floats highest = Lanes::load(ranks);
  for (size_t i = Lanes::FLOATS; i < count; i += Lanes::FLOATS) {
    const Floats next = Lanes::load(ranks + i);
    highest = next > highest ? next : highest;
  }
  return largest_of(highest);
}

// Lists the first `most` numbers of ranks that reach `least`; returns how many were listed.
size_t list_at_least(const float* ranks, size_t count, float least, size_t most, uint32_t* found) {
  size_t listed = 0;
  for (size_t i = 0; i < count; i += Lanes::FLOATS) {
    uint32_t bits = Lanes::at_least(Lanes::load(ranks + i), Lanes::all(least));
    for (; bits != 0; bits &= bits - 1) {
      if (listed == most) return listed;
      found[listed++] = static_cast<uint32_t>(i) + static_cast<uint32_t>(__builtin_ctz(bits));
    }
  }
  return listed;
}

// In any order of the components: for bounds only.
double rough_squared_norm(const float* values, size_t dim) {
  Lanes::Doubles sums[2] = {Lanes::all(0.0), Lanes::all(0.0)};
  size_t i = 0;
  for (; i + 2 * Lanes::DOUBLES <= dim; i += 2 * Lanes::DOUBLES) {
    const Lanes::Doubles left = Lanes::widen(values + i);
    const Lanes::Doubles right = Lanes::widen(values + i + Lanes::DOUBLES);
    sums[0] += left * left;
    sums[1] += right * right;
  }
  double sum = 0;
  for (size_t lane = 0; lane < Lanes::DOUBLES; ++lane) sum += sums[0][lane] + sums[1][lane];
  for (; i < dim; ++i) sum += static_cast<double>(values[i]) * static_cast<double>(values[i]);
  return sum;
}
