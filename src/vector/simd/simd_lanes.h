// Vectors of numbers for loops that are compiled once for each instruction set. Such loops stand in
// a header of their own without an include guard, which the source file that calls them names:
//
//   #define KORVEL_SIMD_LOOPS "vector/simd/wide_sums_loops.h"
//   #include "vector/simd/simd_variants.h"
//
// It then finds them in the namespaces `baseline`, `avx2` and `avx512` and calls the right one with
// KORVEL_SIMD_CALL. Arithmetic is written with the usual operators.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#ifdef __x86_64__
#include <immintrin.h>
#endif

#include "vector/simd/simd_level.h"

namespace korvel::vector {

namespace baseline {

// Two 64-bit or four 32-bit numbers: what every processor of the architecture has.
struct Lanes {
  static constexpr size_t DOUBLES = 2;
  static constexpr size_t FLOATS = 4;
  using Doubles [[gnu::vector_size(16)]] = double;
  using Floats [[gnu::vector_size(16)]] = float;

  static Doubles all(double value) { return Doubles{value, value}; }
  static Floats all(float value) { return Floats{value, value, value, value}; }
  static Floats load(const float* from) {
    Floats loaded;
    std::memcpy(&loaded, from, sizeof(loaded));
    return loaded;
  }
  static void store(float* to, Floats values) { std::memcpy(to, &values, sizeof(values)); }
  static void store(double* to, Doubles values) { std::memcpy(to, &values, sizeof(values)); }
  // As many 32-bit numbers as there are 64-bit lanes.
  static Doubles widen(const float* from) { return Doubles{from[0], from[1]}; }
  static Doubles widen_low(Floats values) { return Doubles{values[0], values[1]}; }
  static Doubles widen_high(Floats values) { return Doubles{values[2], values[3]}; }
  static Floats narrow(Doubles low, Doubles high) {
    return Floats{static_cast<float>(low[0]), static_cast<float>(low[1]),
                  static_cast<float>(high[0]), static_cast<float>(high[1])};
  }
  // Four columns of as many rows as there are 64-bit lanes; the rows begin `stride` apart.
  static void widen_columns(const float* rows, size_t stride, Doubles (&columns)[4]) {
    for (size_t i = 0; i < 4; ++i) columns[i] = Doubles{rows[i], rows[stride + i]};
  }
  // a * b + c, rounded once or twice.
  static Floats multiply_add(Floats a, Floats b, Floats c) { return a * b + c; }
  // In any order.
  static float sum(Floats values) { return (values[0] + values[1]) + (values[2] + values[3]); }
  // Bit i is set where a[i] >= b[i].
  static uint32_t at_least(Floats a, Floats b) {
    uint32_t bits = 0;
    for (size_t i = 0; i < FLOATS; ++i) bits |= static_cast<uint32_t>(a[i] >= b[i]) << i;
    return bits;
  }
};

// For loops that do little more than read vectors from wherever they lie.
using ReadingLanes = Lanes;

}  // namespace baseline

#ifdef __x86_64__

#pragma GCC push_options
#pragma GCC target("avx2,fma")
namespace avx2 {

struct Lanes {
  static constexpr size_t DOUBLES = 4;
  static constexpr size_t FLOATS = 8;
  using Doubles = __m256d;
  using Floats = __m256;

  static Doubles all(double value) { return _mm256_set1_pd(value); }
  static Floats all(float value) { return _mm256_set1_ps(value); }
  static Floats load(const float* from) { return _mm256_loadu_ps(from); }
  static void store(float* to, Floats values) { _mm256_storeu_ps(to, values); }
  static void store(double* to, Doubles values) { _mm256_storeu_pd(to, values); }
  static Doubles widen(const float* from) { return _mm256_cvtps_pd(_mm_loadu_ps(from)); }
  static Doubles widen_low(Floats values) {
    return _mm256_cvtps_pd(_mm256_castps256_ps128(values));
  }
  static Doubles widen_high(Floats values) {
    return _mm256_cvtps_pd(_mm256_extractf128_ps(values, 1));
  }
  static Floats narrow(Doubles low, Doubles high) {
    return _mm256_insertf128_ps(_mm256_castps128_ps256(_mm256_cvtpd_ps(low)), _mm256_cvtpd_ps(high),
                                1);
  }
  static void widen_columns(const float* rows, size_t stride, Doubles (&columns)[4]) {
    const __m128 a = _mm_loadu_ps(rows);
    const __m128 b = _mm_loadu_ps(rows + stride);
    const __m128 c = _mm_loadu_ps(rows + 2 * stride);
    const __m128 d = _mm_loadu_ps(rows + 3 * stride);
    const __m128 ab_low = _mm_unpacklo_ps(a, b);
    const __m128 ab_high = _mm_unpackhi_ps(a, b);
    const __m128 cd_low = _mm_unpacklo_ps(c, d);
    const __m128 cd_high = _mm_unpackhi_ps(c, d);
    columns[0] = _mm256_cvtps_pd(_mm_movelh_ps(ab_low, cd_low));
    columns[1] = _mm256_cvtps_pd(_mm_movehl_ps(cd_low, ab_low));
    columns[2] = _mm256_cvtps_pd(_mm_movelh_ps(ab_high, cd_high));
    columns[3] = _mm256_cvtps_pd(_mm_movehl_ps(cd_high, ab_high));
  }
  static Floats multiply_add(Floats a, Floats b, Floats c) { return _mm256_fmadd_ps(a, b, c); }
  static float sum(Floats values) {
    const __m128 four = _mm256_castps256_ps128(values) + _mm256_extractf128_ps(values, 1);
    const __m128 two = four + _mm_movehl_ps(four, four);
    return two[0] + two[1];
  }
  static uint32_t at_least(Floats a, Floats b) {
    return static_cast<uint32_t>(_mm256_movemask_ps(_mm256_cmp_ps(a, b, _CMP_GE_OQ)));
  }
};

using ReadingLanes = Lanes;

}  // namespace avx2
#pragma GCC pop_options

#pragma GCC push_options
#pragma GCC target("avx2,fma,avx512f,avx512bw,avx512dq,avx512vl")
namespace avx512 {

struct Lanes {
  static constexpr size_t DOUBLES = 8;
  static constexpr size_t FLOATS = 16;
  using Doubles = __m512d;
  using Floats = __m512;

  static Doubles all(double value) { return _mm512_set1_pd(value); }
  static Floats all(float value) { return _mm512_set1_ps(value); }
  static Floats load(const float* from) { return _mm512_loadu_ps(from); }
  static void store(float* to, Floats values) { _mm512_storeu_ps(to, values); }
  static void store(double* to, Doubles values) { _mm512_storeu_pd(to, values); }
  static Doubles widen(const float* from) { return to_doubles(_mm256_loadu_ps(from)); }
  static Doubles widen_low(Floats values) {
    return to_doubles(_mm512_maskz_extractf32x8_ps(0xFF, values, 0));
  }
  static Doubles widen_high(Floats values) {
    return to_doubles(_mm512_maskz_extractf32x8_ps(0xFF, values, 1));
  }
  static Floats narrow(Doubles low, Doubles high) {
    return _mm512_insertf32x8(_mm512_castps256_ps512(_mm512_maskz_cvtpd_ps(0xFF, low)),
                              _mm512_maskz_cvtpd_ps(0xFF, high), 1);
  }
  static void widen_columns(const float* rows, size_t stride, Doubles (&columns)[4]) {
    // Rows 0 to 3 in the lower halves, 4 to 7 in the upper ones.
    const __m256 a = load_halves(rows, stride);
    const __m256 b = load_halves(rows + stride, stride);
    const __m256 c = load_halves(rows + 2 * stride, stride);
    const __m256 d = load_halves(rows + 3 * stride, stride);
    const __m256 ab_low = _mm256_unpacklo_ps(a, b);
    const __m256 ab_high = _mm256_unpackhi_ps(a, b);
    const __m256 cd_low = _mm256_unpacklo_ps(c, d);
    const __m256 cd_high = _mm256_unpackhi_ps(c, d);
    columns[0] = to_doubles(_mm256_shuffle_ps(ab_low, cd_low, 0b01000100));
    columns[1] = to_doubles(_mm256_shuffle_ps(ab_low, cd_low, 0b11101110));
    columns[2] = to_doubles(_mm256_shuffle_ps(ab_high, cd_high, 0b01000100));
    columns[3] = to_doubles(_mm256_shuffle_ps(ab_high, cd_high, 0b11101110));
  }
  static Floats multiply_add(Floats a, Floats b, Floats c) { return _mm512_fmadd_ps(a, b, c); }
  static float sum(Floats values) {
    return avx2::Lanes::sum(_mm512_maskz_extractf32x8_ps(0xFF, values, 0) +
                            _mm512_maskz_extractf32x8_ps(0xFF, values, 1));
  }
  static uint32_t at_least(Floats a, Floats b) { return _mm512_cmp_ps_mask(a, b, _CMP_GE_OQ); }

 private:
  // g++ 12 takes the plain intrinsic for a use of uninitialised memory.
  static Doubles to_doubles(__m256 floats) { return _mm512_maskz_cvtps_pd(0xFF, floats); }
  static __m256 load_halves(const float* row, size_t stride) {
    return _mm256_insertf128_ps(_mm256_castps128_ps256(_mm_loadu_ps(row)),
                                _mm_loadu_ps(row + 4 * stride), 1);
  }
};

// Registers as wide as a cache line nearly always read from two, which takes twice the time.
using ReadingLanes = avx2::Lanes;

}  // namespace avx512
#pragma GCC pop_options

#endif

}  // namespace korvel::vector

#ifdef __x86_64__
#define KORVEL_SIMD_CALL(...)                              \
  (simd_level() == SimdLevel::Avx512 ? avx512::__VA_ARGS__ \
   : simd_level() == SimdLevel::Avx2 ? avx2::__VA_ARGS__   \
                                     : baseline::__VA_ARGS__)
#else
#define KORVEL_SIMD_CALL(...) baseline::__VA_ARGS__
#endif
