#include "base/logarithm.h"

#include <array>
#include <cmath>
#include <cstddef>

namespace korvel::base {

namespace {

// Only operations that IEEE 754 defines to the last bit, in extended precision.
using Extended = long double;

constexpr Extended LN_2 = 0.693147180559945309417232121458176568L;
constexpr Extended SQRT_HALF = 0.707106781186547524400844362104849039L;

// Of artanh(s) / s in powers of s squared, the highest first.
constexpr std::array<Extended, 14> SERIES = [] {
  std::array<Extended, 14> series{};
  for (size_t i = 0; i < series.size(); ++i) {
    series[i] = 1 / static_cast<Extended>(2 * (series.size() - i) - 1);
  }
  return series;
}();

struct Parts {
  int exponent;
  Extended log;  // of the mantissa, which lies around 1
};

Parts split(double x) {
  int exponent;
  Extended mantissa = std::frexp(x, &exponent);
  if (mantissa < SQRT_HALF) {
    mantissa *= 2;
    --exponent;
  }
  // ln m = 2 artanh((m - 1) / (m + 1)). The argument is below 0.172, so each term of the series
  // adds five bits.
  const Extended s = (mantissa - 1) / (mantissa + 1);
  const Extended square = s * s;
  Extended sum = 0;
  for (const Extended coefficient : SERIES) sum = sum * square + coefficient;
  return {exponent, 2 * s * sum};
}

// Zero, infinity and what has no logarithm leave nothing to round.
bool is_ordinary(double x) { return x > 0 && std::isfinite(x); }

}  // namespace

double natural_log(double x) {
  if (!is_ordinary(x)) return std::log(x);
  const auto [exponent, log] = split(x);
  return static_cast<double>(exponent * LN_2 + log);
}

double binary_log(double x) {
  if (!is_ordinary(x)) return std::log2(x);
  const auto [exponent, log] = split(x);
  return static_cast<double>(exponent + log / LN_2);
}

}  // namespace korvel::base
