#include "base/trigonometry.h"

#include <array>
#include <cmath>
#include <cstddef>

#include "base/assert.h"

namespace korvel::base {

namespace {

// Only operations that IEEE 754 defines to the last bit, in extended precision.
using Extended = long double;

// A quarter turn in two parts. The first has few enough bits that up to four of it can be taken
// from an angle without rounding, so that what is left near a multiple of it keeps all its digits.
constexpr Extended QUARTER_HIGH = 0x1.921fb54442d18468p+0L;
constexpr Extended QUARTER_LOW = 0x1.898cc51701b839a2p-64L;

// Of sin(r) / r and cos(r) in powers of r squared, the highest first.
constexpr size_t TERMS = 12;
constexpr auto series_from = [](int first_factor) {
  std::array<Extended, TERMS> series{};
  Extended term = 1;
  for (size_t i = 0; i < TERMS; ++i) {
    series[TERMS - 1 - i] = term;
    const int factor = first_factor + 2 * static_cast<int>(i);
    term /= -static_cast<Extended>(factor * (factor + 1));
  }
  return series;
};
constexpr std::array<Extended, TERMS> SINE_SERIES = series_from(2);
constexpr std::array<Extended, TERMS> COSINE_SERIES = series_from(1);

}  // namespace

SineCosine sine_cosine(double angle) {
  KORVEL_DEBUG_ASSERT(angle >= 0 && angle <= 6.2831853071795865, "angle within one turn");
  const int quarters = static_cast<int>(angle * 0.63661977236758134 + 0.5);
  const Extended rest = (angle - quarters * QUARTER_HIGH) - quarters * QUARTER_LOW;
  const Extended square = rest * rest;
  Extended sine = 0;
  Extended cosine = 0;
  for (size_t i = 0; i < TERMS; ++i) {
    sine = sine * square + SINE_SERIES[i];
    cosine = cosine * square + COSINE_SERIES[i];
  }
  sine *= rest;
  switch (quarters & 3) {
    case 0:
      return {static_cast<double>(sine), static_cast<double>(cosine)};
    case 1:
      return {static_cast<double>(cosine), static_cast<double>(-sine)};
    case 2:
      return {static_cast<double>(-sine), static_cast<double>(-cosine)};
    default:
      return {static_cast<double>(-cosine), static_cast<double>(sine)};
  }
}

}  // namespace korvel::base
