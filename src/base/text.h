// The text forms that messages, dumps and digests over rendered plans share: quoted literals,
// lists, shortest numbers and durations. Users and peers compare these texts, so each has exactly
// one form.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace korvel::base {

// A string literal: "text" with \" \\ \n \r \t \0 and, for other control, unprintable and combining
// characters, \u{hex}. Damaged UTF-8 shows as U+FFFD.
std::string quoted(std::string_view text);
void append_quoted(std::string& out, std::string_view text);

// The same for one character between single quotes: '"' stands as itself, \' is escaped.
std::string quoted_char(char32_t c);

// ["a", "b"], or [] when empty, from any range of strings.
template <typename Strings>
std::string quoted_list(const Strings& strings) {
  std::string out = "[";
  for (const auto& text : strings) {
    if (out.size() > 1) out += ", ";
    append_quoted(out, text);
  }
  out += ']';
  return out;
}

// [1, 2, 255]: bytes in decimal.
std::string byte_list(std::string_view bytes);

// The shortest decimal digits that read back as the same number, never with an exponent:
// 1, 0.1, -0, 1000000000000000000000, and NaN, inf, -inf.
std::string display_number(double value);
std::string display_number(float value);

// The same digits, always showing that the number is a float: 1.0, 0.1, -0.0, and 1e16 or 2.5e-5
// for magnitudes of at least 1e16 or below 1e-4.
std::string debug_number(double value);
std::string debug_number(float value);

// A length of time in the largest unit that fits, with a fraction only when needed: 5s, 1.5s,
// 250ms, 1.5µs, 0ns. `nanoseconds` is below one second.
std::string duration_text(uint64_t seconds, uint32_t nanoseconds);
// For std::chrono durations: duration_text(nanoseconds.count()).
std::string duration_text(uint64_t nanoseconds);

}  // namespace korvel::base
