// The loops behind vector/ivf/ivf_shortlist.h. Arrays of ranks, sums and rotated values are filled
// up to a multiple of PADDING.

using Doubles = Lanes::Doubles;
using Floats = Lanes::Floats;

// The difference of a query to a centroid, and what else they have to do with each other.
void compare_with_centroid(const float* query, const float* centroid, size_t dim, float* residual,
                           LeafTerms& terms) {
  Doubles low = Lanes::all(0.0);
  Doubles high = low;
  Floats squares = Lanes::all(0.0F);
  Floats total = squares;
  size_t i = 0;
  for (; i + Lanes::FLOATS <= dim; i += Lanes::FLOATS) {
    const Floats a = Lanes::load(query + i);
    const Floats b = Lanes::load(centroid + i);
    Lanes::store(residual + i, a - b);
    total += size_of(a - b);
    low += Lanes::widen_low(a) * Lanes::widen_low(b);
    high += Lanes::widen_high(a) * Lanes::widen_high(b);
    squares = Lanes::multiply_add(a - b, a - b, squares);
  }
  double lanes[Lanes::DOUBLES];
  Lanes::store(lanes, low + high);
  terms.query_dot_centroid = 0;
  for (const double lane : lanes) terms.query_dot_centroid += lane;
  terms.residual_square = Lanes::sum(squares);
  terms.residual_total = Lanes::sum(total);
  for (; i < dim; ++i) {
    const float difference = query[i] - centroid[i];
    residual[i] = difference;
    terms.query_dot_centroid += static_cast<double>(query[i]) * static_cast<double>(centroid[i]);
    terms.residual_square += difference * difference;
    terms.residual_total += difference < 0 ? -difference : difference;
  }
}

// The difference of two rotated vectors, and the total size of what it came from and came to.
float subtract_rotated(const float* query, const float* centroid, size_t padded_dim,
                       float* residual) {
  Floats total = Lanes::all(0.0F);
  for (size_t i = 0; i < padded_dim; i += Lanes::FLOATS) {
    const Floats a = Lanes::load(query + i);
    const Floats b = Lanes::load(centroid + i);
    Lanes::store(residual + i, a - b);
    total += size_of(a) + size_of(b) + 2.0F * size_of(a - b);
  }
  return Lanes::sum(total);
}

struct Margin {
  Floats largest;
  Floats check;  // no number once a rank is infinite or none
};

// Ranks codes of a block from `first` on, as many as there are lanes.
void rank_lanes(const RabitqCodes::Factors& factors, size_t first, Floats sum,
                const RankTerms& terms, float* ranks, Margin& margin) {
  const Floats residual_norm = Lanes::load(factors.residual_norm + first);
  Floats code_dot = Lanes::load(factors.code_dot + first);
  const Floats vector_norm = Lanes::load(factors.vector_norm + first);
  const Floats residual_dot_centroid = Lanes::load(factors.residual_dot_centroid + first);
  code_dot = code_dot < 1e-6F ? Lanes::all(1e-6F) : code_dot;
  code_dot = code_dot > 1.0F ? Lanes::all(1.0F) : code_dot;
  const Floats slope = residual_norm / code_dot;
  const Floats along = slope * (sum * terms.scale);
  const Floats product = residual_dot_centroid + terms.query_dot_centroid + along;
  Floats uncertainty =
      size_of(slope) * terms.uncertainty + terms.least_uncertainty +
      (size_of(residual_dot_centroid) + terms.query_dot_centroid_size + size_of(along)) *
          RANK_ROUNDING;
  Floats rank = product;
  if (terms.metric == VectorMetric::Cosine) {
    const Floats zero = Lanes::all(0.0F);
    rank = vector_norm == 0.0F ? zero : product / vector_norm;
    uncertainty = vector_norm == 0.0F ? zero : uncertainty / vector_norm + LEAST_UNCERTAINTY;
  } else if (terms.metric != VectorMetric::Dot) {
    const Floats squares = vector_norm * vector_norm + terms.query_square;
    rank = 2.0F * product - squares;
    rank = rank > 0.0F ? Lanes::all(0.0F) : rank;
    uncertainty = 2.0F * uncertainty + squares * RANK_ROUNDING;
  }
  Lanes::store(ranks, rank);
  margin.largest = uncertainty > margin.largest ? uncertainty : margin.largest;
  margin.check += (rank - rank) + (uncertainty - uncertainty);
}

// Ranks blocks of codes by rough sums. Returns how far a rank may be off, no number if one can't be
// told.
float rank_codes(const RabitqCodes::Factors* factors, size_t blocks, const float* sums,
                 const RankTerms& terms, float* ranks) {
  Margin margin{Lanes::all(LEAST_UNCERTAINTY), Lanes::all(0.0F)};
  for (size_t block = 0; block < blocks; ++block) {
    for (size_t first = 0; first < RabitqCodes::BLOCK; first += Lanes::FLOATS) {
      const size_t at = block * RabitqCodes::BLOCK + first;
      rank_lanes(factors[block], first, Lanes::load(sums + at), terms, ranks + at, margin);
    }
  }
  return largest_of(margin.largest) + Lanes::sum(margin.check);
}

// The sum of values with the signs of a code.
double signed_sum(const float* values, const uint64_t* signs, size_t padded_dim) {
  using Bits [[gnu::vector_size(sizeof(Floats))]] = uint32_t;
  Bits places;
  for (uint32_t lane = 0; lane < Lanes::FLOATS; ++lane) places[lane] = 31 - lane;
  Doubles sum = Lanes::all(0.0);
  for (size_t i = 0; i < padded_dim; i += Lanes::FLOATS) {
    const auto word = static_cast<uint32_t>(signs[i / 64] >> (i % 64));
    // A value changes its own sign, the highest bit, where that of the code is clear.
    const Bits changes = ~((Bits{} + word) << places) & 0x80000000U;
    const auto signed_values = (Floats)((Bits)Lanes::load(values + i) ^ changes);
    sum += Lanes::widen_low(signed_values) + Lanes::widen_high(signed_values);
  }
  double lanes[Lanes::DOUBLES];
  Lanes::store(lanes, sum);
  double total = 0;
  for (const double lane : lanes) total += lane;
  return total;
}

constexpr size_t PARTS = 4;

// How often code_product() rounds what a component adds to it.
size_t code_product_roundings(size_t dim) {
  return dim / (PARTS * Lanes::FLOATS) + dim % (PARTS * Lanes::FLOATS) + 10;
}

// The sum of products with an eight-bit code, of which there are `dim`.
float code_product(const float* values, const int8_t* codes, size_t dim) {
  Floats sums[PARTS];
  for (Floats& sum : sums) sum = Lanes::all(0.0F);
  size_t i = 0;
  for (; i + PARTS * Lanes::FLOATS <= dim; i += PARTS * Lanes::FLOATS) {
    for (size_t part = 0; part < PARTS; ++part) {
      const size_t at = i + part * Lanes::FLOATS;
      sums[part] =
          Lanes::multiply_add(load_codes(codes + at), Lanes::load(values + at), sums[part]);
    }
  }
  float rest = 0;
  for (; i < dim; ++i) rest += static_cast<float>(codes[i]) * values[i];
  return Lanes::sum((sums[0] + sums[1]) + (sums[2] + sums[3])) + rest;
}

// The same for many codes. `ahead` counts all pointers in `codes`, also those behind `count`: codes
// lie far apart, and the processor can't guess where.
void code_products(const float* values, size_t dim, const int8_t* const* codes, size_t count,
                   size_t ahead, float* sums) {
  constexpr size_t DISTANCE = 8;
  constexpr size_t CACHE_LINE = 64;
  for (size_t i = 0; i < count; ++i) {
    if (i + DISTANCE < ahead) {
      const int8_t* const next = codes[i + DISTANCE];
      for (size_t at = 0; at < dim; at += CACHE_LINE) __builtin_prefetch(next + at);
    }
    sums[i] = code_product(values, codes[i], dim);
  }
}
