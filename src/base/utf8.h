// UTF-8 in and out: validation, decoding one code point at a time, and the repair of damaged text.
// What counts as valid is the Unicode standard's definition: no surrogates, no overlong forms,
// nothing above U+10FFFF.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace korvel::base {

inline constexpr char32_t REPLACEMENT_CHARACTER = 0xFFFD;

bool is_valid_utf8(std::string_view text);

// Length of the longest prefix that is valid UTF-8.
size_t valid_utf8_length(std::string_view text);

// True for the second and later bytes of a sequence.
constexpr bool is_utf8_continuation(char c) { return (static_cast<uint8_t>(c) & 0xC0) == 0x80; }

namespace detail {
char32_t decode_multibyte(const char*& at, const char* end);
}  // namespace detail

// Decodes the code point at `at`, which is before `end`, and moves `at` behind it. Damaged bytes
// give REPLACEMENT_CHARACTER, one for each longest beginning of a valid sequence.
inline char32_t next_code_point(const char*& at, const char* end) {
  const auto first = static_cast<uint8_t>(*at);
  if (first < 0x80) [[likely]] {
    ++at;
    return first;
  }
  // Whole and valid sequences of two and three bytes are decoded here, everything else outside.
  const auto following = [&](int i) { return static_cast<uint32_t>(static_cast<uint8_t>(at[i])); };
  if (first >= 0xC2 && first <= 0xDF && end - at >= 2 && is_utf8_continuation(at[1])) {
    const char32_t value = (first & 0x1Fu) << 6 | (following(1) & 0x3F);
    at += 2;
    return value;
  }
  if ((first & 0xF0) == 0xE0 && end - at >= 3 && is_utf8_continuation(at[1]) &&
      is_utf8_continuation(at[2])) {
    const char32_t value =
        (first & 0x0Fu) << 12 | (following(1) & 0x3F) << 6 | (following(2) & 0x3F);
    if (value >= 0x800 && (value & 0xF800) != 0xD800) [[likely]] {
      at += 3;
      return value;
    }
  }
  return detail::decode_multibyte(at, end);
}

// Surrogates and values above U+10FFFF are written as REPLACEMENT_CHARACTER.
void append_utf8(std::string& out, char32_t code_point);

// The text with every damaged sequence replaced by U+FFFD.
std::string to_valid_utf8(std::string_view text);

}  // namespace korvel::base
