// What loops of several files need, compiled along with each: see vector/simd/simd_lanes.h.

[[maybe_unused]] inline Lanes::Floats size_of(Lanes::Floats values) {
  return values < 0.0F ? -values : values;
}

[[maybe_unused]] inline float largest_of(Lanes::Floats values) {
  float lanes[Lanes::FLOATS];
  Lanes::store(lanes, values);
  float largest = lanes[0];
  for (const float lane : lanes) largest = lane > largest ? lane : largest;
  return largest;
}
