/*
 * Turns date and time text into one count of nanoseconds since 1970, or none when the text doesn't
 * fit. parse_date_time makes one reader and hands it to take_date, take_time and take_zone in
 * turn; each consumes its part from the front, so the order of the calls is the grammar. A failed
 * step ends the parse, since it may already have consumed characters.
 */
#include "schema/date_time.h"

#include <chrono>

namespace korvel::schema {
namespace {

// Takes the text apart from left to right. Every step is false where something else stands there.
class DateTimeReader {
 public:
  // The reader keeps a view, so the text must outlive it.
  explicit DateTimeReader(std::string_view text) : rest_(text) {}

  bool at_end() const { return rest_.empty(); }

  bool take(std::string_view characters, char* taken = nullptr) {
    if (rest_.empty() || !characters.contains(rest_[0])) return false;
    if (taken != nullptr) *taken = rest_[0];
    rest_.remove_prefix(1);
    return true;
  }

  // A refusal leaves the text as it was but may have overwritten `out`, so callers use the value
  // only after true.
  bool take_digits(size_t count, int& out) {
    if (rest_.size() < count) return false;
    out = 0;
    for (const char c : rest_.substr(0, count)) {
      if (!is_digit(c)) return false;
      out = out * 10 + (c - '0');
    }
    rest_.remove_prefix(count);
    return true;
  }

  // Four characters, of which the first may be a sign.
  bool take_year(int& out) {
    char sign = '+';
    const bool has_sign = take("+-", &sign);
    if (!take_digits(has_sign ? 3 : 4, out)) return false;
    if (sign == '-') out = -out;
    return true;
  }

  // Two characters; a plus may stand for the leading zero.
  bool take_month_or_day(int& out) { return take_digits(take("+") ? 1 : 2, out); }

  // Digits beyond nanoseconds are cut off.
  bool take_fraction(int64_t& nanoseconds) {
    if (rest_.empty() || !is_digit(rest_[0])) return false;
    nanoseconds = 0;
    // ".25" gives 2 * 100,000,000 + 5 * 10,000,000 = 250,000,000. After nine digits `unit` is 0,
    // so further digits are consumed but add nothing.
    for (int64_t unit = 100'000'000; !rest_.empty() && is_digit(rest_[0]); unit /= 10) {
      nanoseconds += (rest_[0] - '0') * unit;
      rest_.remove_prefix(1);
    }
    return true;
  }

 private:
  static bool is_digit(char c) { return c >= '0' && c <= '9'; }

  std::string_view rest_;
};

bool take_date(DateTimeReader& reader, int64_t& days) {
  int year, month, day;
  if (!reader.take_year(year) || !reader.take("-") || !reader.take_month_or_day(month) ||
      !reader.take("-") || !reader.take_month_or_day(day)) {
    return false;
  }
  const std::chrono::year_month_day date{std::chrono::year(year),
                                         std::chrono::month(static_cast<unsigned>(month)),
                                         std::chrono::day(static_cast<unsigned>(day))};
  days = std::chrono::sys_days(date).time_since_epoch().count();
  // February 30 is refused only here; `days` has been written by then, and the caller drops it.
  return date.ok();
}

bool take_time(DateTimeReader& reader, int64_t& seconds, int64_t& nanoseconds) {
  int hour, minute, second;
  if (!reader.take_digits(2, hour) || !reader.take(":") || !reader.take_digits(2, minute) ||
      !reader.take(":") || !reader.take_digits(2, second)) {
    return false;
  }
  if (hour > 23 || minute > 59 || second > 59) return false;
  seconds = hour * 3600 + minute * 60 + second;
  // Without a point `nanoseconds` keeps the caller's zero; a point with no digit after it is
  // refused.
  return !reader.take(".") || reader.take_fraction(nanoseconds);
}

// Z, +05:30 or +05, or nothing.
bool take_zone(DateTimeReader& reader, int64_t& offset_seconds) {
  if (reader.at_end() || reader.take("Zz")) return true;
  char sign;
  int hour, minute = 0;
  if (!reader.take("+-", &sign) || !reader.take_digits(2, hour)) return false;
  if (!reader.at_end() && (!reader.take(":") || !reader.take_digits(2, minute))) return false;
  if (hour > 23 || minute > 59) return false;
  offset_seconds = (hour * 3600 + minute * 60) * (sign == '-' ? -1 : 1);
  return true;
}

}  // namespace

std::optional<int64_t> parse_date_time(std::string_view text) {
  DateTimeReader reader(text);
  int64_t days, seconds = 0, nanoseconds = 0, offset_seconds = 0;
  if (!take_date(reader, days)) return std::nullopt;
  if (!reader.at_end() && (!reader.take("Tt ") || !take_time(reader, seconds, nanoseconds) ||
                           !take_zone(reader, offset_seconds) || !reader.at_end())) {
    return std::nullopt;
  }
  int64_t instant;
  // 12:30 at +01:00 is 11:30 UTC, hence the subtraction. Adding the fraction last also works
  // before 1970: 1969-12-31T23:59:59.5 gives -1 second, then -1,000,000,000 + 500,000,000 =
  // -500,000,000.
  if (__builtin_mul_overflow(days * 86400 + seconds - offset_seconds, 1'000'000'000, &instant) ||
      __builtin_add_overflow(instant, nanoseconds, &instant)) {
    return std::nullopt;
  }
  return instant;
}

}  // namespace korvel::schema
