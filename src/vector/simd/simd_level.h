// Which vector instructions the hot loops use. They are chosen while the program runs, since one
// binary serves all processors, and results never depend on them.
//
// Threads: any may ask; a limit is for tests that run alone.
#pragma once

#include <cstdint>

namespace korvel::vector {

enum class SimdLevel : uint8_t { Baseline, Avx2, Avx512 };

// The highest that this processor has and no limit forbids. Avx2 includes fused multiplications.
SimdLevel simd_level();

// Keeps the whole process at or below a level while it lives, so that tests can compare them.
class SimdLimit {
 public:
  explicit SimdLimit(SimdLevel highest);
  ~SimdLimit();
  SimdLimit(const SimdLimit&) = delete;
  SimdLimit& operator=(const SimdLimit&) = delete;

 private:
  SimdLevel outer_;
};

}  // namespace korvel::vector
