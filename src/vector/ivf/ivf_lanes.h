// Operations that the loops of a search (ivf_rank_loops.h, rabitq_scan_loops.h) need beside those
// of simd_lanes.h, and that compilers don't find by themselves.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "vector/simd/simd_lanes.h"

namespace korvel::vector {

// The unit roundoff: the largest relative error of one 32-bit float operation.
constexpr float ROUNDING = 0x1p-24F;

namespace baseline {

// As many eight-bit numbers as there are lanes.
inline Lanes::Floats load_codes(const int8_t* from) {
  return Lanes::Floats{static_cast<float>(from[0]), static_cast<float>(from[1]),
                       static_cast<float>(from[2]), static_cast<float>(from[3])};
}

using Bytes [[gnu::vector_size(16)]] = uint8_t;

// Finds each place in the table of its 16 bytes; there are as many tables as vectors of 16 bytes.
inline Bytes look_up(const uint8_t* tables, Bytes places) {
  uint8_t bytes[sizeof(places)];
  std::memcpy(bytes, &places, sizeof(places));
  for (uint8_t& byte : bytes) byte = tables[byte];
  std::memcpy(&places, bytes, sizeof(places));
  return places;
}

}  // namespace baseline

#ifdef __x86_64__

#pragma GCC push_options
#pragma GCC target("avx2,fma")
namespace avx2 {

inline Lanes::Floats load_codes(const int8_t* from) {
  return _mm256_cvtepi32_ps(_mm256_cvtepi8_epi32(_mm_loadu_si64(from)));
}

using Bytes [[gnu::vector_size(32)]] = uint8_t;

inline Bytes look_up(const uint8_t* tables, Bytes places) {
  return (Bytes)_mm256_shuffle_epi8(_mm256_load_si256(reinterpret_cast<const __m256i*>(tables)),
                                    (__m256i)places);
}

}  // namespace avx2
#pragma GCC pop_options

#pragma GCC push_options
#pragma GCC target("avx2,fma,avx512f,avx512bw,avx512dq,avx512vl")
namespace avx512 {

// g++ 12 takes the plain intrinsics for uses of uninitialised memory.
inline Lanes::Floats load_codes(const int8_t* from) {
  const __m128i codes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
  return _mm512_maskz_cvtepi32_ps(0xFFFF, _mm512_maskz_cvtepi8_epi32(0xFFFF, codes));
}

using Bytes [[gnu::vector_size(64)]] = uint8_t;

inline Bytes look_up(const uint8_t* tables, Bytes places) {
  return (Bytes)_mm512_shuffle_epi8(_mm512_load_si512(tables), (__m512i)places);
}

}  // namespace avx512
#pragma GCC pop_options

#endif

}  // namespace korvel::vector
