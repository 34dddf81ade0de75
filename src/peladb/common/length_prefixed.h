// Byte strings in the engine's files: their length as a varint, then the bytes.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace peladb {

inline void put_length_prefixed(std::string& out, std::string_view bytes) {
  korvel::base::put_varint(out, bytes.size());
  out.append(bytes);
}

// `out` points into the reader's bytes. After a failure the reader stands anywhere.
[[nodiscard]] inline bool read_length_prefixed(korvel::base::ByteReader& in,
                                               std::string_view& out) {
  uint64_t length = 0;
  return in.read_varint(length) && in.read_bytes(length, out);
}
[[nodiscard]] inline bool read_length_prefixed(korvel::base::ByteReader& in, std::string& out) {
  std::string_view bytes;
  if (!read_length_prefixed(in, bytes)) return false;
  out = bytes;
  return true;
}

}  // namespace peladb
