/*
 * Converts bytes to hexadecimal text and back, with hex_string() a wrapper that runs append_hex()
 * on an empty string.
 */
#include "base/hex.h"

namespace korvel::base {

void append_hex(std::string& out, std::string_view bytes) {
  static constexpr char DIGITS[] = "0123456789abcdef";
  const size_t start = out.size();
  out.resize(start + 2 * bytes.size());
  char* to = out.data() + start;
  for (const char c : bytes) {
    const auto byte = static_cast<uint8_t>(c);
    *to++ = DIGITS[byte >> 4];
    *to++ = DIGITS[byte & 15];
  }
}

std::string hex_string(std::string_view bytes) {
  std::string out;
  append_hex(out, bytes);
  return out;
}

std::optional<std::string> parse_hex(std::string_view text) {
  if (text.size() % 2 != 0) return std::nullopt;
  std::string out(text.size() / 2, '\0');
  for (size_t i = 0; i < text.size(); ++i) {
    const int digit = hex_digit_value(text[i]);
    // hex_digit_value() takes both cases, so capitals have to be turned away here.
    if (digit < 0 || (text[i] >= 'A' && text[i] <= 'F')) return std::nullopt;
    // Runs twice per byte: "3f" stores 3 first, then 3 << 4 | 15 = 63.
    out[i / 2] = static_cast<char>(static_cast<uint8_t>(out[i / 2]) << 4 | digit);
  }
  return out;
}

}  // namespace korvel::base
