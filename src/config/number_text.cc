/*
 * Reads integers and floating-point numbers from text, strictly: the whole text must be the
 * number, and anything left over gives none. Integers go through from_chars, which reports
 * overflow. Floating-point text is first checked against a small grammar of its own and only then
 * handed to the C library, which by itself would take more forms.
 */
#include "config/number_text.h"

#include <algorithm>
#include <charconv>
#include <limits>
#include <string>

#include <locale.h>
#include <stdlib.h>

#include "base/unicode.h"

namespace korvel::config {
namespace {

template <typename Integer>
std::optional<Integer> parse_integer(std::string_view text) {
  // from_chars takes no plus sign, so it is removed here. The second test is for signed types,
  // where "+-5" would otherwise be read as -5.
  if (text.starts_with('+')) {
    text.remove_prefix(1);
    if (text.starts_with('-')) return std::nullopt;
  }
  Integer value;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  // The end must be reached as well: for "5.0" from_chars succeeds with 5 and stops at the point.
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return value;
}

size_t count_digits(std::string_view text) {
  const auto end = std::ranges::find_if_not(text, [](char c) { return c >= '0' && c <= '9'; });
  return static_cast<size_t>(end - text.begin());
}

// Digits may stand on either side of the point, but one is needed: "1.e2" and ".5" pass, "." does
// not. An exponent needs digits too, so "1e" fails. This keeps out what strtod would accept, such
// as hexadecimal numbers and leading spaces.
bool is_decimal_number(std::string_view text) {
  size_t digits = count_digits(text);
  text.remove_prefix(digits);
  if (text.starts_with('.')) {
    text.remove_prefix(1);
    const size_t fraction = count_digits(text);
    text.remove_prefix(fraction);
    digits += fraction;
  }
  if (digits == 0) return false;
  if (text.empty()) return true;
  if (text[0] != 'e' && text[0] != 'E') return false;
  text.remove_prefix(1);
  if (text.starts_with('+') || text.starts_with('-')) text.remove_prefix(1);
  return !text.empty() && count_digits(text) == text.size();
}

bool equals_ignoring_case(std::string_view text, std::string_view lower_case) {
  return std::ranges::equal(text, lower_case, [](char a, char b) {
    return base::is_ascii_letter(static_cast<uint8_t>(a)) && (a | 0x20) == b;
  });
}

template <typename Float>
std::optional<Float> parse_float(std::string_view text) {
  // A process whose locale writes decimal commas must still read the same file.
  static const locale_t C_LOCALE = newlocale(LC_ALL_MASK, "C", nullptr);

  const bool negative = text.starts_with('-');
  if (negative || text.starts_with('+')) text.remove_prefix(1);
  Float value;
  if (equals_ignoring_case(text, "inf") || equals_ignoring_case(text, "infinity")) {
    value = std::numeric_limits<Float>::infinity();
  } else if (equals_ignoring_case(text, "nan")) {
    value = std::numeric_limits<Float>::quiet_NaN();
  } else if (is_decimal_number(text)) {
    // The C functions need a terminating zero, which a string_view does not promise.
    const std::string terminated(text);
    if constexpr (sizeof(Float) == sizeof(float)) {
      // Read directly as float, since going through double would round twice.
      value = strtof_l(terminated.c_str(), nullptr, C_LOCALE);
    } else {
      value = strtod_l(terminated.c_str(), nullptr, C_LOCALE);
    }
  } else {
    return std::nullopt;
  }
  // The sign is applied last, so that it also reaches infinity and zero: "-0" gives negative zero.
  return negative ? -value : value;
}

}  // namespace

std::optional<uint64_t> parse_u64(std::string_view text) { return parse_integer<uint64_t>(text); }
std::optional<int64_t> parse_i64(std::string_view text) { return parse_integer<int64_t>(text); }
std::optional<double> parse_f64(std::string_view text) { return parse_float<double>(text); }
std::optional<float> parse_f32(std::string_view text) { return parse_float<float>(text); }

}  // namespace korvel::config
