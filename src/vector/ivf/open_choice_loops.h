// The loops behind vector/ivf/open_choice.h. Arrays are filled up to a multiple of
// OpenChoice::PADDING.

using Floats = Lanes::Floats;

// The least and the largest value.
void find_range(const float* values, size_t count, float& least, float& largest) {
  least = largest = values[0];
  size_t i = 0;
  if (count >= Lanes::FLOATS) {
    Floats low = Lanes::load(values);
    Floats high = low;
    for (; i + Lanes::FLOATS <= count; i += Lanes::FLOATS) {
      const Floats part = Lanes::load(values + i);
      low = part < low ? part : low;
      high = part > high ? part : high;
    }
    least = -largest_of(-low);
    largest = largest_of(high);
  }
  for (; i < count; ++i) {
    least = values[i] < least ? values[i] : least;
    largest = values[i] > largest ? values[i] : largest;
  }
}

// How many of the values are at least `limit`.
size_t count_at_least(const float* values, size_t padded_count, float limit) {
  size_t count = 0;
  for (size_t i = 0; i < padded_count; i += Lanes::FLOATS)
    count += static_cast<size_t>(
        __builtin_popcount(Lanes::at_least(Lanes::load(values + i), Lanes::all(limit))));
  return count;
}

// Writes the places of the values that are at least `limit`, and returns how many there are.
size_t find_at_least(const float* values, size_t padded_count, float limit, uint32_t* places) {
  size_t found = 0;
  for (size_t i = 0; i < padded_count; i += Lanes::FLOATS) {
    uint32_t bits = Lanes::at_least(Lanes::load(values + i), Lanes::all(limit));
    for (; bits != 0; bits &= bits - 1)
      places[found++] = static_cast<uint32_t>(i) + static_cast<uint32_t>(__builtin_ctz(bits));
  }
  return found;
}
