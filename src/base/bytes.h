// Integers in and out of byte strings: fixed width in either byte order, LEB128 varints and zigzag,
// and ByteReader, the bounded cursor that every decoder of outside bytes goes through.
//
// Bytes are std::string_view to look at and std::string to own. Nothing here casts pointers or
// reads past an end; all functions are free of state and callable from any thread.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

namespace korvel::base {

namespace detail {

template <typename T>
constexpr T byteswap(T value) {
  if constexpr (sizeof(T) == 1) {
    return value;
  } else if constexpr (sizeof(T) == 2) {
    return __builtin_bswap16(value);
  } else if constexpr (sizeof(T) == 4) {
    return __builtin_bswap32(value);
  } else {
    return __builtin_bswap64(value);
  }
}

template <typename T, std::endian ORDER>
inline T load(const char* from) {
  T value;
  std::memcpy(&value, from, sizeof(T));
  return std::endian::native == ORDER ? value : byteswap(value);
}

template <typename T, std::endian ORDER>
inline void store(char* to, T value) {
  if constexpr (std::endian::native != ORDER) value = byteswap(value);
  std::memcpy(to, &value, sizeof(T));
}

template <typename T, std::endian ORDER>
inline void put(std::string& out, T value) {
  char buffer[sizeof(T)];
  store<T, ORDER>(buffer, value);
  out.append(buffer, sizeof(T));
}

}  // namespace detail

inline uint16_t load_be16(const char* from) {
  return detail::load<uint16_t, std::endian::big>(from);
}
inline uint32_t load_be32(const char* from) {
  return detail::load<uint32_t, std::endian::big>(from);
}
inline uint64_t load_be64(const char* from) {
  return detail::load<uint64_t, std::endian::big>(from);
}
inline uint16_t load_le16(const char* from) {
  return detail::load<uint16_t, std::endian::little>(from);
}
inline uint32_t load_le32(const char* from) {
  return detail::load<uint32_t, std::endian::little>(from);
}
inline uint64_t load_le64(const char* from) {
  return detail::load<uint64_t, std::endian::little>(from);
}

inline void store_be32(char* to, uint32_t value) {
  detail::store<uint32_t, std::endian::big>(to, value);
}
inline void store_be64(char* to, uint64_t value) {
  detail::store<uint64_t, std::endian::big>(to, value);
}
inline void store_le16(char* to, uint16_t value) {
  detail::store<uint16_t, std::endian::little>(to, value);
}
inline void store_le32(char* to, uint32_t value) {
  detail::store<uint32_t, std::endian::little>(to, value);
}
inline void store_le64(char* to, uint64_t value) {
  detail::store<uint64_t, std::endian::little>(to, value);
}

inline void put_u8(std::string& out, uint8_t value) { out.push_back(static_cast<char>(value)); }
inline void put_be16(std::string& out, uint16_t value) {
  detail::put<uint16_t, std::endian::big>(out, value);
}
inline void put_be32(std::string& out, uint32_t value) {
  detail::put<uint32_t, std::endian::big>(out, value);
}
inline void put_be64(std::string& out, uint64_t value) {
  detail::put<uint64_t, std::endian::big>(out, value);
}
inline void put_le16(std::string& out, uint16_t value) {
  detail::put<uint16_t, std::endian::little>(out, value);
}
inline void put_le32(std::string& out, uint32_t value) {
  detail::put<uint32_t, std::endian::little>(out, value);
}
inline void put_le64(std::string& out, uint64_t value) {
  detail::put<uint64_t, std::endian::little>(out, value);
}

// The longest LEB128 form of a 64-bit value; its tenth byte is at most 1.
inline constexpr size_t VARINT_BYTES_MAX = 10;

// Writes the LEB128 form of `value` to `to`, which has room for VARINT_BYTES_MAX; returns its
// length.
inline size_t store_varint(char* to, uint64_t value) {
  size_t length = 0;
  while (value >= 0x80) {
    to[length++] = static_cast<char>(value | 0x80);
    value >>= 7;
  }
  to[length++] = static_cast<char>(value);
  return length;
}

inline void put_varint(std::string& out, uint64_t value) {
  char buffer[VARINT_BYTES_MAX];
  out.append(buffer, store_varint(buffer, value));
}

// Reads one LEB128 value from [from, end). Returns the byte after it, or nullptr when the bytes end
// early or the value does not fit in 64 bits.
inline const char* load_varint(const char* from, const char* end, uint64_t& out) {
  if (from != end && static_cast<uint8_t>(*from) < 0x80) [[likely]] {
    out = static_cast<uint8_t>(*from);
    return from + 1;
  }
  uint64_t value = 0;
  for (unsigned shift = 0; shift < 64 && from != end; shift += 7) {
    const auto byte = static_cast<uint8_t>(*from++);
    if (shift == 63 && byte > 1) return nullptr;
    value |= static_cast<uint64_t>(byte & 0x7F) << shift;
    if (byte < 0x80) {
      out = value;
      return from;
    }
  }
  return nullptr;
}

constexpr uint64_t zigzag_encode(int64_t value) {
  return (static_cast<uint64_t>(value) << 1) ^ static_cast<uint64_t>(value >> 63);
}
constexpr int64_t zigzag_decode(uint64_t value) {
  return static_cast<int64_t>((value >> 1) ^ (~(value & 1) + 1));
}

// A cursor over bytes from outside. Every read either succeeds whole or returns false and leaves
// the cursor where it was, so the caller can name the error in its own words. What it hands out
// points into the bytes it was given.
class ByteReader {
 public:
  explicit ByteReader(std::string_view bytes)
      : begin_(bytes.data()), at_(bytes.data()), end_(bytes.data() + bytes.size()) {}

  size_t remaining() const { return static_cast<size_t>(end_ - at_); }
  size_t position() const { return static_cast<size_t>(at_ - begin_); }
  bool at_end() const { return at_ == end_; }
  std::string_view rest() const { return {at_, remaining()}; }

  [[nodiscard]] bool read_u8(uint8_t& out) {
    if (at_ == end_) return false;
    out = static_cast<uint8_t>(*at_++);
    return true;
  }
  [[nodiscard]] bool read_be16(uint16_t& out) {
    return read_fixed<uint16_t, std::endian::big>(out);
  }
  [[nodiscard]] bool read_be32(uint32_t& out) {
    return read_fixed<uint32_t, std::endian::big>(out);
  }
  [[nodiscard]] bool read_be64(uint64_t& out) {
    return read_fixed<uint64_t, std::endian::big>(out);
  }
  [[nodiscard]] bool read_le16(uint16_t& out) {
    return read_fixed<uint16_t, std::endian::little>(out);
  }
  [[nodiscard]] bool read_le32(uint32_t& out) {
    return read_fixed<uint32_t, std::endian::little>(out);
  }
  [[nodiscard]] bool read_le64(uint64_t& out) {
    return read_fixed<uint64_t, std::endian::little>(out);
  }

  [[nodiscard]] bool read_varint(uint64_t& out) {
    const char* next = load_varint(at_, end_, out);
    if (next == nullptr) return false;
    at_ = next;
    return true;
  }

  // `length` comes from the bytes themselves and may be anything.
  [[nodiscard]] bool read_bytes(uint64_t length, std::string_view& out) {
    if (length > remaining()) return false;
    out = {at_, static_cast<size_t>(length)};
    at_ += length;
    return true;
  }
  [[nodiscard]] bool skip(uint64_t length) {
    std::string_view ignored;
    return read_bytes(length, ignored);
  }

 private:
  template <typename T, std::endian ORDER>
  bool read_fixed(T& out) {
    if (remaining() < sizeof(T)) return false;
    out = detail::load<T, ORDER>(at_);
    at_ += sizeof(T);
    return true;
  }

  const char* begin_;
  const char* at_;
  const char* end_;
};

}  // namespace korvel::base
