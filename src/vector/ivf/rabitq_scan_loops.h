// The loops behind vector/ivf/rabitq_scan.h.

using Floats = Lanes::Floats;
using Shorts [[gnu::vector_size(sizeof(Floats))]] = uint16_t;
using Ints [[gnu::vector_size(sizeof(Floats))]] = int32_t;

// The largest size of a value; `total` is that of all sizes, and not finite unless all values are.
float largest_size(const float* values, size_t dim, float& total) {
  Floats largest = Lanes::all(0.0F);
  Floats sum = largest;
  for (size_t i = 0; i < dim; i += Lanes::FLOATS) {
    const Floats sizes = size_of(Lanes::load(values + i));
    // A value that is no number fails this comparison and is passed over, so only the sum tells
    // the caller of it.
    largest = sizes > largest ? sizes : largest;
    sum += sizes;
  }
  total = Lanes::sum(sum);
  return largest_of(largest);
}

// Values in whole steps of size `step`. Returns the total size of what that leaves out.
float count_steps(const float* values, size_t dim, float step, float steps_of_1, int16_t* steps) {
  constexpr float TO_WHOLE = 0x1.8p23F;  // numbers of this size have no fractions
  Floats lost = Lanes::all(0.0F);
  for (size_t i = 0; i < dim; i += Lanes::FLOATS) {
    const Floats part = Lanes::load(values + i);
    // Adding the constant rounds the fraction away, and subtracting it leaves the nearest whole
    // number: 2.7 becomes 3. The brackets matter, as reordering would undo this.
    const Floats whole = (part * steps_of_1 + TO_WHOLE) - TO_WHOLE;
    // When the step and its inverse are 0, each whole is 0 and the full size of each value counts
    // as lost.
    lost += size_of(part - whole * step);
    const Ints counts = __builtin_convertvector(whole, Ints);
    for (size_t lane = 0; lane < Lanes::FLOATS; ++lane)
      steps[i + lane] = static_cast<int16_t>(counts[lane]);
  }
  return Lanes::sum(lost);
}

// Stores for each four steps the sums of all 16 selections, so that four sign bits serve as an
// index. Steps 5, -2, 7, 1 at index 5, bits 0 and 2, give 12, kept as 0x800C: 0x0C goes to the
// lower bytes and 0x80 to the upper ones.
void fill_tables(const int16_t* steps, size_t count, RabitqScan::Tables* tables) {
  using Sums [[gnu::vector_size(32)]] = uint16_t;
  using Halves [[gnu::vector_size(16)]] = uint8_t;
  constexpr uint16_t SET = 0xFFFF;
  constexpr Sums WHERE_SET[] = {
      {0, SET, 0, SET, 0, SET, 0, SET, 0, SET, 0, SET, 0, SET, 0, SET},
      {0, 0, SET, SET, 0, 0, SET, SET, 0, 0, SET, SET, 0, 0, SET, SET},
      {0, 0, 0, 0, SET, SET, SET, SET, 0, 0, 0, 0, SET, SET, SET, SET},
      {0, 0, 0, 0, 0, 0, 0, 0, SET, SET, SET, SET, SET, SET, SET, SET},
  };
  for (size_t table = 0; table < count; ++table) {
    for (size_t four = 0; four < 8; ++four, steps += 4) {
      // Four steps of at most 8191 add up to no more than 32764 either way, so with this offset no
      // sum wraps.
      Sums sums = Sums{} + uint16_t{0x8000};
      for (size_t i = 0; i < 4; ++i) sums += WHERE_SET[i] & static_cast<uint16_t>(steps[i]);
      const Halves lower = __builtin_convertvector(sums, Halves);
      const Halves upper = __builtin_convertvector(sums >> 8, Halves);
      // Part four / 2 belongs to the sign byte of that number, and four % 2 to its lower or upper
      // half. sum_blocks relies on this when it offsets signs and tables by the same `at`.
      __builtin_memcpy(tables[table].bytes[0][four % 2] + four / 2 * 16, &lower, 16);
      __builtin_memcpy(tables[table].bytes[1][four % 2] + four / 2 * 16, &upper, 16);
    }
  }
}

using Sums [[gnu::vector_size(32)]] = uint32_t;

// Adds the parts of a vector, in units of `unit`.
void add_parts(Shorts values, uint32_t unit, Sums& sums) {
  using Part [[gnu::vector_size(16)]] = uint16_t;
  Part parts[sizeof(Shorts) / sizeof(Part)];
  __builtin_memcpy(parts, &values, sizeof(values));
  Part sum = parts[0];
  for (size_t i = 1; i < sizeof(Shorts) / sizeof(Part); ++i) sum += parts[i];
  sums += __builtin_convertvector(sum, Sums) * unit;
}

void sum_blocks(const RabitqCodes::Signs* signs, size_t signs_per_block, size_t blocks,
                const RabitqScan::Tables* tables, uint32_t bias, float step, float* to) {
  // Each code gets two lookups from each of four bytes per Signs, of at most 255 each: 32 · 8 ·
  // 255 = 65280 still fits, even after add_parts has joined the parts.
  constexpr size_t TOGETHER = 32;  // the sum of more might not fit into 16 bits
  for (size_t block = 0; block < blocks; ++block, signs += signs_per_block) {
    Sums first_codes{};  // of each pair
    Sums second_codes{};
    for (size_t begin = 0; begin < signs_per_block; begin += TOGETHER) {
      // Two codes share 16 bits; the second one's sum is kept apart, and taken off at the end.
      Shorts both[2] = {};
      Shorts second[2] = {};
      const size_t end = begin + TOGETHER < signs_per_block ? begin + TOGETHER : signs_per_block;
      for (size_t i = begin; i < end; ++i) {
#pragma GCC unroll 4
        for (size_t at = 0; at < 64; at += sizeof(Bytes)) {
          Bytes some;
          __builtin_memcpy(&some, &signs[i].bytes[0][0] + at, sizeof(some));
          const Bytes places[] = {some & 0x0F, some >> 4};
#pragma GCC unroll 2
          for (size_t four = 0; four < 2; ++four) {
#pragma GCC unroll 2
            for (size_t half = 0; half < 2; ++half) {
              const auto found = (Shorts)look_up(tables[i].bytes[half][four] + at, places[four]);
              both[half] += found;
              second[half] += found >> 8;
            }
          }
        }
      }
      for (uint32_t half = 0; half < 2; ++half) {
        // The second half holds the upper bytes of the table sums, worth 256 each.
        const uint32_t unit = half == 0 ? 1 : 256;
        // `both` may have wrapped, but the difference is still right modulo 2¹⁶. Entries 0x0302
        // and 0x0504 add up to 0x0806 with a second sum of 8, which leaves 6 for the first code.
        add_parts(both[half] - (second[half] << 8), unit, first_codes);
        add_parts(second[half], unit, second_codes);
      }
    }
    using Results [[gnu::vector_size(32)]] = float;
    using Signed [[gnu::vector_size(32)]] = int32_t;
    // The bias takes off the offsets and the sum of all steps. For the four steps above at index
    // 5: 2 · (32768 + 12) - (65536 + 11) = 13 = 5 + 2 + 7 - 1. Unsigned wrapping is harmless,
    // since the result is read as signed.
    const Results first = __builtin_convertvector((Signed)(2 * first_codes - bias), Results) * step;
    const Results second =
        __builtin_convertvector((Signed)(2 * second_codes - bias), Results) * step;
    // Even codes are in `first` and odd ones in `second`; interleaving puts the sums back in code
    // order.
    const Results results[] = {__builtin_shufflevector(first, second, 0, 8, 1, 9, 2, 10, 3, 11),
                               __builtin_shufflevector(first, second, 4, 12, 5, 13, 6, 14, 7, 15)};
    __builtin_memcpy(to, results, sizeof(results));
    to += RabitqCodes::BLOCK;
  }
}
