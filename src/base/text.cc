/*
 * Turns strings, characters, bytes, floats and durations into text. Quoting copies runs of plain
 * ASCII as they are and hands the rest to append_escaped, one code point at a time. Floats are
 * first reduced to their shortest digits and the place of the point, which float_text then lays
 * out in one of two styles. Durations are split into a whole and a rest by integer arithmetic, so
 * nothing is rounded.
 */
#include "base/text.h"

#include <charconv>
#include <cmath>
#include <cstdlib>

#include "base/unicode.h"
#include "base/utf8.h"

namespace korvel::base {

namespace {

void append_escaped(std::string& out, char32_t c, char quote) {
  switch (c) {
    case '\0':
      out += "\\0";
      return;
    case '\t':
      out += "\\t";
      return;
    case '\n':
      out += "\\n";
      return;
    case '\r':
      out += "\\r";
      return;
    case '\\':
      out += "\\\\";
      return;
    default:
      break;
  }
  // Only the mark that encloses the text is escaped, so the other kind stands as itself.
  if (c == static_cast<char32_t>(quote)) {
    out += '\\';
    out += quote;
  } else if (is_printable(c) && !is_grapheme_extender(c)) {
    // A combining character goes to the branch below instead, since it would merge with the
    // character or quote before it.
    append_utf8(out, c);
  } else {
    // Eight hex digits hold any 32-bit value.
    char digits[8];
    const auto written = std::to_chars(digits, digits + sizeof(digits), uint32_t{c}, 16);
    out += "\\u{";
    out.append(digits, written.ptr);
    out += '}';
  }
}

// The shortest digits that read back as the same number: 0.d1d2d3... times ten to the `point`.
struct Decimal {
  char digits[20];
  int count = 0;
  int point = 0;
};

template <typename Float>
Decimal shortest_decimal(Float magnitude) {
  char text[40];
  const char* const end =
      std::to_chars(text, text + sizeof(text), magnitude, std::chars_format::scientific).ptr;
  Decimal decimal;
  const char* at = text;
  for (; *at != 'e'; ++at)
    if (*at != '.') decimal.digits[decimal.count++] = *at;
  ++at;
  // from_chars reads a minus sign but refuses a plus.
  if (*at == '+') ++at;
  std::from_chars(at, end, decimal.point);
  // Scientific form has one digit before its point and Decimal has none: 2.5e-5 becomes the digits
  // 25 with a point of -4.
  ++decimal.point;
  return decimal;
}

enum class FloatStyle { Display, Debug };

template <typename Float>
std::string float_text(Float value, FloatStyle style) {
  // Comes before the sign is looked at, so a NaN with its sign bit set has the same text.
  if (std::isnan(value)) return "NaN";
  std::string out = std::signbit(value) ? "-" : "";
  if (std::isinf(value)) return out += "inf";

  const Decimal decimal = shortest_decimal(std::fabs(value));
  const auto count = static_cast<size_t>(decimal.count);
  // The point is one more than the exponent: 1e16 has 17 and gets an exponent, while 1e-4 has -3
  // and is written out.
  if (style == FloatStyle::Debug && value != 0 && (decimal.point > 16 || decimal.point < -3)) {
    out += decimal.digits[0];
    if (count > 1) out.append(".").append(decimal.digits + 1, count - 1);
    return out.append("e").append(std::to_string(decimal.point - 1));
  }
  if (decimal.point <= 0) {
    // 0.05 is the digit 5 with a point of -1, so one zero goes in between.
    out.append("0.").append(static_cast<size_t>(-decimal.point), '0');
    return out.append(decimal.digits, count);
  }
  const auto whole = static_cast<size_t>(decimal.point);
  if (count > whole) {
    out.append(decimal.digits, whole).append(".");
    return out.append(decimal.digits + whole, count - whole);
  }
  // No digit is left for a fraction: 1200 is the digits 12 with a point of 4, so two zeros follow.
  out.append(decimal.digits, count).append(whole - count, '0');
  if (style == FloatStyle::Debug) out += ".0";
  return out;
}

// `whole`, then `rest` out of `unit` as a fraction without trailing zeros.
std::string fraction_text(uint64_t whole, uint32_t rest, uint32_t unit, const char* suffix) {
  std::string out = std::to_string(whole);
  if (rest > 0) out += '.';
  while (rest > 0) {
    // `unit` is a power of ten above `rest`, so each quotient is one digit. A rest of 50 out of
    // 1000 gives 0, then 5, and ends there as ".05".
    unit /= 10;
    out += static_cast<char>('0' + rest / unit);
    rest %= unit;
  }
  return out += suffix;
}

}  // namespace

void append_quoted(std::string& out, std::string_view text) {
  out += '"';
  const char* at = text.data();
  const char* const end = at + text.size();
  while (at != end) {
    // Bytes of longer UTF-8 sequences end the run whether char is signed or not: they are either
    // below the space or above 0x7F.
    const char* const plain = at;
    while (at != end && *at >= ' ' && *at < 0x7F && *at != '"' && *at != '\\') ++at;
    out.append(plain, at);
    if (at != end) append_escaped(out, next_code_point(at, end), '"');
  }
  out += '"';
}

std::string quoted(std::string_view text) {
  std::string out;
  out.reserve(text.size() + 2);
  append_quoted(out, text);
  return out;
}

std::string quoted_char(char32_t c) {
  std::string out = "'";
  append_escaped(out, c, '\'');
  return out += '\'';
}

std::string byte_list(std::string_view bytes) {
  std::string out = "[";
  for (const char c : bytes) {
    if (out.size() > 1) out += ", ";
    // Without the cast, bytes from 128 up would show as negative where char is signed.
    out += std::to_string(static_cast<uint8_t>(c));
  }
  return out += ']';
}

std::string display_number(double value) { return float_text(value, FloatStyle::Display); }
std::string display_number(float value) { return float_text(value, FloatStyle::Display); }
std::string debug_number(double value) { return float_text(value, FloatStyle::Debug); }
std::string debug_number(float value) { return float_text(value, FloatStyle::Debug); }

std::string duration_text(uint64_t seconds, uint32_t nanoseconds) {
  if (seconds > 0) return fraction_text(seconds, nanoseconds, 1'000'000'000, "s");
  if (nanoseconds >= 1'000'000)
    return fraction_text(nanoseconds / 1'000'000, nanoseconds % 1'000'000, 1'000'000, "ms");
  if (nanoseconds >= 1000) return fraction_text(nanoseconds / 1000, nanoseconds % 1000, 1000, "µs");
  return fraction_text(nanoseconds, 0, 1, "ns");
}

std::string duration_text(uint64_t nanoseconds) {
  // The remainder is below a billion, so it fits 32 bits and is in the range the other overload
  // asks for.
  return duration_text(nanoseconds / 1'000'000'000,
                       static_cast<uint32_t>(nanoseconds % 1'000'000'000));
}

}  // namespace korvel::base
