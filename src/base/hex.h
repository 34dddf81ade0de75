// Lower-case hexadecimal text of byte strings: digests, keys in messages, cache keys.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace korvel::base {

// Two digits per byte, no separators; an empty input gives an empty text.
std::string hex_string(std::string_view bytes);
void append_hex(std::string& out, std::string_view bytes);

// The bytes of a text as hex_string() writes it. Upper-case digits are refused, so that one byte
// string has one spelling and a name that was parsed can be written back unchanged.
std::optional<std::string> parse_hex(std::string_view text);

// 0 to 15 for a digit in either case, -1 for any other character.
constexpr int hex_digit_value(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return -1;
}

}  // namespace korvel::base
