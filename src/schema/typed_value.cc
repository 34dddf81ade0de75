#include "schema/typed_value.h"

#include <charconv>
#include <cmath>
#include <system_error>

#include <locale.h>
#include <stdlib.h>

#include "base/total_order.h"
#include "base/unicode.h"
#include "schema/date_time.h"

namespace korvel::schema {
namespace {

constexpr int64_t NANOSECONDS_PER_SECOND = 1'000'000'000;

// An optional sign and decimal digits.
std::optional<int64_t> parse_integer(std::string_view text) {
  if (text.starts_with('+')) {
    text.remove_prefix(1);
    if (text.starts_with('-')) return std::nullopt;
  }
  int64_t value;
  const char* const text_end = text.data() + text.size();
  const auto [end, error] = std::from_chars(text.data(), text_end, value);
  if (error != std::errc() || end != text_end) return std::nullopt;
  return value;
}

// What from_chars leaves open: numbers too large are infinite, numbers too small are zero.
double round_out_of_range(std::string_view text) {
  static const locale_t C_LOCALE = newlocale(LC_ALL_MASK, "C", nullptr);
  return strtod_l(std::string(text).c_str(), nullptr, C_LOCALE);
}

std::optional<double> parse_double(std::string_view text) {
  if (text.starts_with('+')) {
    text.remove_prefix(1);
    if (text.starts_with('-')) return std::nullopt;
  }
  double value;
  const char* const text_end = text.data() + text.size();
  const auto [end, error] = std::from_chars(text.data(), text_end, value);
  if (error == std::errc::invalid_argument || end != text_end) return std::nullopt;
  if (error == std::errc::result_out_of_range) return round_out_of_range(text);
  if (std::isnan(value)) return std::nullopt;
  return value;
}

std::optional<bool> parse_bool(std::string_view text) {
  if (text == "1" || text == "true" || text == "TRUE" || text == "True") return true;
  if (text == "0" || text == "false" || text == "FALSE" || text == "False") return false;
  return std::nullopt;
}

// Seconds since the epoch, or a date.
std::optional<int64_t> parse_timestamp(std::string_view text) {
  const std::optional<int64_t> seconds = parse_integer(text);
  if (!seconds) return parse_date_time(text);
  int64_t nanoseconds;
  if (__builtin_mul_overflow(*seconds, NANOSECONDS_PER_SECOND, &nanoseconds)) return std::nullopt;
  return nanoseconds;
}

}  // namespace

std::optional<int64_t> parse_order_key(FieldKind kind, std::string_view text) {
  text = base::trim_white_space(text);
  switch (kind) {
    case FieldKind::Text:
      break;
    case FieldKind::Integer:
      return parse_integer(text);
    case FieldKind::Float:
      if (const auto value = parse_double(text)) return base::total_order_key(*value);
      break;
    case FieldKind::Bool:
      return parse_bool(text);
    case FieldKind::Timestamp:
      return parse_timestamp(text);
  }
  return std::nullopt;
}

TypedValue parse_value(FieldKind kind, std::string_view text) {
  if (kind == FieldKind::Text) return {TypedValue::Str{std::string(text)}};
  const std::optional<int64_t> key = parse_order_key(kind, text);
  if (!key) return {TypedValue::Unparsable{}};
  switch (kind) {
    case FieldKind::Text:
      break;
    case FieldKind::Integer:
      return {TypedValue::Int{*key}};
    case FieldKind::Float:
      return {TypedValue::Double{base::double_of_total_order_key(*key)}};
    case FieldKind::Bool:
      return {TypedValue::Bool{*key != 0}};
    case FieldKind::Timestamp:
      return {TypedValue::Timestamp{*key}};
  }
  return {TypedValue::Unparsable{}};
}

bool values_equal(FieldKind kind, std::string_view a, std::string_view b) {
  if (kind == FieldKind::Text || a == b) return a == b;
  const std::optional<int64_t> key = parse_order_key(kind, a);
  return key && key == parse_order_key(kind, b);
}

}  // namespace korvel::schema
