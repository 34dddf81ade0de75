#include "vector/ivf/rabitq_scan.h"

#include <limits>

#include "base/assert.h"
#include "vector/ivf/ivf_lanes.h"

#define KORVEL_SIMD_LOOPS "vector/ivf/rabitq_scan_loops.h"
#include "vector/simd/simd_variants.h"

namespace korvel::vector {
namespace {

// Makes the sum of four steps fit into 16 bits.
constexpr float STEPS_MAX = 8'191;

constexpr size_t TABLE_VALUES = 32;

}  // namespace

void RabitqScan::set_query(std::span<const float> values) {
  tables_.resize(values.size() / TABLE_VALUES);
  float total = 0;
  const float largest = KORVEL_SIMD_CALL(largest_size(values.data(), values.size(), total));
  if (!(total <= std::numeric_limits<float>::max())) {
    error_ = std::numeric_limits<float>::infinity();
    return;
  }
  // The inverse of a much smaller step would overflow; values that small all count as error.
  const bool has_steps = largest > 1e-30F;
  step_ = has_steps ? largest / STEPS_MAX : 0;
  steps_.resize(values.size());
  const float lost = KORVEL_SIMD_CALL(count_steps(
      values.data(), values.size(), step_, has_steps ? STEPS_MAX / largest : 0, steps_.data()));
  KORVEL_SIMD_CALL(fill_tables(steps_.data(), tables_.size(), tables_.data()));
  // The tables count a value when its sign is set: twice that, less all values, is the sum. They
  // hold no negative numbers, being too large by 2¹⁵ for each group of four.
  bias_ = static_cast<uint32_t>(values.size() / 4) << 16;
  for (const int16_t count : steps_) bias_ += static_cast<uint32_t>(int32_t{count});
  // The rounding error of all this is less than this share of each value's size.
  error_ = 1.001F * (lost + 4 * ROUNDING * total);
}

void RabitqScan::sum(const RabitqCodes& codes, std::span<float> sums) const {
  const size_t blocks = codes.factor_blocks().size();
  KORVEL_ASSERT(sums.size() == blocks * RabitqCodes::BLOCK, "a sum for each code");
  KORVEL_ASSERT(codes.signs_per_block() == tables_.size(), "a query is as long as the codes");
  KORVEL_SIMD_CALL(sum_blocks(codes.sign_blocks().data(), codes.signs_per_block(), blocks,
                              tables_.data(), bias_, step_, sums.data()));
}

}  // namespace korvel::vector
