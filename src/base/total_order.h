// The IEEE 754 total order of floating-point numbers as integer keys. Rankings compare scores
// through it, so that every node and any number of threads sorts alike: -0 stands below +0, and
// NaNs have fixed places beyond the infinities.
#pragma once

#include <bit>
#include <cstdint>

namespace korvel::base {

// Signed integers that compare as the numbers do.
constexpr int64_t total_order_key(double value) {
  const auto bits = std::bit_cast<int64_t>(value);
  return bits ^ static_cast<int64_t>(static_cast<uint64_t>(bits >> 63) >> 1);
}
constexpr int32_t total_order_key(float value) {
  const auto bits = std::bit_cast<int32_t>(value);
  return bits ^ static_cast<int32_t>(static_cast<uint32_t>(bits >> 31) >> 1);
}

// The number a key was made from: the mapping is its own inverse.
constexpr double double_of_total_order_key(int64_t key) {
  return std::bit_cast<double>(key ^ static_cast<int64_t>(static_cast<uint64_t>(key >> 63) >> 1));
}

constexpr bool total_order_less(double a, double b) {
  return total_order_key(a) < total_order_key(b);
}
constexpr bool total_order_less(float a, float b) {
  return total_order_key(a) < total_order_key(b);
}

}  // namespace korvel::base
