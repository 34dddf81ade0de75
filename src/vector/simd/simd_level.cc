/*
 * Gives the lower of two levels: what the processor supports, found once, and a limit that
 * SimdLimit swaps for the whole process.
 */
#include "vector/simd/simd_level.h"

#include <algorithm>
#include <atomic>

namespace korvel::vector {

namespace {

SimdLevel level_of_processor() {
#ifdef __x86_64__
  __builtin_cpu_init();
  if (!__builtin_cpu_supports("avx2") || !__builtin_cpu_supports("fma")) return SimdLevel::Baseline;
  if (__builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512bw") &&
      __builtin_cpu_supports("avx512dq") && __builtin_cpu_supports("avx512vl"))
    return SimdLevel::Avx512;
  return SimdLevel::Avx2;
#else
  return SimdLevel::Baseline;
#endif
}

std::atomic<SimdLevel> limit = SimdLevel::Avx512;

}  // namespace

SimdLevel simd_level() {
  static const SimdLevel highest = level_of_processor();
  // Relies on the enumerators standing in ascending order.
  return std::min(highest, limit.load(std::memory_order_relaxed));
}

SimdLimit::SimdLimit(SimdLevel highest) : outer_(limit.exchange(highest)) {}

// Puts back what the constructor found, so nested limits have to end in reverse order.
SimdLimit::~SimdLimit() { limit = outer_; }

}  // namespace korvel::vector
