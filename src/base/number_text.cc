#include "base/number_text.h"

#include <charconv>
#include <cmath>
#include <string>
#include <type_traits>

#include <locale.h>
#include <stdlib.h>

namespace korvel::base {
namespace {

// What from_chars leaves open: it reports a number out of range without the value it rounds to.
template <typename Float>
Float round_out_of_range(const std::string& text) {
  static const locale_t C_LOCALE = newlocale(LC_ALL_MASK, "C", nullptr);
  if constexpr (std::is_same_v<Float, float>) return strtof_l(text.c_str(), nullptr, C_LOCALE);
  return strtod_l(text.c_str(), nullptr, C_LOCALE);
}

template <typename Number>
std::optional<Number> parse(std::string_view text) {
  if (text.starts_with('+')) {
    text.remove_prefix(1);
    if (text.starts_with('-')) return std::nullopt;
  }
  Number value;
  const char* const text_end = text.data() + text.size();
  const auto [end, error] = std::from_chars(text.data(), text_end, value);
  if (end != text_end || error == std::errc::invalid_argument) return std::nullopt;
  if constexpr (std::is_floating_point_v<Number>) {
    if (error == std::errc::result_out_of_range)
      return round_out_of_range<Number>(std::string(text));
    // A nan may have letters in brackets behind it, which nobody means.
    if (std::isnan(value) && text.ends_with(')')) return std::nullopt;
  } else if (error != std::errc()) {
    return std::nullopt;
  }
  return value;
}

}  // namespace

std::optional<uint64_t> parse_u64(std::string_view text) { return parse<uint64_t>(text); }
std::optional<int64_t> parse_i64(std::string_view text) { return parse<int64_t>(text); }
std::optional<double> parse_f64(std::string_view text) { return parse<double>(text); }
std::optional<float> parse_f32(std::string_view text) { return parse<float>(text); }

}  // namespace korvel::base
