// For encoders of values that write many small fields at once.
#pragma once

#include <cstddef>
#include <string>

namespace korvel::storage {

// Makes `out` longer by `bytes`, all zero, and returns where they begin; valid until `out` grows
// again.
inline char* extend(std::string& out, size_t bytes) {
  const size_t start = out.size();
  out.resize(start + bytes);
  return out.data() + start;
}

// The same without clearing the bytes first, for long values. `fill` gets their beginning and
// returns how many of them it has written; the rest is taken back.
void extend_by(std::string& out, size_t bytes_max, const auto& fill) {
  const size_t start = out.size();
  out.resize_and_overwrite(start + bytes_max,
                           [&](char* data, size_t) { return start + fill(data + start); });
}

}  // namespace korvel::storage
