// ContentDigest, the 32-byte BLAKE3 name of a piece of content. Segments, manifests, schemas and
// models are addressed by it, so it orders, hashes and prints the same everywhere.
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>

namespace korvel::base {

struct ContentDigest {
  static constexpr size_t SIZE = 32;

  std::array<uint8_t, SIZE> bytes{};

  // None unless `raw` holds exactly 32 bytes.
  static std::optional<ContentDigest> from_bytes(std::string_view raw);

  // The raw bytes; valid as long as the digest.
  std::string_view view() const { return {reinterpret_cast<const char*>(bytes.data()), SIZE}; }
  std::string to_hex() const;
  // ContentDigest([1, 2, ...]), the 32 bytes in decimal: the form used inside larger records.
  std::string debug_text() const;

  // Byte order, which is also the order of the hexadecimal texts.
  friend std::strong_ordering operator<=>(const ContentDigest& a, const ContentDigest& b) {
    return std::memcmp(a.bytes.data(), b.bytes.data(), SIZE) <=> 0;
  }
  friend bool operator==(const ContentDigest& a, const ContentDigest& b) {
    return std::memcmp(a.bytes.data(), b.bytes.data(), SIZE) == 0;
  }
};

}  // namespace korvel::base

// The bytes are uniformly distributed already: any eight of them are a hash.
template <>
struct std::hash<korvel::base::ContentDigest> {
  size_t operator()(const korvel::base::ContentDigest& digest) const noexcept {
    size_t value;
    std::memcpy(&value, digest.bytes.data(), sizeof(value));
    return value;
  }
};
