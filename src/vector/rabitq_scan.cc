/*
 * Adds up a query's values, each taken with plus or minus by one bit of a code, and bounds how far
 * off the sums can be. The constructor picks one of two ways for the object's whole life, and
 * later calls tell which by whether tables_ is empty. On processors with the needed instructions,
 * values become whole steps and blocks of 16 codes look up sums of four; otherwise a table for
 * each byte holds sums of eight. set_query fills the tables and error_ that the following sums
 * rely on, so it comes first.
 */
#include "vector/rabitq_scan.h"

#include <algorithm>
#include <cmath>

#include "base/assert.h"
#include "vector/simd_level.h"

#ifdef __x86_64__
#include <immintrin.h>
#endif

namespace korvel::vector {
namespace {

// How far a 32-bit operation may be off, in proportion to its result.
constexpr float ROUNDING = 0x1p-24F;

// Codes that are worked on side by side, each in a lane of its own.
constexpr size_t BLOCK_CODES = 16;

constexpr size_t BYTE_VALUES = 256;

#ifdef __x86_64__

// No function of the standard library may be compiled for newer processors and then used on all.
#pragma GCC push_options
#pragma GCC target("avx2,fma,avx512f,avx512bw,avx512dq,avx512vl,avx512vbmi,avx512vnni")
// g++ 12 takes plain intrinsics for uses of uninitialised memory.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wuninitialized"
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"

// Makes the sum of four steps fit into 16 bits.
constexpr float STEPS_MAX = 8'191;

// A bit for each of 16 lanes that `left` values still fill.
inline __mmask16 lanes_for(size_t left) {
  // A shift by 32 or more has no defined result, so 16 values or more take the full mask. With 3
  // left it is 0b111.
  return static_cast<__mmask16>(left < 16 ? (1U << left) - 1 : 0xFFFF);
}

float largest_size(const float* values, size_t dim) {
  __m512 largest = _mm512_setzero_ps();
  for (size_t i = 0; i < dim; i += 16) {
    const __m512 part = _mm512_maskz_loadu_ps(lanes_for(dim - i), values + i);
    // If either side isn't a number, the maximum is its second operand, so a NaN may be forgotten
    // here; make_tables still meets it in what is lost.
    largest = _mm512_max_ps(largest, _mm512_abs_ps(part));
  }
  return _mm512_reduce_max_ps(largest);
}

// The sums by their signs of two groups of four steps, which begin at `first` and `first` + 8.
inline __m512i sums_by_signs(__m512i steps, int16_t first) {
  // Bit j of mask i is bit i of j: lane 5 (0101) adds steps 0 and 2 of its group. The lower 16
  // lanes serve the group at `first`, the upper 16 the one at `first` + 8.
  constexpr __mmask32 WHERE_SET[] = {0xAAAAAAAA, 0xCCCCCCCC, 0xF0F0F0F0, 0xFF00FF00};
  __m512i sums = _mm512_setzero_si512();
  for (int16_t i = 0; i < 4; ++i) {
    const __m512i source =
        _mm512_mask_set1_epi16(_mm512_set1_epi16(first + i), 0xFFFF0000, first + 8 + i);
    sums = _mm512_mask_add_epi16(sums, WHERE_SET[i], sums, _mm512_permutexvar_epi16(source, steps));
  }
  return sums;
}

RabitqScan::Steps make_tables(const float* values, size_t dim, RabitqScan::SignTables* tables) {
  const float largest = largest_size(values, dim);
  // Much smaller values have no inverse, and are all lost.
  const bool has_steps = largest > 1e-30F;
  // The largest value comes to 8'191 steps, so four make at most 32'764, within the 32'767 of a
  // signed 16-bit number. Without steps each value counts as 0 and is lost in full.
  const float step = has_steps ? largest / STEPS_MAX : 0;
  const __m512 steps_of_1 = _mm512_set1_ps(has_steps ? STEPS_MAX / largest : 0);
  __m512 lost = _mm512_setzero_ps();
  __m512i total = _mm512_setzero_si512();
  for (size_t first = 0; first < dim; first += 32, ++tables) {
    __m256i halves[2];
    for (size_t half = 0; half < 2; ++half) {
      const size_t begin = first + 16 * half;
      // Components past the dimension load as 0, so the unused bits of a code's last word add
      // nothing.
      const __mmask16 present = lanes_for(begin < dim ? dim - begin : 0);
      const __m512 part = _mm512_maskz_loadu_ps(present, values + begin);
      const __m512i steps = _mm512_cvtps_epi32(_mm512_mul_ps(part, steps_of_1));
      const __m512 rest = _mm512_fnmadd_ps(_mm512_cvtepi32_ps(steps), _mm512_set1_ps(step), part);
      // What later roundings cost comes to less than this share of each value.
      lost = _mm512_add_ps(lost, _mm512_fmadd_ps(_mm512_abs_ps(part), _mm512_set1_ps(4 * ROUNDING),
                                                 _mm512_abs_ps(rest)));
      total = _mm512_add_epi32(total, steps);
      halves[half] = _mm512_cvtepi32_epi16(steps);
    }
    const __m512i steps = _mm512_inserti64x4(_mm512_castsi256_si512(halves[0]), halves[1], 1);
    for (int16_t upper_signs = 0; upper_signs < 2; ++upper_signs) {
      for (int16_t half = 0; half < 2; ++half) {
        // The order has to match table_of_byte in sum_blocks: 16 sums for each of the bytes 0 to
        // 3, by their lower four bits or, with `upper_signs`, their upper four.
        const __m512i sums =
            sums_by_signs(steps, static_cast<int16_t>(4 * upper_signs + 16 * half));
        const size_t at = 32 * static_cast<size_t>(half);
        _mm256_store_si256(reinterpret_cast<__m256i*>(tables->lower[upper_signs] + at),
                           _mm512_cvtepi16_epi8(sums));
        // The upper byte keeps the sign and the lower has none: -3 is split into -1 and 253, and
        // -1 * 256 + 253 is -3 again.
        _mm256_store_si256(reinterpret_cast<__m256i*>(tables->upper[upper_signs] + at),
                           _mm512_cvtepi16_epi8(_mm512_srli_epi16(sums, 8)));
      }
    }
  }
  const float all_lost = _mm512_reduce_add_ps(lost) * 1.001F;
  // Steps of what isn't finite have no total.
  if (!(all_lost <= __FLT_MAX__)) return {.size = 0, .total = 0, .lost = __builtin_inff()};
  return {.size = step, .total = _mm512_reduce_add_epi32(total), .lost = all_lost};
}

inline __m512i look_up(__m512i places, const uint8_t* table) {
  return _mm512_permutexvar_epi8(places, _mm512_load_si512(table));
}

// Two words of a code; the second may be missing.
inline __m128i load_words(const uint64_t* words, bool has_second) {
  // Reading 16 bytes at a lone last word would take in the next code or run past the end of the
  // last one.
  return has_second ? _mm_loadu_si128(reinterpret_cast<const __m128i*>(words))
                    : _mm_cvtsi64_si128(static_cast<int64_t>(*words));
}

// Two words of 16 codes as four columns of 32 bits, in which each code has its own lane.
inline void load_columns(const uint64_t* codes, size_t words, bool has_second,
                         __m512i (&columns)[4]) {
  __m512i rows[4];
  for (size_t i = 0; i < 4; ++i) {
    const uint64_t* const row = codes + i * words;
    rows[i] = _mm512_castsi128_si512(load_words(row, has_second));
    rows[i] = _mm512_inserti32x4(rows[i], load_words(row + 4 * words, has_second), 1);
    rows[i] = _mm512_inserti32x4(rows[i], load_words(row + 8 * words, has_second), 2);
    rows[i] = _mm512_inserti32x4(rows[i], load_words(row + 12 * words, has_second), 3);
  }
  // Row i holds codes i, i + 4, i + 8 and i + 12, one in each 128-bit part. Transposing 4 by 4
  // within those parts puts code k into lane k, so the sums come out in the order of the codes.
  const __m512i ab_low = _mm512_unpacklo_epi32(rows[0], rows[1]);
  const __m512i ab_high = _mm512_unpackhi_epi32(rows[0], rows[1]);
  const __m512i cd_low = _mm512_unpacklo_epi32(rows[2], rows[3]);
  const __m512i cd_high = _mm512_unpackhi_epi32(rows[2], rows[3]);
  columns[0] = _mm512_unpacklo_epi64(ab_low, cd_low);
  columns[1] = _mm512_unpackhi_epi64(ab_low, cd_low);
  columns[2] = _mm512_unpacklo_epi64(ab_high, cd_high);
  columns[3] = _mm512_unpackhi_epi64(ab_high, cd_high);
}

template <size_t BLOCKS>
inline void sum_blocks(const uint64_t* codes, size_t words, const RabitqScan::SignTables* tables,
                       const RabitqScan::Steps& steps, float* sums) {
  const __m512i nibbles = _mm512_set1_epi8(0x0F);
  // Each byte of a column has 16 of the 64 entries to itself: byte 2 with the bits 0101 looks up
  // entry 0x25.
  const __m512i table_of_byte = _mm512_set1_epi32(0x30201000);
  const __m512i ones = _mm512_set1_epi8(1);
  __m512i upper[BLOCKS];
  __m512i lower[BLOCKS];
  for (size_t block = 0; block < BLOCKS; ++block)
    upper[block] = lower[block] = _mm512_setzero_si512();

  for (size_t word = 0; word < words; word += 2) {
    const bool has_second = word + 1 < words;
    __m512i columns[BLOCKS][4];
    for (size_t block = 0; block < BLOCKS; ++block)
      load_columns(codes + block * BLOCK_CODES * words + word, words, has_second, columns[block]);
    // A lone last word has just two columns, and the tables end with them.
    for (size_t column = 0; column < (has_second ? 4 : 2); ++column, ++tables) {
      for (size_t block = 0; block < BLOCKS; ++block) {
        const __m512i signs = columns[block][column];
        // (signs & nibbles) | table_of_byte
        const __m512i first = _mm512_ternarylogic_epi32(signs, nibbles, table_of_byte, 0xEA);
        const __m512i second =
            _mm512_ternarylogic_epi32(_mm512_srli_epi32(signs, 4), nibbles, table_of_byte, 0xEA);
        // The instruction multiplies unsigned by signed bytes, so the upper halves go in as the
        // signed operand and the lower ones as the unsigned; swapping them would misread the sums.
        upper[block] = _mm512_dpbusd_epi32(upper[block], ones, look_up(first, tables->upper[0]));
        upper[block] = _mm512_dpbusd_epi32(upper[block], ones, look_up(second, tables->upper[1]));
        lower[block] = _mm512_dpbusd_epi32(lower[block], look_up(first, tables->lower[0]), ones);
        lower[block] = _mm512_dpbusd_epi32(lower[block], look_up(second, tables->lower[1]), ones);
      }
    }
  }
  for (size_t block = 0; block < BLOCKS; ++block) {
    // The tables count a value when its sign is set: twice that, less all values, is the sum.
    const __m512i set = _mm512_add_epi32(_mm512_slli_epi32(upper[block], 8), lower[block]);
    const __m512i sum = _mm512_sub_epi32(_mm512_slli_epi32(set, 1), _mm512_set1_epi32(steps.total));
    _mm512_storeu_ps(sums + block * BLOCK_CODES,
                     _mm512_mul_ps(_mm512_cvtepi32_ps(sum), _mm512_set1_ps(steps.size)));
  }
}

// At least a block of codes; some may be summed up twice.
void sum_by_tables(const uint64_t* codes, size_t words, size_t count,
                   const RabitqScan::SignTables* tables, const RabitqScan::Steps& steps,
                   float* sums) {
  size_t code = 0;
  for (; code + 2 * BLOCK_CODES <= count; code += 2 * BLOCK_CODES)
    sum_blocks<2>(codes + code * words, words, tables, steps, sums + code);
  while (code < count) {
    // The last block moves back to end with the last code: of 50 codes, 0 to 31 go as a pair, then
    // 32 to 47, then 34 to 49. With fewer than 16 codes the subtraction would wrap round.
    if (code + BLOCK_CODES > count) code = count - BLOCK_CODES;
    sum_blocks<1>(codes + code * words, words, tables, steps, sums + code);
    code += BLOCK_CODES;
  }
}

#pragma GCC diagnostic pop
#pragma GCC pop_options

bool has_quick_tables() {
  return simd_level() == SimdLevel::Avx512 && __builtin_cpu_supports("avx512vbmi") &&
         __builtin_cpu_supports("avx512vnni");
}

#else

bool has_quick_tables() { return false; }
// Not reached, since tables_ stays empty here; it lets the members below compile.
RabitqScan::Steps make_tables(const float*, size_t, RabitqScan::SignTables*) { return {}; }
void sum_by_tables(const uint64_t*, size_t, size_t, const RabitqScan::SignTables*,
                   const RabitqScan::Steps&, float*) {}

#endif

}  // namespace

// Whole words: 65 dimensions take 2 words, and so 4 sign tables or 16 byte tables.
RabitqScan::RabitqScan(size_t dim) : words_((dim + 63) / 64) {
  if (has_quick_tables())
    tables_.resize(words_ * 2);
  else
    byte_sums_.resize(words_ * sizeof(uint64_t) * BYTE_VALUES);
}

void RabitqScan::set_query(std::span<const float> values) {
  KORVEL_ASSERT((values.size() + 63) / 64 == words_, "a query has the dimension of the scan");
  if (tables_.empty()) return set_query_bytes(values);
  steps_ = make_tables(values.data(), values.size(), tables_.data());
  error_ = steps_.lost;
}

void RabitqScan::sum(std::span<const uint64_t> codes, std::span<float> sums) {
  KORVEL_ASSERT(codes.size() == sums.size() * words_, "a sum for each code");
  if (tables_.empty()) return sum_bytes(codes, sums);
  if (sums.size() >= BLOCK_CODES)
    return sum_by_tables(codes.data(), words_, sums.size(), tables_.data(), steps_, sums.data());
  // Codes of zeros fill the block up, and their sums are dropped.
  few_codes_.assign(codes.begin(), codes.end());
  few_codes_.resize(BLOCK_CODES * words_);
  float few_sums[BLOCK_CODES];
  sum_by_tables(few_codes_.data(), words_, BLOCK_CODES, tables_.data(), steps_, few_sums);
  std::copy_n(few_sums, sums.size(), sums.data());
}

void RabitqScan::set_query_bytes(std::span<const float> values) {
  float total = 0;
  for (size_t i = 0; i < words_ * 64; ++i) {
    const float value = i < values.size() ? values[i] : 0;
    float* const sums = &byte_sums_[i / 8 * BYTE_VALUES];
    const size_t half = size_t{1} << (i % 8);
    if (half == 1) sums[0] = 0;
    for (size_t signs = 0; signs < half; ++signs) {
      // Each value doubles the table: the new half adds it, the old half takes it away, in that
      // order since both start from the old `sums[signs]`. Values 3 and 5 give -3, 3 and then -8,
      // -2, 2, 8.
      sums[half + signs] = sums[signs] + value;
      sums[signs] -= value;
    }
    total += std::abs(value);
  }
  // A sum passes up to 8 additions in its table, 2 for each word in its part and 2 to join the
  // parts, each off by about ROUNDING of the total at most: 14 for 2 words. The doubling leaves
  // room for the rounding of the total itself.
  error_ = 2 * ROUNDING * static_cast<float>(2 * words_ + 10) * total;
}

void RabitqScan::sum_bytes(std::span<const uint64_t> codes, std::span<float> sums) const {
  const uint64_t* word = codes.data();
  for (float& sum : sums) {
    float parts[4] = {};
    for (size_t table = 0; table < byte_sums_.size(); table += 8 * BYTE_VALUES) {
      const uint64_t signs = *word++;
      for (size_t byte = 0; byte < 8; ++byte)
        parts[byte % 4] += byte_sums_[table + byte * BYTE_VALUES + (signs >> (8 * byte) & 0xFF)];
    }
    sum = (parts[0] + parts[1]) + (parts[2] + parts[3]);
  }
}

}  // namespace korvel::vector
