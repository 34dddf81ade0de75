// For encoders of values that write many small fields at once.
#pragma once

#include <cstddef>
#include <string>

namespace korvel::storage {

// Makes `out` longer by `bytes` and returns where they begin; valid until `out` grows again.
inline char* extend(std::string& out, size_t bytes) {
  const size_t start = out.size();
  out.resize(start + bytes);
  return out.data() + start;
}

}  // namespace korvel::storage
