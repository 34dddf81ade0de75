// Compiles the loops in KORVEL_SIMD_LOOPS for each instruction set: see vector/simd/simd_lanes.h.
// They include nothing, so that no function of the standard library is compiled for a newer
// processor and then used on all.

#include "vector/simd/simd_lanes.h"

namespace korvel::vector::baseline {
namespace {
#include "vector/simd/common_loops.h"
#include KORVEL_SIMD_LOOPS
}  // namespace
}  // namespace korvel::vector::baseline

#ifdef __x86_64__

#pragma GCC push_options
#pragma GCC target("avx2,fma")
namespace korvel::vector::avx2 {
namespace {
#include "vector/simd/common_loops.h"
#include KORVEL_SIMD_LOOPS
}  // namespace
}  // namespace korvel::vector::avx2
#pragma GCC pop_options

#pragma GCC push_options
#pragma GCC target("avx2,fma,avx512f,avx512bw,avx512dq,avx512vl")
namespace korvel::vector::avx512 {
namespace {
#include "vector/simd/common_loops.h"
#include KORVEL_SIMD_LOOPS
}  // namespace
}  // namespace korvel::vector::avx512
#pragma GCC pop_options

#endif

#undef KORVEL_SIMD_LOOPS
