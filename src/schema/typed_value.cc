/*
 * Gives text its meaning under a field kind, either as a typed value or as a bare integer key. For
 * every kind but Text, parsing happens in parse_order_key alone: values are rebuilt from its key
 * and equality compares two keys, so all callers agree on which texts parse.
 */
#include "schema/typed_value.h"

#include <cmath>

#include "base/number_text.h"
#include "base/total_order.h"
#include "base/unicode.h"
#include "schema/date_time.h"

namespace korvel::schema {
namespace {

constexpr int64_t NANOSECONDS_PER_SECOND = 1'000'000'000;

// Fields hold numbers only: "nan" has no place among them.
std::optional<double> parse_double(std::string_view text) {
  const std::optional<double> value = base::parse_f64(text);
  return value && std::isnan(*value) ? std::nullopt : value;
}

std::optional<bool> parse_bool(std::string_view text) {
  if (text == "1" || text == "true" || text == "TRUE" || text == "True") return true;
  if (text == "0" || text == "false" || text == "FALSE" || text == "False") return false;
  return std::nullopt;
}

// Seconds since the epoch, or a date.
std::optional<int64_t> parse_timestamp(std::string_view text) {
  // Whole numbers are tried first, so "2024" is 2024 seconds after the epoch and not a year.
  const std::optional<int64_t> seconds = base::parse_i64(text);
  if (!seconds) return parse_date_time(text);
  int64_t nanoseconds;
  // 9223372036 seconds still fit into 64 bits as nanoseconds; 9223372037 don't, and count as
  // unparsable.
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
      return base::parse_i64(text);
    case FieldKind::Float:
      if (const auto value = parse_double(text)) return base::total_order_key(*value);
      break;
    case FieldKind::Bool:
      // False becomes the key 0, which is present and differs from no key at all.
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
      // The key must turn back into the very same double, the sign of -0 included.
      return {TypedValue::Double{base::double_of_total_order_key(*key)}};
    case FieldKind::Bool:
      return {TypedValue::Bool{*key != 0}};
    case FieldKind::Timestamp:
      return {TypedValue::Timestamp{*key}};
  }
  return {TypedValue::Unparsable{}};
}

bool values_equal(FieldKind kind, std::string_view a, std::string_view b) {
  // Identical texts are equal before any parsing, which is how "abc" equals itself as an Integer.
  if (kind == FieldKind::Text || a == b) return a == b;
  const std::optional<int64_t> key = parse_order_key(kind, a);
  // Without the check for a key, two unparsable texts such as "nan" and "NaN" would compare as
  // equal.
  return key && key == parse_order_key(kind, b);
}

}  // namespace korvel::schema
