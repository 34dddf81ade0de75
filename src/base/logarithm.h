// Logarithms that are the same on every machine. The C library picks its code by the processor, and
// results then differ in the last bit now and then; scores and document orders must not.
#pragma once

namespace korvel::base {

// Off by at most a thousandth of a bit beyond correct rounding.
double natural_log(double x);
double binary_log(double x);
// ln(1 + x) for x of at least 0, as exact for the smallest x as for any other.
double natural_log_1p(double x);

}  // namespace korvel::base
