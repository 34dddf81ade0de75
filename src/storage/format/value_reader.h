// The cursor through which every stored value is decoded: integers are big-endian, counts and
// lengths are 32 bits wide and checked against their ceiling and the bytes left before anything is
// allocated, and a value must be consumed exactly.
//
//   ValueReader reader(value, "d_doc");
//   KORVEL_TRY(count, reader.read_count("fields", limits.max_elements, 8));
//   ...
//   KORVEL_TRY_VOID(reader.finish());
#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>

#include "base/bytes.h"
#include "base/digest.h"
#include "base/result.h"
#include "storage/format/decode_limits.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

// False when fewer bytes are left.
[[nodiscard]] inline bool read_digest(base::ByteReader& reader, base::ContentDigest& out) {
  std::string_view raw;
  if (!reader.read_bytes(base::ContentDigest::SIZE, raw)) return false;
  std::memcpy(out.bytes.data(), raw.data(), raw.size());
  return true;
}

class ValueReader : public base::ByteReader {
 public:
  // `lane` is a literal and names the value in errors.
  ValueReader(std::string_view value, std::string_view lane)
      : base::ByteReader(value), lane_(lane) {}

  std::string_view lane() const { return lane_; }

  // To return from a decoder; `what` is a literal.
  std::unexpected<StorageError> malformed(std::string_view what) const;
  std::unexpected<StorageError> truncated() const { return malformed("truncated"); }
  std::unexpected<StorageError> over_limit(std::string_view field, uint64_t limit,
                                           uint64_t actual) const;

  // A count above `limit` is refused before the bytes behind it are looked at; after it there is
  // room for that many entries of `entry_bytes_min` each.
  Result<uint32_t> read_count(std::string_view field, uint64_t limit, uint64_t entry_bytes_min);

  // A length and that many bytes of UTF-8; a view into the value.
  Result<std::string_view> read_string();

  // Bytes left over are an error.
  Status finish() const;

 private:
  std::string_view lane_;
};

}  // namespace korvel::storage
