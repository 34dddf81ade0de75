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

// ln((1 + s) / (1 - s)). For s below 0.172 each term of the series adds five bits.
Extended twice_artanh(Extended s) {
  const Extended square = s * s;
  Extended sum = 0;
  for (const Extended coefficient : SERIES) sum = sum * square + coefficient;
  return 2 * s * sum;
}

Parts split(Extended x) {
  int exponent;
  Extended mantissa = std::frexp(x, &exponent);
  if (mantissa < SQRT_HALF) {
    mantissa *= 2;
    --exponent;
  }
  return {exponent, twice_artanh((mantissa - 1) / (mantissa + 1))};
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

double natural_log_1p(double x) {
  if (!is_ordinary(x)) return std::log1p(x);
  // Adding 1 would round the low bits of a small x away.
  if (x < 0.4) return static_cast<double>(twice_artanh(x / (Extended{2} + x)));
  const auto [exponent, log] = split(Extended{1} + x);
  return static_cast<double>(exponent * LN_2 + log);
}

}  // namespace korvel::base
