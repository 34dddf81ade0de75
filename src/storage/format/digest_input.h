// How the digests over stored values take their input: numbers big-endian, and bytes behind their
// number, both 64 bits wide. So no two sequences of fields give the same input.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/bytes.h"
#include "base/hash.h"

namespace korvel::storage {

inline void hash_u64(base::Blake3& hash, uint64_t value) {
  char bytes[sizeof(value)];
  base::store_be64(bytes, value);
  hash.update({bytes, sizeof(bytes)});
}

inline void hash_sized(base::Blake3& hash, std::string_view bytes) {
  hash_u64(hash, bytes.size());
  hash.update(bytes);
}

}  // namespace korvel::storage
