// For encoders of stored values.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace korvel::storage {

// What ValueReader::read_string() reads.
inline void put_string(std::string& out, std::string_view text) {
  base::put_be32(out, static_cast<uint32_t>(text.size()));
  out.append(text);
}

// For many small fields at once: makes `out` longer by `bytes`, all zero, and returns where they
// begin; valid until `out` grows again.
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
