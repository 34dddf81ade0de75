// Sine and cosine that are the same on every machine, as base/logarithm.h has the logarithms.
#pragma once

namespace korvel::base {

struct SineCosine {
  double sine;
  double cosine;
};

// Of an angle between 0 and one turn. Off by at most a thousandth of a bit beyond correct rounding.
SineCosine sine_cosine(double angle);

}  // namespace korvel::base
